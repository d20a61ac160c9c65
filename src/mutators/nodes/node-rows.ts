/** Inserts the rows of a new node, a new version and a queued run. */
import type { ReadonlyJSONValue } from "@rocicorp/zero";
import type { MutatorContext } from "../../shared/mutator-environment.ts";
import { writableDagNodeType } from "../../shared/node-kinds.ts";
import type { NodeSpec } from "../../shared/nodes/node-spec.ts";
import type { Mutation } from "../framework/define-mutator.ts";
import { requireCreated } from "../framework/own-writers.ts";
import { contentHashOf } from "./content-hash.ts";
import type { UpstreamInput } from "./run-cache-keys.ts";

type Timed = { readonly timestamp: number };

export interface NewNode extends Timed {
  readonly nodeId: string;
  readonly versionId: string;
  readonly flowId: string;
  readonly name: string;
  readonly description?: string | undefined;
}

/** Inserts a node with its first version. */
export async function insertNode(mutation: Mutation<NewNode>, spec: NodeSpec): Promise<void> {
  const { tx, args, ctx } = mutation;
  const { nodeId, versionId, flowId, name, description = null, timestamp } = args;
  await tx.mutate.nodes.insert({
    id: nodeId,
    type: writableDagNodeType(spec),
    name,
    description,
    flowId,
    archived: false,
    ...creationFields(ctx, timestamp),
    updatedAt: timestamp,
  });
  await requireCreated(tx, "nodes", nodeId);
  await insertLatestVersion(mutation, { id: versionId, nodeId, versionOrdinal: 1, spec });
}

/** Inserts a draft and makes it the node's latest version. */
export async function insertLatestVersion(
  { tx, args, ctx }: Mutation<Timed>,
  version: {
    readonly id: string;
    readonly nodeId: string;
    readonly versionOrdinal: number;
    readonly spec: NodeSpec;
  },
): Promise<void> {
  const { id, nodeId, spec } = version;
  await tx.mutate.nodeVersions.insert({
    ...version,
    state: "draft",
    spec: spec as ReadonlyJSONValue,
    contentHash: contentHashOf(spec),
    ...creationFields(ctx, args.timestamp),
  });
  await requireCreated(tx, "nodeVersions", id);
  await tx.mutate.nodes.update({
    id: nodeId,
    latestVersionId: id,
    type: writableDagNodeType(spec),
  });
}

/**
 * Inserts a queued run. A client also shows the run in the `latestRun…` columns of the node's
 * version. On the server, the part of the product that executes the run sets these columns.
 */
export async function insertQueuedRun(
  { tx, args, ctx }: Mutation<Timed>,
  run: {
    readonly id: string;
    readonly versionId: string;
    readonly cacheKey: string;
    readonly upstreamInputs?: readonly UpstreamInput[];
  },
): Promise<void> {
  if (tx.location === "client") {
    await tx.mutate.nodeVersions.update({
      id: run.versionId,
      latestRunId: run.id,
      latestRunStatus: "queued",
      latestRunRowCount: null,
      latestRunError: null,
    });
  }
  await tx.mutate.nodeRuns.insert({
    ...run,
    status: "queued",
    dedupeKey: null,
    ...creationFields(ctx, args.timestamp),
  });
}

export function creationFields({ orgId, userId }: MutatorContext, createdAt: number) {
  return { organizationId: orgId, createdBy: userId, createdAt };
}
