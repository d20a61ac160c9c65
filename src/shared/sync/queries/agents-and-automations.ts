/** Named queries on automatic refresh, chats (stored as agents) and automations. */
import type { ExpressionBuilder } from "@rocicorp/zero";
import { z } from "zod";
import type { SyncedSchema } from "../synced-schema.ts";
import {
  defineTenantQuery,
  type QueryContext,
  shareScopeReadFilter,
  syncedQueryBuilder,
} from "../tenant-query.ts";
import { ownAccessRows } from "./conditions.ts";
import { noArguments, pageLimit } from "./query-arguments.ts";

/** Kinds of targets that have their own id column in a subscription. */
const TARGET_COLUMNS = { report: "reportId", flow: "flowId", artifact: "artifactId" } as const;
/**
 * The union "reportId" | "flowId" | "artifactId", derived from the table above so that a new kind
 * of target extends it too. setsOnly then also requires the new column to be empty for the other
 * kinds.
 */
type TargetColumn = (typeof TARGET_COLUMNS)[keyof typeof TARGET_COLUMNS];

/**
 * The statuses that agents.triggerRuns and automationRuns.recent accept as a filter. "archived" is
 * not among them because runs() drops archived agents, so asking for it would match nothing.
 */
const RUN_STATUSES = ["pending", "starting", "running", "completed", "failed", "stopped"] as const;

/**
 * A target is stored in one of two forms: as targetKind with targetId, or, in older rows, just in
 * its id column. subscriptionByTarget accepts both forms for reports, flows and artifacts. Metrics
 * and managed datasets have no id column, so they match only in the current form.
 * jobsBySubscription returns nothing if the subscription fails hasWellFormedTarget, even if jobs
 * exist for it.
 */
export const autorefresh = {
  subscriptionByTarget: defineTenantQuery(
    z.object({
      targetKind: z.enum(["report", "flow", "artifact", "metric", "managed_dataset"]),
      targetId: z.string(),
    }),
    ({ args: { targetKind, targetId } }) =>
      syncedQueryBuilder.autorefreshSubscriptions
        .where((subscription) => {
          const { and, cmp, exists, or } = subscription;
          const isCurrentForm = and(cmp("targetKind", targetKind), cmp("targetId", targetId));
          if (targetKind === "metric" || targetKind === "managed_dataset") {
            // These two kinds have no id column, so a value in one of the three columns would
            // contradict targetKind, and the row is left out.
            return and(isCurrentForm, setsOnly(subscription, null));
          }
          // The early return above narrows targetKind to the keys of TARGET_COLUMNS. Without it,
          // this lookup would not type-check.
          const column = TARGET_COLUMNS[targetKind];
          // For the report "r1", a row matches with targetKind "report", targetId "r1" and
          // reportId "r1", or with the first two null and reportId "r1". The id column is compared
          // in both cases because an older row names its target nowhere else. A row that also has
          // a flowId fails setsOnly. An undefined condition is ignored by and(), so the check that
          // the target exists applies to reports alone.
          return and(
            or(isCurrentForm, isOlderForm(subscription)),
            setsOnly(subscription, column),
            cmp(column, targetId),
            targetKind === "report" ? exists("report") : undefined,
          );
        })
        .one(),
  ),

  jobsBySubscription: defineTenantQuery(
    z.object({ subscriptionId: z.string(), limit: z.number().min(1).max(50).default(10) }),
    ({ args }) =>
      syncedQueryBuilder.autorefreshJobs
        .where("subscriptionId", args.subscriptionId)
        .whereExists("subscription", (subscription) => subscription.where(hasWellFormedTarget))
        .orderBy("createdAt", "desc")
        .limit(args.limit),
  ),

  nodeStatesByNodeIds: defineTenantQuery(z.object({ nodeIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.autorefreshNodeState
      .where("nodeId", "IN", args.nodeIds)
      .orderBy("updatedAt", "desc"),
  ),
};

type Subscription = ExpressionBuilder<"autorefreshSubscriptions", SyncedSchema>;

/** Leaves out subscriptions whose columns contradict each other, or name a missing report. */
function hasWellFormedTarget(subscription: Subscription) {
  const { and, cmp, exists, or } = subscription;
  // Null needs IS NOT here, because = and != do not match a column that is null.
  const hasTargetId = cmp("targetId", "IS NOT", null);
  // Accepts both forms of a target, provided that the id column of this kind is the only one
  // filled. No id is compared, since the target is not known in advance here, unlike in
  // subscriptionByTarget.
  const inColumn = (targetKind: keyof typeof TARGET_COLUMNS) =>
    and(
      or(and(cmp("targetKind", targetKind), hasTargetId), isOlderForm(subscription)),
      setsOnly(subscription, TARGET_COLUMNS[targetKind]),
    );
  // A row passes if it fits one kind. An older row with only flowId set fails the report branch at
  // setsOnly and passes the flow branch. A row with targetKind "flow" but only reportId set fails
  // every branch.
  return or(
    and(inColumn("report"), exists("report")),
    inColumn("flow"),
    inColumn("artifact"),
    and(
      cmp("targetKind", "IN", ["metric", "managed_dataset"]),
      hasTargetId,
      setsOnly(subscription, null),
    ),
  );
}

/** Older subscriptions name their target only in a single id column, such as `reportId`. */
function isOlderForm({ and, cmp }: Subscription) {
  // Both have to be null. A row with just one of them filled counts as neither the older nor the
  // current form.
  return and(cmp("targetKind", "IS", null), cmp("targetId", "IS", null));
}

/**
 * Matches if `target` is the only id column with a value. If `target` is null, all id columns must
 * be empty.
 */
function setsOnly({ and, cmp }: Subscription, target: TargetColumn | null) {
  // For "flowId" this yields reportId IS NULL, flowId IS NOT NULL and artifactId IS NULL. For null
  // no column equals the target, so all three become IS NULL.
  return and(
    ...Object.values(TARGET_COLUMNS).map((column) =>
      cmp(column, column === target ? "IS NOT" : "IS", null),
    ),
  );
}

/**
 * Queries on the user's own agents filter by userId directly, and those that can return other
 * people's agents start from readableAgents. Archiving shows in two columns: the archived lists
 * look at archivedAt, while forUser, forPreset and triggerRuns look at status. An agent with
 * archivedAt set but another status would appear on both sides. byId, byIds and subagentsForParent
 * return archived agents too. In byId the parent passes the share filter separately, so a readable
 * agent can arrive without its parent.
 */
export const agents = {
  archivedForUser: defineTenantQuery(z.object({ limit: pageLimit(51) }), ({ args, ctx }) =>
    syncedQueryBuilder.agents
      .where("userId", ctx.userId)
      .where("archivedAt", "IS NOT", null)
      .orderBy("archivedAt", "desc")
      .orderBy("id", "asc")
      .limit(args.limit),
  ),

  archivedSharedWithMe: defineTenantQuery(z.object({ limit: pageLimit(51) }), ({ args, ctx }) =>
    readableAgents(ctx)
      .where("userId", "!=", ctx.userId)
      .where("archivedAt", "IS NOT", null)
      .orderBy("archivedAt", "desc")
      .orderBy("id", "asc")
      .limit(args.limit),
  ),

  byId: defineTenantQuery(z.object({ agentId: z.string() }), ({ args, ctx }) =>
    readableAgents(ctx)
      .where("id", args.agentId)
      .related("parentAgent", (parent) => shareScopeReadFilter(parent, ctx))
      .related("userAccess", ownAccessRows(ctx))
      .one(),
  ),

  byIds: defineTenantQuery(z.object({ agentIds: z.array(z.string()) }), ({ args, ctx }) =>
    readableAgents(ctx)
      .where("id", "IN", args.agentIds)
      .related("userAccess", ownAccessRows(ctx))
      .orderBy("createdAt", "asc"),
  ),

  forUser: defineTenantQuery(noArguments, ({ ctx }) =>
    syncedQueryBuilder.agents
      .where("userId", ctx.userId)
      .where("status", "!=", "archived")
      .orderBy("updatedAt", "desc")
      .limit(100),
  ),

  forPreset: defineTenantQuery(z.object({ presetId: z.string() }), ({ args, ctx }) =>
    readableAgents(ctx)
      .where("presetId", args.presetId)
      .where(({ cmp, or }) => or(cmp("userId", ctx.userId), cmp("visibility", "public")))
      .where("status", "!=", "archived")
      .orderBy("updatedAt", "desc")
      .limit(20),
  ),

  triggerRuns: defineTenantQuery(
    z.object({
      presetId: z.string().optional(),
      ruleId: z.string().optional(),
      status: z.enum(RUN_STATUSES).optional(),
      createdAfterMs: z.int().optional(),
      ruleIds: z.array(z.string()).max(500).optional(),
      limit: z.int().min(1).max(1000).default(100),
    }),
    ({ args, ctx }) =>
      runs(args, ctx)
        .where(({ and, cmp, or }) =>
          and(
            or(cmp("triggerRuleId", "IS NOT", null), cmp("automationRunSource", "manual_test")),
            args.ruleId ? cmp("triggerRuleId", args.ruleId) : undefined,
            // An empty list of rules leaves only the manual test runs.
            args.ruleIds?.length === 0 ? cmp("triggerRuleId", "IS", null) : undefined,
            args.ruleIds?.length ? cmp("triggerRuleId", "IN", args.ruleIds) : undefined,
          ),
        )
        .limit(args.limit),
  ),

  /** Background agents that wait for the user's desktop, the longest waiting first. */
  pendingForLocalExecution: defineTenantQuery(noArguments, ({ ctx }) =>
    syncedQueryBuilder.agents
      .where("status", "pending")
      .where("userId", ctx.userId)
      .orderBy("createdAt", "asc")
      .limit(50),
  ),

  subagentsForParent: defineTenantQuery(z.object({ parentAgentId: z.string() }), ({ args, ctx }) =>
    readableAgents(ctx)
      .where("parentAgentId", args.parentAgentId)
      .related("userAccess", ownAccessRows(ctx))
      .orderBy("createdAt", "asc"),
  ),
};

export const automationTriggerRules = {
  all: defineTenantQuery(z.object({ presetId: z.string().optional() }), ({ args }) => {
    const rules = syncedQueryBuilder.automationTriggerRules
      .orderBy("category", "desc")
      .orderBy("createdAt", "desc");
    // A missing or empty presetId gives the rules of all presets. where may follow orderBy, since
    // the order of these calls does not change the result.
    return args.presetId ? rules.where("presetId", args.presetId) : rules;
  }),

  byPreset: defineTenantQuery(z.object({ presetId: z.string() }), ({ args }) =>
    syncedQueryBuilder.automationTriggerRules
      .where("presetId", args.presetId)
      .orderBy("createdAt", "desc"),
  ),
};

/**
 * The direction of the order decides which messages a limit keeps. With ordinals 1 to 10 and a
 * limit of 3, forAgent returns 1, 2, 3 and latestForAgent returns 10, 9, 8, so a caller that shows
 * the latter as a conversation has to reverse them.
 */
export const agentMessages = {
  forAgent: defineTenantQuery(
    z.object({ agentId: z.string(), limit: z.int().min(1).optional() }),
    ({ args, ctx }) => {
      const messages = readableMessages(ctx)
        .where("agentId", args.agentId)
        .orderBy("ordinal", "asc");
      return args.limit === undefined ? messages : messages.limit(args.limit);
    },
  ),

  latestForAgent: defineTenantQuery(
    z.object({ agentId: z.string(), limit: z.int().min(1) }),
    ({ args, ctx }) =>
      readableMessages(ctx)
        .where("agentId", args.agentId)
        .orderBy("ordinal", "desc")
        .limit(args.limit),
  ),

  forAgents: defineTenantQuery(z.object({ agentIds: z.array(z.string()) }), ({ args, ctx }) =>
    readableMessages(ctx)
      .where("agentId", "IN", args.agentIds)
      .orderBy("agentId", "asc")
      .orderBy("ordinal", "asc"),
  ),
};

/**
 * whereExists drops links whose report cannot be found. related alone would keep such a link and
 * leave its report empty.
 */
export const reportAgents = {
  forAgentIds: defineTenantQuery(z.object({ agentIds: z.array(z.string()) }), ({ args }) =>
    syncedQueryBuilder.reportAgents
      .where("agentId", "IN", args.agentIds)
      .whereExists("report")
      .related("report", (report) => report.related("currentVersion"))
      .orderBy("createdAt", "desc"),
  ),
};

/**
 * Runs are rows of the agents table. recent takes those with an automationRunSource, whereas
 * agents.triggerRuns takes those with a trigger rule or the source "manual_test".
 */
export const automationRuns = {
  recent: defineTenantQuery(
    z.object({
      presetId: z.string().optional(),
      status: z.enum(RUN_STATUSES).optional(),
      createdAfterMs: z.int().optional(),
      limit: z.int().min(1).max(1000).default(100),
    }),
    ({ args, ctx }) =>
      runs(args, ctx).where("automationRunSource", "IS NOT", null).limit(args.limit),
  ),

  byAutomationKey: defineTenantQuery(
    z.object({ automationKey: z.string(), limit: z.number().min(1).max(100).default(50) }),
    ({ args, ctx }) =>
      readableAgents(ctx)
        .where("automationKey", args.automationKey)
        .where("status", "!=", "archived")
        .orderBy("createdAt", "desc")
        .limit(args.limit),
  ),
};

/**
 * The base for queries that can reach agents of other users. Further where calls narrow the result
 * and cannot widen it beyond the share filter.
 */
function readableAgents(ctx: QueryContext) {
  return shareScopeReadFilter(syncedQueryBuilder.agents, ctx);
}

function readableMessages(ctx: QueryContext) {
  // A message is readable exactly when its agent is. whereExists tests the agent without adding it
  // to the result.
  return syncedQueryBuilder.agentMessages.whereExists("agent", (agent) =>
    shareScopeReadFilter(agent, ctx),
  );
}

/** Returns the newest runs first. Filters that are an empty text or 0 are ignored. */
function runs(
  args: {
    readonly presetId?: string | undefined;
    readonly status?: string | undefined;
    readonly createdAfterMs?: number | undefined;
  },
  ctx: QueryContext,
) {
  // createdAfterMs is inclusive: a run created at exactly that time is kept. The id settles ties
  // between runs created at the same time, so a limit cuts at a definite place. Callers add their
  // own conditions and the limit, which this function does not apply even when args contains one.
  return readableAgents(ctx)
    .where(({ and, cmp }) =>
      and(
        cmp("status", "!=", "archived"),
        args.presetId ? cmp("presetId", args.presetId) : undefined,
        args.status ? cmp("status", args.status) : undefined,
        args.createdAfterMs ? cmp("createdAt", ">=", args.createdAfterMs) : undefined,
      ),
    )
    .orderBy("createdAt", "desc")
    .orderBy("id", "desc");
}
