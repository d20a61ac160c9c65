/**
 * What the connectors of authored sources have in common: their manifest, and the reuse of
 * fingerprints. An authored source is described in JSON, not written as code.
 */
import type { DcpConnectorManifest } from "../contract/connector-manifest.ts";
import type { DcpFingerprint } from "../contract/fingerprint.ts";
import type { DcpSourceDefinition } from "../contract/source-definition.ts";

export interface AuthoredConnectorOptions<Source> {
  readonly pluginId: string;
  readonly pluginVersion: string;
  readonly label: string;
  readonly description?: string | undefined;
  readonly auth: { readonly secretKeys: readonly string[] };
  /** The source's specification, already decoded. */
  readonly source: Source;
}

export function authoredConnectorManifest(
  options: AuthoredConnectorOptions<unknown>,
  source: DcpSourceDefinition,
): DcpConnectorManifest {
  const { pluginId, pluginVersion, label, description, auth } = options;
  return {
    protocolVersion: "dcp-source-v1",
    connectorId: pluginId,
    connectorVersion: pluginVersion,
    label,
    description,
    trustTier: "local_user_trusted",
    auth:
      auth.secretKeys.length === 0
        ? { type: "none" }
        : { type: "inline", secretKeys: [...auth.secretKeys] },
    sources: [source],
  };
}

/**
 * Lets `execute` reuse the fingerprint that `fingerprint` has just measured, if the host passes the
 * same input object to both. For a copy of the object, the fingerprint is measured again.
 */
export function rememberFingerprints<Input extends object, Context>(
  measure: (input: Input, context: Context) => Promise<DcpFingerprint>,
) {
  const measured = new WeakMap<Input, DcpFingerprint>();
  return {
    measure: async (input: Input, context: Context): Promise<DcpFingerprint> => {
      const fingerprint = await measure(input, context);
      measured.set(input, fingerprint);
      return fingerprint;
    },
    take: async (input: Input, context: Context): Promise<DcpFingerprint> => {
      const fingerprint = measured.get(input);
      measured.delete(input);
      return fingerprint ?? measure(input, context);
    },
  };
}
