/** Named queries on the organisation and its members, metrics, presets and projects. */
import { z } from "zod";
import { defineTenantQuery, shareScopeReadFilter, syncedQueryBuilder } from "../tenant-query.ts";
import { matchesSearch, ownAccessRows } from "./conditions.ts";
import { noArguments, pageLimit } from "./query-arguments.ts";

/** How many reports, and how many agents, the project queries attach to a project. */
const PROJECT_CHILD_LIMIT = 5;

/**
 * Shared by the paged lists of a project's reports and agents, so both take the same arguments.
 * Without a search text, matchesSearch adds no restriction.
 */
const projectPage = z.object({
  projectId: z.string(),
  search: z.string().default(""),
  limit: pageLimit(51),
});

export const memberIdentities = {
  forOrg: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.organizationMemberIdentities.orderBy("userId", "asc"),
  ),
};

export const appStatuses = {
  forOrg: defineTenantQuery(noArguments, () => syncedQueryBuilder.appStatuses),
};

/**
 * forUser leaves out favourite reports and also rows of another type that carry a reportId. byItem
 * can find a report, but only while that report exists, so a favourite left behind by a missing
 * report reads as not being one.
 */
export const favorites = {
  forUser: defineTenantQuery(noArguments, ({ ctx }) =>
    syncedQueryBuilder.favorites
      .where("userId", ctx.userId)
      .where("itemType", "!=", "report")
      .where("reportId", "IS", null)
      .orderBy("sortOrder", "asc"),
  ),

  byItem: defineTenantQuery(
    z.object({
      itemType: z.enum([
        "query",
        "metric",
        "agent",
        "report",
        "artifact",
        "node",
        "dashboard",
        "project",
        "chat",
      ]),
      itemId: z.string(),
    }),
    ({ args, ctx }) =>
      syncedQueryBuilder.favorites
        .where("userId", ctx.userId)
        .where("itemType", args.itemType)
        .where("itemId", args.itemId)
        .where(({ cmp, exists }) =>
          args.itemType === "report" ? exists("report") : cmp("reportId", "IS", null),
        )
        .one(),
  ),
};

/**
 * The result is undefined for a user who has no row yet, so callers need their own defaults.
 */
export const userPreferences = {
  forUser: defineTenantQuery(noArguments, ({ ctx }) =>
    syncedQueryBuilder.userPreferences.where("userId", ctx.userId).one(),
  ),
};

export const organizationSettings = {
  current: defineTenantQuery(noArguments, () => syncedQueryBuilder.organizationSettings.one()),
};

/**
 * byId also finds archived metrics, and metrics on an archived connection, as long as the
 * connection exists. active requires that neither the metric nor its connection is archived.
 */
export const metrics = {
  byId: defineTenantQuery(z.object({ metricId: z.string() }), ({ args }) =>
    metricsWithVersion().where("id", args.metricId).whereExists("analyticalDatabaseConfig").one(),
  ),

  active: defineTenantQuery(noArguments, () =>
    metricsWithVersion()
      .where("archived", false)
      .whereExists("analyticalDatabaseConfig", (config) => config.where("archivedAt", "IS", null))
      .orderBy("updatedAt", "desc"),
  ),
};

function metricsWithVersion() {
  // currentVersion and the single entry in versions are found in different ways, by relation and
  // by the newest createdAt, so they need not be the same version. related does not filter, which
  // is why the callers add whereExists for the connection.
  return syncedQueryBuilder.metrics
    .related("currentVersion")
    .related("versions", (versions) => versions.orderBy("createdAt", "desc").limit(1))
    .related("analyticalDatabaseConfig");
}

/**
 * isActive overrides defaultIsActive, and null means that no choice is stored. With a default of
 * true, a preset with isActive null is active and one with isActive false is not. A plain test of
 * isActive would lose the first of these.
 */
export const agentPresets = {
  active: defineTenantQuery(noArguments, () =>
    presetsInOrder().where(({ and, cmp, or }) =>
      or(cmp("isActive", true), and(cmp("isActive", "IS", null), cmp("defaultIsActive", true))),
    ),
  ),

  all: defineTenantQuery(noArguments, () => presetsInOrder()),

  byId: defineTenantQuery(z.object({ presetId: z.string() }), ({ args }) =>
    syncedQueryBuilder.agentPresets.where("id", args.presetId).one(),
  ),
};

/**
 * The name decides between presets with the same sortOrder. projects.byId repeats this order for
 * the presets it attaches, so a change here has to be made there as well.
 */
function presetsInOrder() {
  return syncedQueryBuilder.agentPresets.orderBy("sortOrder", "asc").orderBy("name", "asc");
}

/**
 * Links to a report that no longer exists are left out. In forVersionId, a link passes either as
 * another type with an empty reportId or because its report is found. forContextItem knows the
 * type beforehand, so it needs just the one check that fits it.
 */
export const nodeVersionContextLinks = {
  forVersionId: defineTenantQuery(z.object({ versionId: z.string() }), ({ args }) =>
    syncedQueryBuilder.nodeVersionContextLinks
      .where("nodeVersionId", args.versionId)
      .where(({ and, cmp, exists, or }) =>
        or(
          and(cmp("contextItemType", "!=", "report"), cmp("reportId", "IS", null)),
          exists("report"),
        ),
      ),
  ),

  forContextItem: defineTenantQuery(
    z.object({
      contextItemType: z.enum(["dataset", "metric", "query", "report", "file", "project"]),
      contextItemId: z.string(),
    }),
    ({ args }) =>
      syncedQueryBuilder.nodeVersionContextLinks
        .where("contextItemType", args.contextItemType)
        .where("contextItemId", args.contextItemId)
        .where(({ cmp, exists }) =>
          args.contextItemType === "report" ? exists("report") : cmp("reportId", "IS", null),
        )
        .related("nodeVersion", (version) => version.related("node")),
  ),
};

/**
 * In inventoryForOrg the filter picks one condition from an object. "all" picks undefined, which
 * and() ignores, and "organization" also takes projects whose shareScope is null, so these count
 * as shared with the organisation. Its order ends with the id so that a growing limit extends the
 * list without reshuffling equal sortOrder values. Agents attached to a project pass the share
 * filter, so two users can see different agents in the same project. childrenForProject and byId
 * do not exclude archived projects.
 */
export const projects = {
  forOrg: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.projects.where("archivedAt", "IS", null).orderBy("sortOrder", "asc"),
  ),

  inventoryForOrg: defineTenantQuery(
    z.object({
      search: z.string().default(""),
      filter: z.enum(["all", "organization", "private", "mine"]).default("all"),
      limit: pageLimit(25),
    }),
    ({ args, ctx }) =>
      syncedQueryBuilder.projects
        .where((row) => matchesSearch(row, args.search, "name", "description"))
        .where(({ and, cmp, or }) =>
          and(
            cmp("archivedAt", "IS", null),
            {
              all: undefined,
              organization: or(cmp("shareScope", "organization"), cmp("shareScope", "IS", null)),
              private: cmp("shareScope", "private"),
              mine: cmp("createdBy", ctx.userId),
            }[args.filter],
          ),
        )
        .orderBy("sortOrder", "asc")
        .orderBy("id", "asc")
        .limit(args.limit),
  ),

  /**
   * Finds the project only for users who may change its settings: its creator and admins, both only
   * with write permission.
   */
  shareSettings: defineTenantQuery(z.object({ projectId: z.string() }), ({ args, ctx }) => {
    // The base for each outcome below. It attaches the access rows of all users, unlike the other
    // queries here, which use ownAccessRows to attach just the caller's.
    const project = syncedQueryBuilder.projects
      .where("id", args.projectId)
      .related("userAccess", (access) => access.orderBy("userId", "asc"));
    // This check has to come before the one for admins: an admin without write permission must not
    // get the settings either.
    if (!ctx.permissions.includes("org:product:write")) {
      return project.where("createdBy", "").one(); // matches no project
    }
    // With write permission, an admin gets the project whoever created it. Anyone else gets it
    // only as its creator, and otherwise the result is undefined, just as for an unknown id.
    return ctx.permissions.includes("org:admin:manage")
      ? project.one()
      : project.where("createdBy", ctx.userId).one();
  }),

  archivedForOrg: defineTenantQuery(z.object({ limit: pageLimit(51) }), ({ args }) =>
    syncedQueryBuilder.projects
      .where("archivedAt", "IS NOT", null)
      .orderBy("archivedAt", "desc")
      .orderBy("id", "asc")
      .limit(args.limit),
  ),

  childrenForProject: defineTenantQuery(z.object({ projectId: z.string() }), ({ args, ctx }) =>
    syncedQueryBuilder.projects
      .where("id", args.projectId)
      .related("agents", (agents) =>
        shareScopeReadFilter(agents, ctx)
          .where("status", "!=", "archived")
          .orderBy("updatedAt", "desc")
          .limit(PROJECT_CHILD_LIMIT),
      )
      .one(),
  ),

  byId: defineTenantQuery(z.object({ projectId: z.string() }), ({ args, ctx }) =>
    syncedQueryBuilder.projects
      .where("id", args.projectId)
      .related("reports", (reports) =>
        reports
          .where("status", "!=", "archived")
          .related("userAccess", ownAccessRows(ctx))
          .orderBy("updatedAt", "desc")
          .limit(PROJECT_CHILD_LIMIT),
      )
      .related("agents", (agents) =>
        shareScopeReadFilter(agents, ctx)
          .where("status", "!=", "archived")
          .orderBy("updatedAt", "desc")
          .limit(PROJECT_CHILD_LIMIT),
      )
      .related("agentPresets", (presets) =>
        presets.orderBy("sortOrder", "asc").orderBy("name", "asc"),
      )
      .related("contextLinks", (links) =>
        links.where(({ and, cmp, exists, or }) =>
          or(
            and(cmp("contextItemType", "!=", "report"), cmp("reportId", "IS", null)),
            exists("report"),
          ),
        ),
      )
      .one(),
  ),

  reportsForProject: defineTenantQuery(projectPage, ({ args, ctx }) =>
    syncedQueryBuilder.reports
      .where((row) => matchesSearch(row, args.search, "title", "description"))
      .where(({ and, cmp }) =>
        and(cmp("projectId", args.projectId), cmp("status", "!=", "archived")),
      )
      .related("userAccess", ownAccessRows(ctx))
      .orderBy("updatedAt", "desc")
      .limit(args.limit),
  ),

  agentsForProject: defineTenantQuery(projectPage, ({ args, ctx }) =>
    shareScopeReadFilter(syncedQueryBuilder.agents, ctx)
      .where((row) => matchesSearch(row, args.search, "title"))
      .where(({ and, cmp }) =>
        and(cmp("projectId", args.projectId), cmp("status", "!=", "archived")),
      )
      .orderBy("updatedAt", "desc")
      .limit(args.limit),
  ),
};
