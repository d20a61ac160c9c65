/** Named queries on recent items, flows, and nodes with their versions and runs. */
import type { ExpressionBuilder, Query } from "@rocicorp/zero";
import { z } from "zod";
import type { SyncedSchema } from "../synced-schema.ts";
import { defineTenantQuery, syncedQueryBuilder } from "../tenant-query.ts";

/**
 * A report row is kept only while its report exists and is not archived. For other types reportId
 * has to be empty, so a row whose type and reportId contradict each other is left out. Rows
 * without a lastViewedAt are skipped as well.
 */
export const recents = {
  forUser: defineTenantQuery(z.object({ limit: z.number() }), ({ args, ctx }) =>
    syncedQueryBuilder.recentItems
      .where("userId", ctx.userId)
      .where("lastViewedAt", "IS NOT", null)
      .where(({ and, cmp, exists, or }) =>
        or(
          and(cmp("type", "!=", "report"), cmp("reportId", "IS", null)),
          and(
            cmp("type", "report"),
            exists("report", (report) => report.where("status", "!=", "archived")),
          ),
        ),
      )
      .orderBy("lastViewedAt", "desc")
      .limit(args.limit),
  ),
};

export const recent = {
  nodes: defineTenantQuery(z.object({ limit: z.number() }), ({ args, ctx }) =>
    syncedQueryBuilder.nodes
      .where("createdBy", ctx.userId)
      .where("archived", false)
      .where("isEphemeral", false)
      .related("flow")
      .related("latestVersion")
      .orderBy("updatedAt", "desc")
      .limit(args.limit),
  ),
};

/**
 * Conditions inside related shape the attached rows and do not remove the parent. In
 * withNodesAndVisualizations, a link to an archived visualization therefore stays in
 * flowVisualizations with no visualization attached, and readers must expect that. A flow without
 * nodes is still returned, with an empty list. preload starts from the nodes instead, so it does
 * not return the flow itself.
 */
export const flows = {
  byId: defineTenantQuery(z.object({ flowId: z.string() }), ({ args }) =>
    syncedQueryBuilder.flows.where("id", args.flowId).one(),
  ),

  withNodesAndVisualizations: defineTenantQuery(z.object({ flowId: z.string() }), ({ args }) =>
    syncedQueryBuilder.flows
      .where("id", args.flowId)
      .related("nodes", (nodes) =>
        nodes
          .where("isEphemeral", false)
          .related("latestVersion")
          .related("provenance")
          .orderBy("createdAt", "asc"),
      )
      .related("flowVisualizations", (flowVisualizations) =>
        flowVisualizations.related("visualization", (visualization) =>
          visualization
            .where("archived", false)
            .related("versions", (versions) => versions.orderBy("versionOrdinal", "desc")),
        ),
      )
      .one(),
  ),

  preload: defineTenantQuery(z.object({ flowId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodes
      .where("flowId", args.flowId)
      .where("isEphemeral", false)
      .related("versions")
      .related("latestVersion")
      .orderBy("createdAt", "asc"),
  ),
};

/**
 * Ephemeral nodes are left out only when nodes are listed by flow. A lookup by id returns them
 * too.
 */
export const nodes = {
  byId: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodes.where("id", args.nodeId).related("latestVersion").one(),
  ),

  forFlowsWithLatestVersion: defineTenantQuery(
    z.object({ flowIds: z.array(z.string()) }),
    ({ args }) =>
      syncedQueryBuilder.nodes
        .where("flowId", "IN", args.flowIds)
        .where("isEphemeral", false)
        .related("latestVersion")
        .orderBy("createdAt", "asc"),
  ),

  byIds: defineTenantQuery(z.object({ nodeIds: z.array(z.string()).max(200) }), ({ args }) =>
    syncedQueryBuilder.nodes.where("id", "IN", args.nodeIds).related("latestVersion"),
  ),
};

/**
 * limit(1) yields a list with at most one row, whereas one() yields the row itself or undefined.
 * Swapping them changes what callers receive.
 */
export const nodeVersionPreviewIndex = {
  byId: defineTenantQuery(z.object({ versionId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodeVersionPreviewIndex.where("id", args.versionId).limit(1),
  ),
};

/**
 * latest considers every version, while the published and draft variants skip private ones. If
 * version 3 is a private draft, 2 a draft and 1 published, latest gives 3, latestDraftForNode
 * gives 2 and latestPublishedForNode gives 1. A limit inside related counts per parent:
 * byIdsWithLatestRuns attaches up to one run to each version, not one run in total.
 */
export const nodeVersions = {
  forNode: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    newestVersions(args.nodeId),
  ),

  forNodeWithRuns: defineTenantQuery(
    z.object({ nodeId: z.string(), limit: z.number().min(1).max(50) }),
    ({ args }) =>
      newestVersions(args.nodeId)
        .related("node")
        .related("runs", (runs) => runs.orderBy("createdAt", "desc").limit(args.limit)),
  ),

  latest: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    newestVersions(args.nodeId).limit(1),
  ),

  latestPublishedForNode: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    newestVersions(args.nodeId).where("state", "published").where("isPrivate", false).limit(1),
  ),

  latestDraftForNode: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    newestVersions(args.nodeId).where("state", "draft").where("isPrivate", false).limit(1),
  ),

  byId: defineTenantQuery(z.object({ versionId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodeVersions.where("id", args.versionId).limit(1),
  ),

  byIdsWithLatestRuns: defineTenantQuery(
    z.object({ versionIds: z.array(z.string()).max(100) }),
    ({ args }) =>
      syncedQueryBuilder.nodeVersions
        .where("id", "IN", args.versionIds)
        .related("node")
        .related("runs", (runs) =>
          newestFirst(
            runs
              .where("deletedAt", "IS", null)
              .where("format", "parquet")
              .where("storageUri", "IS NOT", null)
              .where("cacheKey", "IS NOT", null),
          ).limit(1),
        ),
  ),
};

/**
 * The latest queries differ in whether a failure counts. If a run was stored at 10:00 and a later
 * one for the same cache key failed at 11:00, latestByCacheKey returns the failed run and
 * latestSucceededByCacheKey the stored one. A run still in progress matches neither. byId and
 * byVersion also return deleted runs, which the other queries exclude.
 */
export const nodeRuns = {
  latestMaterializedForNode: defineTenantQuery(z.object({ nodeId: z.string() }), ({ args }) =>
    newestFirst(
      syncedQueryBuilder.nodeRuns
        .whereExists("version", (version) => version.where("nodeId", args.nodeId))
        .where(isFailedOrStored)
        .where("deletedAt", "IS", null)
        .related("version", (version) => version.related("node")),
    ).limit(1),
  ),

  byId: defineTenantQuery(z.object({ nodeRunId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodeRuns
      .where("id", args.nodeRunId)
      .related("version", (version) => version.related("node"))
      .one(),
  ),

  byVersion: defineTenantQuery(
    z.object({ versionId: z.string(), limit: z.number().min(1).max(50) }),
    ({ args }) =>
      syncedQueryBuilder.nodeRuns
        .where("versionId", args.versionId)
        .related("version", (version) => version.related("node"))
        .orderBy("createdAt", "desc")
        .limit(args.limit),
  ),

  latestByCacheKey: defineTenantQuery(z.object({ cacheKey: z.string().min(1) }), ({ args }) =>
    newestFirst(
      syncedQueryBuilder.nodeRuns
        .where("cacheKey", args.cacheKey)
        .where(isFailedOrStored)
        .where("deletedAt", "IS", null),
    ).limit(1),
  ),

  latestSucceededByCacheKey: defineTenantQuery(
    z.object({ cacheKey: z.string().min(1) }),
    ({ args }) =>
      newestFirst(
        syncedQueryBuilder.nodeRuns
          .where("cacheKey", args.cacheKey)
          .where(isStored)
          .where("deletedAt", "IS", null),
      ).limit(1),
  ),

  latestSucceededByVersion: defineTenantQuery(
    z.object({ versionId: z.string().min(1) }),
    ({ args }) =>
      newestFirst(
        syncedQueryBuilder.nodeRuns
          .where("versionId", args.versionId)
          .where(isStored)
          .where("deletedAt", "IS", null),
      ).limit(1),
  ),

  active: defineTenantQuery(z.object({ limit: z.number().min(1).max(200) }), ({ args }) =>
    syncedQueryBuilder.nodeRuns
      .where("status", "IN", ["queued", "running", "canceling"])
      .where("deletedAt", "IS", null)
      .related("version", (version) => version.related("node"))
      .orderBy("createdAt", "desc")
      .limit(args.limit),
  ),

  byAgent: defineTenantQuery(
    z.object({ agentId: z.string(), limit: z.number().min(1).max(200) }),
    ({ args }) =>
      syncedQueryBuilder.nodeRuns
        .where("createdByAgentId", args.agentId)
        .where("deletedAt", "IS", null)
        .related("version", (version) => version.related("node"))
        .orderBy("createdAt", "desc")
        .limit(args.limit),
  ),
};

/**
 * Returns all versions of the node. Callers that want a single one add their conditions and
 * limit(1), which relies on the order set here.
 */
function newestVersions(nodeId: string) {
  return syncedQueryBuilder.nodeVersions.where("nodeId", nodeId).orderBy("versionOrdinal", "desc");
}

/**
 * Works on the runs table and on the runs attached to a version alike. Row is a type parameter so
 * that relations added before the call stay in the result type. Callers put limit(1) after it to
 * get the latest run.
 */
function newestFirst<Row>(runs: Query<"nodeRuns", SyncedSchema, Row>) {
  // Two runs can share a createdAt. The higher id then wins, so the latest run is the same one
  // each time.
  return runs.orderBy("createdAt", "desc").orderBy("id", "desc");
}

/** The run has succeeded, and its result is stored. */
function isStored({ and, cmp }: ExpressionBuilder<"nodeRuns", SyncedSchema>) {
  // The status alone is not enough: a succeeded run without a storageUri, or in another format,
  // has no result that counts here.
  return and(
    cmp("status", "succeeded"),
    cmp("format", "parquet"),
    cmp("storageUri", "IS NOT", null),
  );
}

/**
 * Matches runs that have come to an end in one of these two ways. Runs that are queued, running or
 * canceling do not match, so the queries built on it pass over a newer unfinished run and return
 * the one before it.
 */
function isFailedOrStored(run: ExpressionBuilder<"nodeRuns", SyncedSchema>) {
  // A failed run needs no format or storageUri, since the conditions on storage apply only to the
  // succeeded branch.
  return run.or(run.cmp("status", "failed"), isStored(run));
}
