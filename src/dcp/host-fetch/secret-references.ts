/** The secrets that a running plugin can refer to. It sees their names, never their values. */
import type { DcpSecretMetadata, DcpSecretReference } from "./requests.ts";

export interface DcpSecretReferenceSet {
  readonly keys: () => string[];
  readonly metadata: () => DcpSecretMetadata[];
  readonly reference: (name: string) => DcpSecretReference | undefined;
}

export function createDcpSecretReferenceSet(names: Iterable<string>): DcpSecretReferenceSet {
  const sorted = [...new Set(names)].filter(Boolean).toSorted();
  const references = new Map(
    sorted.map((name) => [name, Object.freeze({ _tag: "DcpSecretReference" as const, name })]),
  );
  return Object.freeze({
    keys: () => [...sorted],
    metadata: () => sorted.map((name) => ({ name, available: true })),
    reference: (name: string) => references.get(name),
  });
}
