/** Named queries on visualizations, reports and artifacts. */
import { z } from "zod";
import { defineTenantQuery, shareScopeEditFilter, syncedQueryBuilder } from "../tenant-query.ts";
import { matchesSearch, ownAccessRows } from "./conditions.ts";
import { pageLimit } from "./query-arguments.ts";

export const dagVisualizations = {
  byId: defineTenantQuery(z.object({ visualizationId: z.string() }), ({ args }) =>
    syncedQueryBuilder.dagVisualizations
      .where("id", args.visualizationId)
      .related("versions", (versions) => versions.orderBy("versionOrdinal", "desc").limit(1))
      .one(),
  ),

  byIds: defineTenantQuery(z.object({ visualizationIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.dagVisualizations
      .where("id", "IN", args.visualizationIds)
      .related("versions", (versions) => versions.orderBy("versionOrdinal", "desc").limit(1)),
  ),

  forFlow: defineTenantQuery(z.object({ flowId: z.string() }), ({ args }) =>
    flowVisualizations().where("flowId", args.flowId),
  ),

  forFlows: defineTenantQuery(z.object({ flowIds: z.array(z.string()) }), ({ args }) =>
    flowVisualizations()
      .where("flowId", "IN", args.flowIds)
      .orderBy("createdAt", "asc")
      .orderBy("id", "asc"),
  ),
};

function flowVisualizations() {
  return syncedQueryBuilder.flowVisualizations.related("visualization", (visualization) =>
    visualization
      .where("archived", false)
      .related("versions", (versions) => versions.orderBy("versionOrdinal", "desc").limit(1)),
  );
}

export const dagVisualizationVersions = {
  byId: defineTenantQuery(z.object({ vizVersionId: z.string() }), ({ args }) =>
    syncedQueryBuilder.dagVisualizationVersions.where("id", args.vizVersionId).one(),
  ),

  byIds: defineTenantQuery(z.object({ vizVersionIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.dagVisualizationVersions.where("id", "IN", args.vizVersionIds),
  ),

  forVisualization: defineTenantQuery(z.object({ visualizationId: z.string() }), ({ args }) =>
    syncedQueryBuilder.dagVisualizationVersions
      .where("visualizationId", args.visualizationId)
      .orderBy("versionOrdinal", "desc"),
  ),
};

export const reportItems = {
  forVisualizationIds: defineTenantQuery(
    z.object({ visualizationIds: z.array(z.string()) }),
    ({ args }) =>
      syncedQueryBuilder.reportItems
        .where("visualizationId", "IN", args.visualizationIds)
        .whereExists("reportVersion", (version) => version.whereExists("report"))
        .related("reportVersion", (version) => version.related("report")),
  ),
};

export const reportNodeItems = {
  forNodeIds: defineTenantQuery(z.object({ nodeIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.reportNodeItems
      .where("nodeId", "IN", args.nodeIds)
      .whereExists("reportVersion", (version) => version.whereExists("report"))
      .related("reportVersion", (version) => version.related("report")),
  ),
};

export const reports = {
  byId: defineTenantQuery(z.object({ reportId: z.string() }), ({ args, ctx }) =>
    syncedQueryBuilder.reports
      .where("id", args.reportId)
      .related("userAccess", ownAccessRows(ctx))
      .related("currentVersion", (version) =>
        version.related("reportItems").related("reportNodeItems"),
      )
      .one(),
  ),

  byIds: defineTenantQuery(z.object({ reportIds: z.array(z.string()) }), ({ args, ctx }) =>
    syncedQueryBuilder.reports
      .where("id", "IN", args.reportIds)
      .related("userAccess", ownAccessRows(ctx))
      .related("currentVersion")
      .orderBy("createdAt", "desc"),
  ),

  feedForUser: defineTenantQuery(
    z.object({
      search: z.string().default(""),
      showAllOrgReports: z.boolean().default(false),
      limit: pageLimit(51),
    }),
    ({ args, ctx }) =>
      syncedQueryBuilder.reports
        .where((row) => matchesSearch(row, args.search, "title"))
        .where(({ and, cmp, or }) =>
          and(
            cmp("status", "!=", "archived"),
            // the title of reports that nobody has named
            cmp("title", "!=", "Untitled Dashboard"),
            or(
              cmp("createdBy", ctx.userId),
              args.showAllOrgReports ? cmp("status", "published") : undefined,
            ),
          ),
        )
        .related("userAccess", ownAccessRows(ctx))
        .orderBy("updatedAt", "desc")
        .orderBy("id", "asc")
        .limit(args.limit),
  ),

  availableForProject: defineTenantQuery(
    z.object({ projectId: z.string(), search: z.string(), limit: pageLimit(21) }),
    ({ args, ctx }) =>
      shareScopeEditFilter(syncedQueryBuilder.reports, ctx)
        .where((row) => matchesSearch(row, args.search, "title"))
        .where(({ and, cmp, or }) =>
          and(
            cmp("status", "!=", "archived"),
            or(cmp("projectId", "IS", null), cmp("projectId", "!=", args.projectId)),
          ),
        )
        .orderBy("updatedAt", "desc")
        .orderBy("id", "asc")
        .limit(args.limit),
  ),

  archivedForUser: defineTenantQuery(z.object({ limit: pageLimit(51) }), ({ args, ctx }) =>
    archivedReports().where("createdBy", ctx.userId).limit(args.limit),
  ),

  archivedSharedWithMe: defineTenantQuery(z.object({ limit: pageLimit(51) }), ({ args, ctx }) =>
    archivedReports().where("createdBy", "!=", ctx.userId).limit(args.limit),
  ),
};

function archivedReports() {
  return syncedQueryBuilder.reports
    .where("archivedAt", "IS NOT", null)
    .orderBy("archivedAt", "desc")
    .orderBy("id", "asc");
}

export const artifacts = {
  homeCandidates: defineTenantQuery(
    z.object({ search: z.string().default(""), limit: pageLimit(51) }),
    ({ args }) =>
      artifactFeed(args.search)
        .whereExists("currentVersion", (version) => version.where("elementDocId", "IS NOT", null))
        .limit(args.limit),
  ),

  feedForUser: defineTenantQuery(
    z.object({
      search: z.string().default(""),
      showAllOrgArtifacts: z.boolean().default(false),
      limit: pageLimit(51),
    }),
    ({ args, ctx }) =>
      artifactFeed(args.search)
        .where(({ cmp, or }) =>
          or(
            cmp("createdBy", ctx.userId),
            args.showAllOrgArtifacts ? cmp("status", "published") : undefined,
          ),
        )
        .limit(args.limit),
  ),

  byId: defineTenantQuery(z.object({ artifactId: z.string() }), ({ args }) =>
    syncedQueryBuilder.artifacts
      .where("id", args.artifactId)
      .related("currentVersion", (version) => version.related("artifactItems"))
      .one(),
  ),

  byIds: defineTenantQuery(z.object({ artifactIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.artifacts
      .where("id", "IN", args.artifactIds)
      .related("currentVersion", (version) => version.related("artifactItems"))
      .orderBy("updatedAt", "desc"),
  ),
};

function artifactFeed(search: string) {
  return syncedQueryBuilder.artifacts
    .where((row) => matchesSearch(row, search, "title"))
    .where(({ and, cmp }) => and(cmp("status", "!=", "archived"), cmp("systemPurpose", "IS", null)))
    .related("currentVersion")
    .orderBy("updatedAt", "desc")
    .orderBy("id", "asc");
}

export const artifactElements = {
  forDoc: defineTenantQuery(z.object({ docId: z.string() }), ({ args }) =>
    syncedQueryBuilder.artifactElements.where("docId", args.docId).orderBy("sortOrder", "asc"),
  ),

  commentsForDoc: defineTenantQuery(z.object({ docId: z.string() }), ({ args }) =>
    syncedQueryBuilder.artifactElementComments
      .where("docId", args.docId)
      .orderBy("createdAt", "asc"),
  ),
};

export const artifactVersions = {
  byIdWithItems: defineTenantQuery(
    z.object({ versionId: z.string(), artifactId: z.string() }),
    ({ args }) =>
      syncedQueryBuilder.artifactVersions
        .where("id", args.versionId)
        .where("artifactId", args.artifactId)
        .related("artifactItems")
        .one(),
  ),
};

export const dataSnapshotBindings = {
  defaultForSnapshot: defineTenantQuery(z.object({ dataSnapshotId: z.string() }), ({ args }) =>
    syncedQueryBuilder.dataSnapshotBindings
      .where("dataSnapshotId", args.dataSnapshotId)
      .where("isDefault", true)
      .one(),
  ),
};

export const artifactItems = {
  forVisualizationIds: defineTenantQuery(
    z.object({ visualizationIds: z.array(z.string()) }),
    ({ args }) =>
      syncedQueryBuilder.artifactItems
        .where("visualizationId", "IN", args.visualizationIds)
        .related("artifactVersion", (version) => version.related("artifact")),
  ),
};
