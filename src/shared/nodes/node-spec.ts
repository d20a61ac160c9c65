/**
 * The spec of a node version and the facts about a node that the rules for nodes work on. Specs are
 * stored JSON of many ages, so all but the kind is checked where it is read, and what is malformed
 * counts as absent.
 */
import { isPlainRecord } from "../../base/untyped-values.ts";

export interface NodeSpec {
  readonly kind: string;
  /** SQL or code, with `{{name}}` placeholders and `{outputTableName:NAME}` table references. */
  readonly code?: unknown;
  /** `warehouse` when a warehouse query runs on the organisation's own connection. */
  readonly engine?: unknown;
  /** A list of `NodeInput`. */
  readonly inputs?: unknown;
  /** Ids of upstream nodes that are table dependencies. */
  readonly dependsOn?: unknown;
  /** The step of a prebaked transform. */
  readonly transformation?: unknown;
  /** The request of an external source, which may hold `{{name}}` templates. */
  readonly input?: unknown;
  /** What a parameter is without a supplied value. A null that is present is a default too. */
  readonly defaultValue?: unknown;
  readonly [field: string]: unknown;
}

export interface NodeInput {
  /** `data` for a value or a table, `relation` for what is no dependency. */
  readonly role?: unknown;
  /** The upstream node. */
  readonly nodeId: string;
  /** From placeholder to a field of the upstream's value, or to `value` for the whole of it. */
  readonly paramMapping?: unknown;
  readonly alias?: unknown;
  readonly selector?: unknown;
}

export interface NodeSummary {
  readonly nodeId: string;
  /** Empty when the node has no name. */
  readonly nodeName: string;
  readonly nodeType: string;
  readonly versionId: string;
  /** The spec of the latest version. */
  readonly spec?: NodeSpec | null;
}
export type NodeSummaryLoader = (nodeId: string) => NodeSummary | null | undefined;

export function isNodeInput(entry: unknown): entry is NodeInput {
  return isPlainRecord(entry) && typeof entry["nodeId"] === "string";
}

/** The input's own mapping; nothing when it maps no placeholder. */
export function paramMappingOf(
  input: Pick<NodeInput, "paramMapping">,
): Readonly<Record<string, unknown>> | undefined {
  const { paramMapping } = input;
  return isPlainRecord(paramMapping) && Object.keys(paramMapping).length > 0
    ? paramMapping
    : undefined;
}

/** The upstream nodes of a spec, each once, in the order in which the spec names them. */
export function nodeDependencyIds(spec: unknown, { uuidOnly = false } = {}): string[] {
  if (!isPlainRecord(spec)) {
    return [];
  }
  const inputs = Array.isArray(spec["inputs"]) ? spec["inputs"] : [];
  const dependsOn = Array.isArray(spec["dependsOn"]) ? spec["dependsOn"] : [];
  const named = inputs.flatMap((entry) =>
    isNodeInput(entry) && entry.role !== "relation" ? [entry.nodeId] : [],
  );
  const ids = new Set([...named, ...dependsOn.filter((id) => typeof id === "string")]);
  return uuidOnly ? [...ids].filter((id) => UUID.test(id)) : [...ids];
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
