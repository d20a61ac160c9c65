/**
 * Queues runs on the server. Uses the stored specs instead of the caller's, and computes the cache
 * keys from stored data.
 */
import type { ReadonlyJSONValue } from "@rocicorp/zero";
import { Effect } from "effect";
import {
  type MutatorContext,
  type ServerTx,
  ZeroMutatorExecutionError,
} from "../../shared/mutator-environment.ts";
import { AUTOMATION_SCRIPT_ROWS_MESSAGE } from "../../shared/nodes/node-connections.ts";
import { type NodeSpec, nodeDependencyIds } from "../../shared/nodes/node-spec.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import { runMutatorBody, tryMutatorStep, tryServerStep } from "../framework/effectful-bodies.ts";
import { inSavepoint } from "../framework/statements.ts";
import { rejectForeignTargets, specTargets } from "../guards/foreign-targets.ts";
import {
  PrivateDagTargetAccessError,
  automationScriptVersionIds,
  rejectDataModelTargets,
  rejectPrivateNodeTargets,
} from "../guards/node-targets.ts";
import { ExecuteNodeArgs, queueNodeExecution } from "../nodes/queueing.ts";
import { computeNodeRunCacheMetadata } from "../nodes/run-cache-keys.ts";
import {
  type NodeVersionRef,
  loadNodeVersionSpec,
  rejectArchivedConnectionTargets,
} from "../nodes/stored-versions.ts";
import { applyNodeSqlEdit } from "../nodes/version-for-new-sql.ts";

/**
 * Resolves the runs, checks them, computes their keys and only then queues them. A failure in the
 * first two steps ends the mutation, but a failure to compute the keys does not.
 */
export const executeNode = defineMutator(
  ExecuteNodeArgs,
  runMutatorBody("zero-mutators.flows.executeNode", ({ tx, args: given, ctx }) =>
    Effect.gen(function* () {
      // The steps below must use this `args`, not `given`, which still holds the caller's own spec
      // and the upstream runs that are left out.
      const { args, runs } = yield* tryServerStep(
        "Failed to check node execution targets",
        (tx) => resolveRuns(tx, ctx, given),
        [ZeroMutatorExecutionError],
      );
      yield* tryServerStep<void, ZeroMutatorExecutionError | PrivateDagTargetAccessError>(
        "Failed to verify node privacy",
        (tx) => checkRuns(tx, ctx, runs),
        [ZeroMutatorExecutionError, PrivateDagTargetAccessError],
      );
      // Runs without a spec are left out of the key computation. They remain in
      // `args.upstreamRuns` and `runs`.
      const withSpec = runs.flatMap(({ spec, ...run }) => (spec ? [{ ...run, spec }] : []));
      // A failed statement makes Postgres refuse all further ones in the transaction. The
      // savepoint confines the failure to this computation, so that the runs can still be queued
      // after it. The error is logged as a warning and `metadata` becomes undefined.
      const metadata = yield* tryServerStep(
        "Failed to compute node run cache metadata; falling back to provisional cache keys",
        (tx) =>
          inSavepoint(tx, () =>
            computeNodeRunCacheMetadata(tx, ctx.orgId, withSpec, args.parameterValues),
          ),
      ).pipe(
        Effect.catchAll(({ message, cause }) =>
          Effect.as(Effect.logWarning(message, { cause }), undefined),
        ),
      );
      // With undefined metadata the runs are queued under provisional keys.
      yield* tryMutatorStep("Failed to execute node", () =>
        queueNodeExecution({ tx, args, ctx }, metadata),
      );
    }),
  ),
);

/**
 * `spec` is undefined if no spec was found for the version.
 */
interface Run extends NodeVersionRef {
  readonly runId: string;
  readonly spec: NodeSpec | undefined;
}
/** The run of the requested node, then those of its upstream nodes. */
type Runs = readonly [Run, ...Run[]];

/**
 * Leaves out upstream runs that only an automation's script can do. The caller's spec is used only
 * if the caller has edited the SQL. Otherwise the stored spec replaces it.
 */
async function resolveRuns(
  tx: ServerTx,
  { orgId }: MutatorContext,
  given: ExecuteNodeArgs,
): Promise<{ args: ExecuteNodeArgs; runs: Runs }> {
  const { nodeId, versionId, runId, upstreamRuns: asked = [] } = given;
  // One lookup covers the requested version and all upstream versions.
  const scripted = await automationScriptVersionIds(tx, {
    versionIds: [versionId, ...asked.map((run) => run.versionId)],
    organizationId: orgId,
  });
  // The requested node can't be left out as an upstream run can, so the whole request is refused.
  if (scripted.has(versionId)) {
    throw new ZeroMutatorExecutionError({ message: AUTOMATION_SCRIPT_ROWS_MESSAGE });
  }
  const storedSpec = await loadNodeVersionSpec(tx, orgId, given);
  // This compares strings as the caller wrote them, so the set has to contain the ids in the
  // caller's spelling, even in upper case.
  const upstreamRuns = asked.filter((run) => !scripted.has(run.versionId));
  const upstream: Run[] = [];
  // Loads one spec after another on the same transaction and keeps the caller's order.
  for (const run of upstreamRuns) {
    upstream.push({ ...run, spec: await loadNodeVersionSpec(tx, orgId, run) });
  }
  // There is a `newSpec` only if the SQL differs from that of the caller's `currentSpec`. Sending
  // the same SQL again is not an edit.
  const { newSpec } = applyNodeSqlEdit(given);
  // `sql` is set to undefined explicitly, because a spread overwrites only the keys it contains.
  // If the key were missing, the caller's `sql` would survive.
  const unedited = { sql: undefined, currentSpec: storedSpec as ReadonlyJSONValue | undefined };
  // The requested run has to come first, since `checkRuns` takes the first spec as that of the
  // requested node.
  return {
    args: { ...given, ...(!newSpec && unedited), upstreamRuns },
    runs: [{ nodeId, versionId, runId, spec: newSpec ?? storedSpec }, ...upstream],
  };
}

/**
 * Rejects the request by throwing from the first check that fails. It checks the specs that will
 * really run, so it depends on `resolveRuns` having replaced the caller's.
 */
async function checkRuns(tx: ServerTx, ctx: MutatorContext, runs: Runs): Promise<void> {
  const [{ spec }] = runs;
  const nodeIds = runs.map((run) => run.nodeId);
  // Includes the nodes that the requested spec reads, so a data model is found even if the caller
  // lists no upstream run for it.
  await rejectDataModelTargets(tx, {
    nodeIds: [...nodeIds, ...nodeDependencyIds(spec)],
    organizationId: ctx.orgId,
  });
  await rejectPrivateNodeTargets(tx, ctx, {
    nodeIds,
    versionIds: runs.map((run) => run.versionId),
  });
  await rejectArchivedConnectionTargets(
    tx,
    runs.map((run) => run.spec),
    ctx.orgId,
  );
  // `?? []` makes `flatMap` drop the runs that have no spec.
  await rejectForeignTargets(tx, ctx, specTargets(...runs.flatMap((run) => run.spec ?? [])));
}
