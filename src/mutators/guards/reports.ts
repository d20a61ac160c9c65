/**
 * Guards that decide who may see, edit, archive and restore a report. They check only on the
 * server. In a client they always pass and return nothing.
 */
import { Schema } from "effect";
import {
  type MutatorContext,
  type MutatorTx,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import {
  type AccessLevel,
  type ReportAction,
  type Sharing,
  canEditReport,
  canViewReport,
  decideReportLifecycleAction,
  reportDenialMessage,
  resolveReportAccess,
} from "../../shared/permissions.ts";
import { findById } from "../framework/statements.ts";
import { recordAuthorityOverride } from "./override-audit.ts";
import { decisionFields, refusalOf } from "./refusals.ts";

interface ReportSharing extends Sharing {
  readonly createdBy: string;
  readonly grantUserId: string | null;
  readonly grantAccess: AccessLevel | null;
}

export interface GuardedReport extends ReportSharing {
  readonly id: string;
  readonly title: string | null;
  readonly currentVersionId: string | null;
  readonly currentVersionNumber: number | null;
  readonly currentVersionContent: unknown;
  readonly currentVersionChangeDescription: string | null;
  readonly currentVersionLockfile: unknown;
  readonly currentVersionCreatedBy: string | null;
  /**
   * The colleague's draft from which the user's own draft was started: the version with the
   * previous number. Null if there is no such draft, or if several versions have that number, which
   * happens after an older version was restored.
   */
  readonly colleaguesDraftId: string | null;
}

const SHARING_COLUMNS = `
  r.created_by as "createdBy", r.share_scope as "shareScope", r.org_access as "orgAccess",
  g.user_id as "grantUserId", g.access as "grantAccess"`;
const REPORT_WITH_GRANT = `
  reports r
  left join report_user_access g on g.report_id = r.id and g.organization_id = $2 and g.user_id = $3`;

export async function requireReportAccess(
  tx: MutatorTx,
  ctx: MutatorContext,
  reportId: string,
  requiredAccess: "view" | "edit",
  { lock = false } = {},
): Promise<GuardedReport | undefined> {
  if (tx.location === "client") {
    return undefined;
  }
  if (lock) {
    // Locks the report first, in a statement of its own. If the query below had to wait for the
    // lock, it would return the changed report together with its previous version.
    await findById(tx, "select 1 from reports where id = $1 and organization_id = $2 for update", [
      reportId,
      ctx.orgId,
    ]);
  }
  const report = await findById<GuardedReport>(
    tx,
    `select r.id, r.title, r.current_version_id as "currentVersionId", ${SHARING_COLUMNS},
       v.version_number as "currentVersionNumber", v.content as "currentVersionContent",
       v.change_description as "currentVersionChangeDescription", v.lockfile as "currentVersionLockfile",
       v.created_by as "currentVersionCreatedBy",
       (select (array_agg(p.id))[1] from report_versions p
        where p.report_id = r.id and p.version_number = v.version_number - 1
        having count(*) = 1 and bool_and(
          p.created_by <> $3 and p.change_description = v.change_description
        )) as "colleaguesDraftId"
     from ${REPORT_WITH_GRANT}
     left join report_versions v
       on v.id = r.current_version_id and v.report_id = r.id and v.organization_id = $2
     where r.id = $1 and r.organization_id = $2
     limit 1`,
    [reportId, ctx.orgId, ctx.userId],
  );
  const suffices = requiredAccess === "edit" ? canEditReport : canViewReport;
  if (!report || !suffices(accessTo(report, ctx))) {
    throw new ReportAccessGuardError({ message: "Report access denied", requiredAccess });
  }
  return report;
}

interface ReportLifecycle extends ReportSharing {
  readonly status: string | null;
  readonly preArchiveStatus: string | null;
}

/** Also locks the report until the transaction ends. */
export async function requireReportLifecycleAuthority(
  tx: MutatorTx,
  ctx: MutatorContext,
  reportId: string,
  action: ReportAction,
): Promise<ReportLifecycle | undefined> {
  if (tx.location === "client") {
    return undefined;
  }
  const report = await findById<ReportLifecycle>(
    tx,
    `select r.status, r.pre_archive_status as "preArchiveStatus", ${SHARING_COLUMNS}
     from ${REPORT_WITH_GRANT}
     where r.id = $1 and r.organization_id = $2
     for update of r`,
    [reportId, ctx.orgId, ctx.userId],
  );
  if (!report) {
    const message = `Report ${reportId} was not found in this workspace`;
    throw new ReportLifecycleGuardError({ message, reportId, reason: "not_found" });
  }
  const decision = decideReportLifecycleAction({
    action,
    permissions: ctx.permissions,
    report: { access: accessTo(report, ctx), isArchived: report.status === "archived" },
  });
  if (!decision.allowed) {
    const message = reportDenialMessage(action, decision.denial)!;
    throw new ReportLifecycleGuardError({ message, reportId, ...refusalOf(decision) });
  }
  if (decision.isOverride) {
    await recordAuthorityOverride(
      tx,
      ctx,
      { subjectType: "report", subjectId: reportId },
      {
        action: `reports.${action}Report`,
        ordinaryAuthority: "report_owner",
        overrideAuthority: decision.resolvedAuthority,
        targetOwnerUserId: report.createdBy,
      },
    );
  }
  return report;
}

function accessTo(report: ReportSharing, ctx: MutatorContext): AccessLevel {
  const { grantUserId: userId, grantAccess: access } = report;
  return resolveReportAccess({
    actorUserId: ctx.userId,
    report,
    userGrant: userId && access ? { userId, access } : null,
  });
}

export class ReportAccessGuardError extends Schema.TaggedError<ReportAccessGuardError>()(
  "ReportAccessGuardError",
  { message: Schema.String, requiredAccess: Schema.Literal("view", "edit") },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}

export class ReportLifecycleGuardError extends Schema.TaggedError<ReportLifecycleGuardError>()(
  "ReportLifecycleGuardError",
  { ...decisionFields, reportId: Schema.String },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}
