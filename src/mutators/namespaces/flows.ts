/**
 * Mutators of nodes and their runs, as a client runs them. The server has its own version of each.
 */
import { Schema } from "effect";
import { type Mutation, defineMutator } from "../framework/define-mutator.ts";
import { text, texts, timestamp } from "../framework/fields.ts";
import {
  PrebakedTransformNodeArgs,
  QueryNodeArgs,
  TransformNodeArgs,
  prebakedTransformNodeSpec,
  queryNodeSpec,
  transformNodeSpec,
} from "../nodes/new-node-specs.ts";
import { insertNode } from "../nodes/node-rows.ts";
import {
  ExecuteNodeArgs,
  FlowWithQueryNodeArgs,
  insertFlowWithQueryNode,
  queueNodeExecution,
} from "../nodes/queueing.ts";
import {
  VisualizationSettingsArgs,
  saveVisualizationVersion,
} from "../nodes/visualization-versions.ts";

export const DeleteNodeCascadeArgs = Schema.Struct({
  nodeIds: texts,
  visualizationIds: texts,
  reportItemIds: texts,
  reportNodeItemIds: texts,
  timestamp,
});

/**
 * Archives nodes and visualizations instead of deleting them, because older report versions still
 * show them. Changes the rows in the order of their ids: otherwise two concurrent deletions could
 * deadlock.
 */
export async function deleteNodeCascade({ tx, args }: Mutation<typeof DeleteNodeCascadeArgs.Type>) {
  const archived = { archived: true, updatedAt: args.timestamp };
  for (const id of args.reportItemIds.toSorted()) {
    await tx.mutate.reportItems.delete({ id });
  }
  for (const id of args.reportNodeItemIds.toSorted()) {
    await tx.mutate.reportNodeItems.delete({ id });
  }
  for (const id of args.visualizationIds.toSorted()) {
    await tx.mutate.dagVisualizations.update({ id, ...archived });
  }
  for (const id of args.nodeIds.toSorted()) {
    await tx.mutate.nodes.update({ id, ...archived });
  }
}

export const CancelNodeRunArgs = Schema.Struct({ nodeRunId: text, versionId: text, timestamp });

export const flows = {
  createFlowWithQueryNode: defineMutator(FlowWithQueryNodeArgs, insertFlowWithQueryNode),
  createQueryNode: defineMutator(QueryNodeArgs, (mutation) =>
    insertNode(mutation, queryNodeSpec(mutation.args)),
  ),
  createTransformNode: defineMutator(TransformNodeArgs, (mutation) =>
    insertNode(mutation, transformNodeSpec(mutation.args)),
  ),
  createPrebakedTransformNode: defineMutator(PrebakedTransformNodeArgs, (mutation) =>
    insertNode(mutation, prebakedTransformNodeSpec(mutation.args)),
  ),
  updateVisualizationSettings: defineMutator(VisualizationSettingsArgs, saveVisualizationVersion),
  deleteNodeCascade: defineMutator(DeleteNodeCascadeArgs, deleteNodeCascade),
  executeNode: defineMutator(ExecuteNodeArgs, queueNodeExecution),
  cancelNodeRun: defineMutator(CancelNodeRunArgs, ({ tx, args }) =>
    tx.mutate.nodeVersions.update({ id: args.versionId, latestRunStatus: "canceling" }),
  ),
};
