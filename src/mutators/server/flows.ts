/**
 * The server's `flows` mutators: they check the ids in their arguments before they write the same
 * rows as a client.
 */
import { Effect } from "effect";
import {
  type MutatorContext,
  type ServerTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";
import type { NodeSpec } from "../../shared/nodes/node-spec.ts";
import { dataBindingNodeIds } from "../../shared/reports/report-references.ts";
import { type Mutation, defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryMutatorStep, tryServerStep } from "../framework/effectful-bodies.ts";
import { isUuid, query } from "../framework/statements.ts";
import { rejectForeignTargets, specTargets } from "../guards/foreign-targets.ts";
import { rejectDataModelTargets, rejectPrivateNodeTargets } from "../guards/node-targets.ts";
import { requireReportAccess } from "../guards/reports.ts";
import { requireVersionOwner } from "../guards/visualizations.ts";
import {
  CancelNodeRunArgs,
  DeleteNodeCascadeArgs,
  deleteNodeCascade,
} from "../namespaces/flows.ts";
import {
  PrebakedTransformNodeArgs,
  QueryNodeArgs,
  TransformNodeArgs,
  prebakedTransformNodeSpec,
  queryNodeSpec,
  transformNodeSpec,
} from "../nodes/new-node-specs.ts";
import { type NewNode, insertNode } from "../nodes/node-rows.ts";
import { FlowWithQueryNodeArgs, insertFlowWithQueryNode } from "../nodes/queueing.ts";
import {
  VisualizationSettingsArgs,
  saveVisualizationVersion,
} from "../nodes/visualization-versions.ts";
import { executeNode } from "./execute-node.ts";
import { serverOnly } from "./server-only.ts";

/**
 * `cancelNodeRun` has its checks in the `where` clause of its update. A run that is private,
 * already finished or in another organization matches no row, and the mutation ends without an
 * error. The other mutators reject bad ids by throwing before they write.
 */
export const flows = {
  createFlowWithQueryNode: defineMutator(
    FlowWithQueryNodeArgs,
    runMutatorBody("zero-mutators.flows.createFlowWithQueryNode", (mutation) =>
      tryMutatorStep("Failed to create flow with query node", async () => {
        const { tx, args, ctx } = mutation;
        // Awaited before the insert, so a rejected flow or connection id leaves no rows behind.
        await rejectForeignTargets(tx, ctx, {
          flows: [args.flowId],
          analyticalDatabaseConfigs: [args.analyticalDatabaseConfigId],
        });
        await insertFlowWithQueryNode(mutation);
      }),
    ),
  ),
  createQueryNode: defineMutator(QueryNodeArgs, (mutation) =>
    insertCheckedNode(mutation, queryNodeSpec(mutation.args)),
  ),
  createTransformNode: defineMutator(TransformNodeArgs, (mutation) =>
    insertCheckedNode(mutation, transformNodeSpec(mutation.args)),
  ),
  createPrebakedTransformNode: defineMutator(PrebakedTransformNodeArgs, (mutation) =>
    insertCheckedNode(mutation, prebakedTransformNodeSpec(mutation.args)),
  ),
  deleteNodeCascade: defineMutator(DeleteNodeCascadeArgs, deleteWithCurrentLinks),
  executeNode,

  cancelNodeRun: defineMutator(
    CancelNodeRunArgs,
    runMutatorBody("zero-mutators.flows.cancelNodeRun", ({ args, ctx }) =>
      tryServerStep("Failed to request node run cancellation", (tx) =>
        query(
          tx,
          `update node_runs set status = 'canceling'
           where id = $1 and organization_id = $2
             and status in ('queued', 'running') and is_private is not true`,
          [args.nodeRunId, ctx.orgId],
        ),
      ),
    ),
  ),

  updateVisualizationSettings: defineMutator(
    VisualizationSettingsArgs,
    runMutatorBody("zero-mutators.flows.updateVisualizationSettings", (mutation) =>
      Effect.gen(function* () {
        const { args, ctx } = mutation;
        // Without an existing version there is no owner to check.
        if (args.existingVersionId) {
          yield* requireVersionOwner(args.existingVersionId);
        }
        // The helper takes a list of objects with data bindings, so the arguments are wrapped in
        // an array.
        const nodeIds = dataBindingNodeIds([args]);
        // Checks the nodes that the chart reads as well as the visualization itself. This has to
        // finish before the save below, which writes the bindings.
        yield* tryServerStep(
          "Failed to validate visualization bindings",
          async (tx) => {
            await rejectDataModelTargets(tx, { nodeIds, organizationId: ctx.orgId });
            await rejectForeignTargets(tx, ctx, {
              dagVisualizations: [args.visualizationId],
              nodes: nodeIds,
            });
          },
          [ZeroMutatorExecutionError],
        );
        yield* tryMutatorStep("Failed to update visualization settings", () =>
          saveVisualizationVersion(mutation),
        );
      }),
    ),
  ),
};

/**
 * Shared by the three mutators that create a node. They differ only in how they build the spec,
 * and the spec that is checked here is the very one that gets stored.
 */
async function insertCheckedNode(
  mutation: Mutation<NewNode & { readonly upstreamNodeIds: readonly string[] }>,
  spec: NodeSpec,
) {
  const { args, ctx } = mutation;
  const tx = serverOnly(mutation.tx, "Server node validation");
  // Uses the caller's list of upstream nodes, whereas the next check takes its ids from the spec.
  await rejectDataModelTargets(tx, { nodeIds: args.upstreamNodeIds, organizationId: ctx.orgId });
  await rejectForeignTargets(tx, ctx, { flows: [args.flowId], ...specTargets(spec) });
  await insertNode(mutation, spec);
}

/**
 * Ignores the caller's lists of links, which may be incomplete, and reads the links from the
 * database. Reads them again after their reports are locked, because a save may have replaced them
 * meanwhile.
 */
async function deleteWithCurrentLinks(mutation: Mutation<typeof DeleteNodeCascadeArgs.Type>) {
  const { args, ctx } = mutation;
  const tx = serverOnly(mutation.tx, "Server cascade override");
  // The set keeps each report once, so a report with several of the links is checked and locked a
  // single time.
  const reportIds = new Set((await currentLinks(tx, ctx, args)).map(({ reportId }) => reportId));
  // Sorting gives all concurrent deletions the same lock order. If one locked report A and then B
  // while another locked B and then A, each could wait for the other forever.
  for (const reportId of [...reportIds].toSorted()) {
    await requireReportAccess(tx, ctx, reportId, "edit", { lock: true });
  }
  await rejectPrivateNodeTargets(tx, ctx, { nodeIds: args.nodeIds });
  // Has to follow the loop above. With the reports locked, this list can no longer become outdated
  // for them before the deletion.
  const links = await currentLinks(tx, ctx, args);
  // Drops links in reports that the first read did not find, because those were neither locked nor
  // checked for access. If the first read finds report A and the second finds A and B, only the
  // links in A are passed on.
  const idsOf = (kind: string) =>
    links.filter((link) => link.kind === kind && reportIds.has(link.reportId)).map(({ id }) => id);
  // The computed lists come after the spread, so they replace the caller's lists of the same
  // names.
  await deleteNodeCascade({
    tx,
    ctx,
    args: { ...args, reportItemIds: idsOf("visualization"), reportNodeItemIds: idsOf("node") },
  });
}

/** Returns the links from current report versions to these nodes and visualizations. */
function currentLinks(
  tx: ServerTx,
  { orgId }: MutatorContext,
  { visualizationIds, nodeIds }: typeof DeleteNodeCascadeArgs.Type,
) {
  // The joins keep only links whose version is the report's current one, so links in older
  // versions stay untouched. The union's column names come from its first half. Ids that aren't
  // UUIDs are filtered out beforehand, because a single malformed one would make the cast to
  // `uuid[]` fail and with it the whole query.
  return query<{ kind: "visualization" | "node"; id: string; reportId: string }>(
    tx,
    `select link.kind, link.id, r.id as "reportId"
     from (
       select 'visualization' as kind, id, report_version_id from report_items
       where organization_id = $1 and visualization_id = any($2::uuid[])
       union all
       select 'node', id, report_version_id from report_node_items
       where organization_id = $1 and node_id = any($3::uuid[])
     ) link
     join report_versions v on v.id = link.report_version_id and v.organization_id = $1
     join reports r on r.id = v.report_id and r.current_version_id = v.id and r.organization_id = $1`,
    [orgId, visualizationIds.filter(isUuid), nodeIds.filter(isUuid)],
  );
}
