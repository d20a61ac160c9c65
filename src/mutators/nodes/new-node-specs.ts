/**
 * Builds the specs of new nodes. Their fields must keep this order, because the content hash
 * depends on it.
 */
import { Schema } from "effect";
import type { NodeSpec } from "../../shared/nodes/node-spec.ts";
import { TransformOptionsSchema } from "../../shared/nodes/transform-options.ts";
import { normalizeWarehouseQueryDependencies } from "../../shared/nodes/warehouse-dependencies.ts";
import { optionalText, text, texts, timestamp } from "../framework/fields.ts";
import { publishedDataInput } from "./version-for-new-sql.ts";

const nodeFields = {
  nodeId: text,
  versionId: text,
  flowId: text,
  name: text,
  description: optionalText,
  upstreamNodeIds: texts,
  timestamp,
};
const codeFields = { ...nodeFields, code: text, analyticalDatabaseConfigId: optionalText };

export const QueryNodeArgs = Schema.Struct({
  ...codeFields,
  engine: Schema.Literal("duckdb", "warehouse"),
});

export function queryNodeSpec(args: typeof QueryNodeArgs.Type): NodeSpec {
  const { engine, code, analyticalDatabaseConfigId } = args;
  const inputs = args.upstreamNodeIds.map((nodeId) => ({ role: "data", nodeId }));
  return engine === "duckdb"
    ? { kind: "local_query", engine, code, inputs }
    : normalizeWarehouseQueryDependencies({
        kind: "warehouse_query",
        engine,
        code,
        inputs,
        ...(analyticalDatabaseConfigId && { analyticalDatabaseConfigId }),
      });
}

export const TransformNodeArgs = Schema.Struct({ ...codeFields, engine: Schema.Literal("python") });

export function transformNodeSpec(args: typeof TransformNodeArgs.Type): NodeSpec {
  const { engine, code, analyticalDatabaseConfigId } = args;
  const inputs = args.upstreamNodeIds.map(publishedDataInput);
  return {
    kind: "transform",
    engine,
    code,
    inputs,
    ...(analyticalDatabaseConfigId && { analyticalDatabaseConfigId }),
  };
}

export const PrebakedTransformNodeArgs = Schema.Struct({
  ...nodeFields,
  transformation: TransformOptionsSchema,
});

export function prebakedTransformNodeSpec(args: typeof PrebakedTransformNodeArgs.Type): NodeSpec {
  return {
    kind: "prebakedTransform",
    transformation: args.transformation,
    inputs: args.upstreamNodeIds.map(publishedDataInput),
  };
}
