/** Queues a run in one of two ways: for a query in a new flow, or for an existing node. */
import { Schema } from "effect";
import { ZeroMutatorExecutionError } from "../../shared/mutator-environment.ts";
import {
  AUTOMATION_SCRIPT_ROWS_MESSAGE,
  isAutomationScriptSource,
} from "../../shared/nodes/node-connections.ts";
import type { Mutation } from "../framework/define-mutator.ts";
import {
  anyValue,
  anyValues,
  optionalBoolean,
  optionalNumber,
  optionalText,
  text,
  timestamp,
} from "../framework/fields.ts";
import { creationFields, insertLatestVersion, insertNode, insertQueuedRun } from "./node-rows.ts";
import { type NodeRunCacheMetadata, provisionalNodeCacheKey } from "./run-cache-keys.ts";
import { applyNodeSqlEdit } from "./version-for-new-sql.ts";
import { nextVersionOrdinal } from "./version-ordinals.ts";

const runFields = { nodeId: text, versionId: text, runId: text };

export const FlowWithQueryNodeArgs = Schema.Struct({
  flowId: text,
  ...runFields,
  sql: text,
  analyticalDatabaseConfigId: text,
  name: optionalText,
  timestamp,
});

export async function insertFlowWithQueryNode(
  mutation: Mutation<typeof FlowWithQueryNodeArgs.Type>,
): Promise<void> {
  const { tx, args, ctx } = mutation;
  const { nodeId, versionId, analyticalDatabaseConfigId } = args;
  await tx.mutate.flows.insert({
    id: args.flowId,
    name: args.name || "Untitled Flow",
    isEphemeral: true,
    ...creationFields(ctx, args.timestamp),
    updatedAt: args.timestamp,
  });
  const spec = {
    kind: "warehouse_query",
    engine: "warehouse",
    code: args.sql,
    inputs: [],
    analyticalDatabaseConfigId,
  };
  await insertNode({ ...mutation, args: { ...args, name: args.name || "Untitled Node" } }, spec);
  await insertQueuedRun(mutation, {
    id: args.runId,
    versionId,
    // The query has no upstream nodes, so this key is the final one.
    cacheKey: provisionalNodeCacheKey({ nodeId, spec }),
    ...(tx.location === "server" && { upstreamInputs: [] }),
  });
}

export const ExecuteNodeArgs = Schema.Struct({
  ...runFields,
  parameterValues: Schema.optional(anyValues),
  /** If this field and the next three are set, the node runs with this SQL, as a new version. */
  sql: optionalText,
  newVersionId: optionalText,
  currentSpec: Schema.optional(anyValue),
  versionOrdinal: optionalNumber,
  analyticalDatabaseConfigId: optionalText,
  /** Accepted, but not used. */
  invalidateUpstream: optionalBoolean,
  upstreamRuns: Schema.optional(Schema.Array(Schema.Struct(runFields))),
  timestamp,
});
export type ExecuteNodeArgs = typeof ExecuteNodeArgs.Type;

/** Runs that are missing in `metadataByRunId` get a provisional cache key. */
export async function queueNodeExecution(
  mutation: Mutation<ExecuteNodeArgs>,
  metadataByRunId?: ReadonlyMap<string, NodeRunCacheMetadata>,
): Promise<void> {
  const { tx, args, ctx } = mutation;
  const { nodeId, runId, parameterValues, versionOrdinal = 0, upstreamRuns = [] } = args;
  const { targetVersionId, targetSpec: spec, newSpec } = applyNodeSqlEdit(args);
  if (isAutomationScriptSource(spec)) {
    throw new ZeroMutatorExecutionError({ message: AUTOMATION_SCRIPT_ROWS_MESSAGE });
  }
  if (newSpec) {
    await insertLatestVersion(mutation, {
      id: targetVersionId,
      nodeId,
      versionOrdinal: await nextVersionOrdinal(tx, ctx, "node", nodeId, versionOrdinal),
      spec: newSpec,
    });
  }
  const queue = (id: string, versionId: string, provisionalKey?: () => string) =>
    insertQueuedRun(mutation, {
      id,
      versionId,
      ...(metadataByRunId?.get(id) ?? { cacheKey: provisionalKey?.() ?? `pending-run-${id}` }),
    });
  await queue(
    runId,
    targetVersionId,
    spec && (() => provisionalNodeCacheKey({ nodeId, spec, parameterValues })),
  );
  for (const upstream of upstreamRuns) {
    await queue(upstream.runId, upstream.versionId);
  }
}
