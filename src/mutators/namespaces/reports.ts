import { Schema } from "effect";
import { type Mutation, defineMutator } from "../framework/define-mutator.ts";
import { anyValues, clearableText, optionalText, text, timestamp } from "../framework/fields.ts";
import { requireReportAccess, requireReportLifecycleAuthority } from "../guards/reports.ts";
import { ReportContentArgs, updateReportContent } from "../reports/save-content.ts";

const ReportArgs = Schema.Struct({ reportId: text, timestamp });

export const RefreshReportArgs = Schema.Struct({
  ...ReportArgs.fields,
  /** Accepted, but not used. */
  parameterValues: Schema.optional(anyValues),
});

export async function refreshReport({ tx, args, ctx }: Mutation<typeof RefreshReportArgs.Type>) {
  await requireReportAccess(tx, ctx, args.reportId, "view");
  await tx.mutate.reports.update({
    id: args.reportId,
    refreshStatus: "refreshing",
    updatedAt: args.timestamp,
  });
}

export const reports = {
  updateReport: defineMutator(
    Schema.Struct({ ...ReportArgs.fields, title: optionalText, description: clearableText }),
    async ({ tx, args: { reportId, timestamp, ...fields }, ctx }) => {
      await requireReportAccess(tx, ctx, reportId, "edit");
      await tx.mutate.reports.update({ id: reportId, ...fields, updatedAt: timestamp });
    },
  ),

  archiveReport: defineMutator(ReportArgs, async ({ tx, args, ctx }) => {
    const stored = await requireReportLifecycleAuthority(tx, ctx, args.reportId, "archive");
    await tx.mutate.reports.update({
      id: args.reportId,
      status: "archived",
      archivedBy: ctx.userId,
      archivedAt: stored ? Date.now() : args.timestamp,
      preArchiveStatus: stored?.status,
      updatedAt: args.timestamp,
    });
  }),

  restoreReport: defineMutator(ReportArgs, async ({ tx, args, ctx }) => {
    const stored = await requireReportLifecycleAuthority(tx, ctx, args.reportId, "restore");
    await tx.mutate.reports.update({
      id: args.reportId,
      archivedAt: null,
      archivedBy: null,
      ...(stored && { status: stored.preArchiveStatus ?? "draft", preArchiveStatus: null }),
      updatedAt: args.timestamp,
    });
  }),

  refreshReport: defineMutator(RefreshReportArgs, refreshReport),
  updateReportContent: defineMutator(ReportContentArgs, updateReportContent),
};
