/**
 * The kinds of nodes in a flow. The spec of each node version names the exact kind. The node's own
 * row only has a type, which can stand for several kinds: `transform` also stands for
 * `prebakedTransform`.
 */
import { Schema } from "effect";

export const NODE_SPEC_KINDS = [
  "warehouse_query",
  "local_query",
  "transform",
  "prebakedTransform",
  "parameter",
  "external_source",
  "managed_dataset_source",
] as const;

export const DAG_NODE_TYPES = [
  "warehouse_query",
  "local_query",
  "transform",
  "parameter",
  "external_source",
  "managed_dataset_source",
] as const;
export type DagNodeType = (typeof DAG_NODE_TYPES)[number];

/** Includes `model`, which the application reads in stored specs but never writes. @public */
export const READABLE_NODE_SPEC_KINDS = [...NODE_SPEC_KINDS, "model"] as const;
/** @public */
export const READABLE_DAG_NODE_TYPES = [...DAG_NODE_TYPES, "model"] as const;

export class NodeTaxonomyError extends Schema.TaggedError<NodeTaxonomyError>()(
  "NodeTaxonomyError",
  { message: Schema.String },
) {}

/** Returns the type for the node's row. Throws `NodeTaxonomyError` if the spec has none. */
export function writableDagNodeType(spec: {
  readonly kind: string;
  readonly engine?: unknown;
}): DagNodeType {
  if (spec.kind === "prebakedTransform") {
    return "transform";
  }
  const type = DAG_NODE_TYPES.find((candidate) => candidate === spec.kind);
  if (type === undefined) {
    throw new NodeTaxonomyError({
      message: `Cannot derive writable target DAG node type for spec kind: ${spec.kind} (engine: ${String(spec.engine)})`,
    });
  }
  return type;
}
