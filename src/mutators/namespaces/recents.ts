import { Schema } from "effect";
import { defineMutator } from "../framework/define-mutator.ts";
import { clearableText, text, timestamp } from "../framework/fields.ts";
import { hasRow } from "../framework/statements.ts";
import { itemTarget, rejectForeignTargets } from "../guards/foreign-targets.ts";
import { requireReportAccess } from "../guards/reports.ts";

export const recents = {
  touchRecentItem: defineMutator(
    Schema.Struct({
      id: text,
      itemType: Schema.Literal("dashboard", "query", "chat", "agent", "node", "report", "artifact"),
      itemId: text,
      title: text,
      shortId: clearableText,
      flowId: clearableText,
      status: clearableText,
      timestamp,
    }),
    async ({ tx, args, ctx }) => {
      const { id, itemType, itemId, title, shortId = null, flowId = null, status = null } = args;
      const reportId = itemType === "report" ? itemId : null;
      if (reportId !== null) {
        await requireReportAccess(tx, ctx, reportId, "view");
      }
      await rejectForeignTargets(tx, ctx, { flows: [flowId], ...itemTarget(itemType, itemId) });
      const othersItem = "select 1 from recent_items where id = $1 and user_id <> $2";
      if (tx.location === "server" && (await hasRow(tx, othersItem, [id, ctx.userId]))) {
        return;
      }
      await tx.mutate.recentItems.upsert({
        id,
        organizationId: ctx.orgId,
        userId: ctx.userId,
        type: itemType,
        itemId,
        reportId,
        title,
        shortId,
        flowId,
        status,
        updatedAt: args.timestamp,
        lastViewedAt: args.timestamp,
      });
    },
  ),
};
