/**
 * The types of a node and of its spec. Stored specs come from many versions of the product, so only
 * `kind` is reliable. Each other field is checked where it is read, and ignored if it is malformed.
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
  /** The ready-made step of a `prebakedTransform`, such as a pivot: see `transform-options.ts`. */
  readonly transformation?: unknown;
  /** The request of an external source, which may hold `{{name}}` templates. */
  readonly input?: unknown;
  /** The value of a parameter if none is supplied. Null is a valid default. */
  readonly defaultValue?: unknown;
  readonly [field: string]: unknown;
}

export interface NodeInput {
  /** "data": the node reads the upstream node's value or table. "relation": it does not. */
  readonly role?: unknown;
  /** The upstream node. */
  readonly nodeId: string;
  /**
   * Maps placeholders to fields of the upstream node's value, or to `value` for the whole value.
   */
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

/** Returns the input's own mapping, or undefined if it maps no placeholder. */
export function paramMappingOf(
  input: Pick<NodeInput, "paramMapping">,
): Readonly<Record<string, unknown>> | undefined {
  const { paramMapping } = input;
  return isPlainRecord(paramMapping) && Object.keys(paramMapping).length > 0
    ? paramMapping
    : undefined;
}

/** Returns the ids of a spec's upstream nodes, each once, in the order of the spec. */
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
