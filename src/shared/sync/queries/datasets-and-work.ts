/**
 * Named queries on repositories, datasets and warehouse connections, and on pending work: warehouse
 * requests to desktops, notifications and work items.
 */
import type { ExpressionBuilder } from "@rocicorp/zero";
import { z } from "zod";
import type { SyncedSchema } from "../synced-schema.ts";
import {
  defineTenantQuery,
  escapeLikePattern,
  type QueryContext,
  syncedQueryBuilder,
} from "../tenant-query.ts";
import { noArguments } from "./query-arguments.ts";

export const githubScanConfigs = {
  active: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.repositoryScanConfigs.where("status", "active").related("repository"),
  ),
};

/**
 * all attaches the scan configurations without requiring any, so a repository that has none is
 * still returned.
 */
export const repositories = {
  all: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.repositories.related("scanConfigurations").orderBy("updatedAt", "desc"),
  ),

  local: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.repositories.where("sourceType", "local"),
  ),
};

export const documentationSnapshots = {
  byId: defineTenantQuery(z.object({ documentationSnapshotId: z.string() }), ({ args }) =>
    syncedQueryBuilder.documentationSnapshots.where("id", args.documentationSnapshotId).one(),
  ),
};

/**
 * Only all and forDatabaseCatalog leave out missing datasets, and only all also requires a
 * connection that is not archived. Lookups by name or id return whatever matches, so their callers
 * must check missing themselves. The max on a list rejects a longer one instead of cutting it: 21
 * names do not pass the schema of byNames.
 */
export const datasets = {
  all: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.datasets
      .where("missing", false)
      .whereExists("analyticalDatabaseConfig", (config) => config.where("archivedAt", "IS", null))
      .related("analyticalDatabaseConfig"),
  ),

  byNames: defineTenantQuery(z.object({ names: z.array(z.string()).max(20) }), ({ args }) =>
    syncedQueryBuilder.datasets.where("name", "IN", args.names),
  ),

  byIdsForReadiness: defineTenantQuery(
    z.object({ datasetIds: z.array(z.string()).max(4) }),
    ({ args }) =>
      syncedQueryBuilder.datasets
        .where("id", "IN", args.datasetIds)
        .related("datasetColumns", (columns) => columns.orderBy("ordinal", "asc"))
        .related("dimensions")
        .related("measures")
        .related("joins"),
  ),

  forDatabaseCatalog: defineTenantQuery(z.object({ databaseConfigId: z.string() }), ({ args }) =>
    syncedQueryBuilder.datasets
      .where("databaseConfigId", args.databaseConfigId)
      .where("missing", false)
      .related("dimensions")
      .related("measures")
      .related("joins"),
  ),

  forActiveTableHydration: defineTenantQuery(
    z.object({ datasetIds: z.array(z.string()).max(20) }),
    ({ args }) =>
      syncedQueryBuilder.datasets
        .where("id", "IN", args.datasetIds)
        .related("datasetColumns", (columns) => columns.orderBy("ordinal", "asc")),
  ),
};

export const datasetColumns = {
  forDataset: defineTenantQuery(z.object({ datasetId: z.string() }), ({ args }) =>
    syncedQueryBuilder.datasetColumns.where("datasetId", args.datasetId).orderBy("ordinal", "asc"),
  ),
};

/**
 * all hides archived connections. withArchived returns both kinds together, so a caller has to
 * look at archivedAt to tell them apart.
 */
export const analyticalDatabaseConfigs = {
  all: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.analyticalDatabaseConfigs.where("archivedAt", "IS", null),
  ),

  withArchived: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.analyticalDatabaseConfigs.orderBy("name", "asc"),
  ),
};

/**
 * pendingForOrg sets neither a limit nor an order of its own, so callers should not read a waiting
 * order into it. The canceled requests are capped at the 50 updated last.
 */
export const desktopQueryRequests = {
  pendingForOrg: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.desktopQueryRequests.where("status", "pending"),
  ),

  /** Only requests that a desktop has claimed: the others have no running query to stop. */
  recentCanceledForOrg: defineTenantQuery(noArguments, () =>
    syncedQueryBuilder.desktopQueryRequests
      .where("status", "canceled")
      .where("pickedUpAt", "IS NOT", null)
      .orderBy("updatedAt", "desc")
      .limit(50),
  ),
};

/**
 * The recipient comes from the context and not from the arguments, so a caller cannot ask for
 * another user's notifications. unseenForUser stops at 500 rows, and a count taken from it
 * therefore stops there too.
 */
export const notifications = {
  forUser: defineTenantQuery(z.object({ limit: z.int().min(1).max(100) }), ({ args, ctx }) =>
    syncedQueryBuilder.notificationItems
      .where("recipientUserId", ctx.userId)
      .orderBy("createdAt", "desc")
      .limit(args.limit),
  ),

  unseenForUser: defineTenantQuery(noArguments, ({ ctx }) =>
    syncedQueryBuilder.notificationItems
      .where("recipientUserId", ctx.userId)
      .where("status", "unseen")
      .orderBy("createdAt", "desc")
      .limit(500),
  ),

  unseenForSubject: defineTenantQuery(
    z.object({ subjectType: z.string(), subjectId: z.string() }),
    ({ args, ctx }) =>
      syncedQueryBuilder.notificationItems
        .where("recipientUserId", ctx.userId)
        .where("status", "unseen")
        .where("subjectType", args.subjectType)
        .where("subjectId", args.subjectId),
  ),
};

/**
 * Every query here starts from workItemsOf, so byId finds nothing for an item that belongs to
 * others. For the reviews of a dataset, the colon in the LIKE pattern keeps the dataset "ds1" from
 * matching "ds12:amount". The id goes through escapeLikePattern because an underscore or percent
 * sign in it would otherwise act as a wildcard.
 */
export const workItems = {
  forUser: defineTenantQuery(
    z.object({ limit: z.int().min(1).max(200), state: z.enum(["open", "closed"]).optional() }),
    ({ args, ctx }) => {
      const items = workItemsOf(ctx).orderBy("createdAt", "desc").limit(args.limit);
      // The state filter takes effect before the limit, although it is added after it. With limit
      // 50 and state "open" the result is the 50 newest open items, not the open ones among the 50
      // newest.
      return args.state === undefined ? items : items.where("state", args.state);
    },
  ),

  byId: defineTenantQuery(z.object({ workItemId: z.string() }), ({ args, ctx }) =>
    workItemsOf(ctx).where("id", args.workItemId).one(),
  ),

  myOpenChatOverrideReviews: defineTenantQuery(noArguments, ({ ctx }) =>
    workItemsOf(ctx).where(isOpenChatOverrideReview).orderBy("createdAt", "desc").limit(100),
  ),

  /** The `subjectId` of a review names a column. It begins with the id of the column's dataset. */
  openChatOverrideReviewsForDataset: defineTenantQuery(
    z.object({ datasetId: z.string() }),
    ({ args, ctx }) =>
      workItemsOf(ctx)
        .where(isOpenChatOverrideReview)
        .where("subjectId", "LIKE", `${escapeLikePattern(args.datasetId)}:%`),
  ),

  myFocusView: defineTenantQuery(noArguments, ({ ctx }) =>
    workItemsOf(ctx).where("state", "open").orderBy("createdAt", "desc").limit(200),
  ),
};

/**
 * The user's items are those assigned to them and those they created. An item that is both appears
 * once, since this is a condition on the row and not a join.
 */
function workItemsOf({ userId }: QueryContext) {
  // Each id is compared together with its principal type, so an equal id of another type of
  // principal does not match.
  return syncedQueryBuilder.workItems.where(({ and, cmp, or }) =>
    or(
      and(cmp("assigneePrincipalType", "user"), cmp("assigneePrincipalId", userId)),
      and(cmp("createdByPrincipalType", "user"), cmp("createdByPrincipalId", userId)),
    ),
  );
}

/**
 * Passed to where as it stands, so that the user's review list and the list for one dataset agree
 * on what an open review is.
 */
function isOpenChatOverrideReview({ and, cmp }: ExpressionBuilder<"workItems", SyncedSchema>) {
  // The subjectType matters to openChatOverrideReviewsForDataset: its LIKE pattern relies on a
  // subjectId that has the form used for columns.
  return and(
    cmp("kind", "doc_keeper.chat_override_review"),
    cmp("subjectType", "dataset_column"),
    cmp("state", "open"),
  );
}
