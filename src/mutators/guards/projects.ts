/**
 * Guards that decide who may see and change a project, its home and its context links. They check
 * only on the server. In a client they always pass and return nothing.
 */
import { Schema } from "effect";
import {
  type MutatorContext,
  type MutatorTx,
  type ServerTx,
  authorizationDeniedDetails,
} from "../../shared/mutator-environment.ts";
import {
  type AuthorityDecision,
  type ProjectAction,
  type ProjectLifecycleAction,
  decideProjectAuthority,
  decideProjectLifecycleAction,
  projectDenialMessage,
} from "../../shared/permissions.ts";
import { findById } from "../framework/statements.ts";
import { recordAuthorityOverride } from "./override-audit.ts";
import { authorizationDenied, decisionFields, flaggedDetails, refusalOf } from "./refusals.ts";
import { requireReportAccess } from "./reports.ts";

/** Passes if no project is given. */
export async function requireProjectVisible(
  tx: MutatorTx,
  ctx: MutatorContext,
  projectId: string | null | undefined,
): Promise<void> {
  if (tx.location === "client" || projectId === null || projectId === undefined) {
    return;
  }
  // One of four conditions is enough: the user created the project, its scope is the organization,
  // it has no scope, or a grant names the user. The grant's level is not read, and archived
  // projects pass too.
  const visible = await findById(
    tx,
    `select 1 from projects p
     where p.id = $1 and p.organization_id = $2 and (
       p.created_by = $3 or p.share_scope = 'organization' or p.share_scope is null or exists (
         select 1 from project_user_access g
         where g.project_id = p.id and g.organization_id = $2 and g.user_id = $3))`,
    [projectId, ctx.orgId, ctx.userId],
  );
  // A project that is missing, belongs to another organization or is hidden gives the same error,
  // so the caller cannot tell these cases apart.
  if (!visible) {
    const message = `Project ${projectId}: insufficient access`;
    throw new ProjectAccessGuardError({ message, projectId, reason: "not_found" });
  }
}

/** Also locks the project until the transaction ends. */
export async function requireProjectEditAuthority(
  tx: MutatorTx,
  ctx: MutatorContext,
  projectId: string,
  action: Exclude<ProjectAction, ProjectLifecycleAction>,
): Promise<{ readonly createdBy: string } | undefined> {
  // Callers must cope with undefined here, because the owner is known only on the server.
  if (tx.location === "client") {
    return undefined;
  }
  // The lock comes before the decision. Otherwise another transaction could change the project
  // between the check and the mutator's own write.
  const project = await lockProject(tx, ctx, projectId);
  const decision = decideProjectAuthority({
    actorUserId: ctx.userId,
    permissions: ctx.permissions,
    project,
  });
  // Throws on a denial, so the project is returned only if the action is allowed.
  await enforce(tx, ctx, project, action, decision);
  return project;
}

/** Also locks the project until the transaction ends. */
export async function requireProjectLifecycleAuthority(
  tx: MutatorTx,
  ctx: MutatorContext,
  projectId: string,
  action: ProjectLifecycleAction,
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  const project = await lockProject(tx, ctx, projectId);
  // Unlike the decision for edits, this one also depends on the action, because the project's
  // state matters. Of two concurrent archivings, the second waits for the lock, then sees
  // isArchived as true and is refused.
  const decision = decideProjectLifecycleAction({
    action,
    actorUserId: ctx.userId,
    permissions: ctx.permissions,
    project,
  });
  await enforce(tx, ctx, project, action, decision);
}

interface LockedProject {
  readonly id: string;
  readonly createdBy: string;
  readonly isArchived: boolean;
}

/**
 * Returns the locked row or throws, so callers need no check for a missing project.
 */
async function lockProject(tx: ServerTx, ctx: MutatorContext, projectId: string) {
  const project = await findById<LockedProject>(
    tx,
    `select id, created_by as "createdBy", archived_at is not null as "isArchived"
     from projects where id = $1 and organization_id = $2 for update`,
    [projectId, ctx.orgId],
  );
  if (!project) {
    const message = `Project ${projectId} was not found in this workspace`;
    throw new ProjectAccessGuardError({ message, projectId, reason: "not_found" });
  }
  return project;
}

/**
 * The mutator names that go into audit events. The Record type demands an entry for each action,
 * so a new action does not compile without one.
 */
const AUDITED_AS: Record<ProjectAction, string> = {
  edit: "projects.updateProject",
  reorder: "projects.reorderProjects",
  share: "projects.updateShareSettings",
  archive: "projects.archiveProject",
  restore: "projects.restoreProject",
  delete: "projects.deleteProject",
};

/**
 * Common last step of both authority checks: it throws on a denial, records an override, and does
 * nothing if the user's ordinary authority suffices.
 */
async function enforce(
  tx: ServerTx,
  ctx: MutatorContext,
  project: LockedProject,
  action: ProjectAction,
  decision: AuthorityDecision,
) {
  if (!decision.allowed) {
    // The assertion relies on there being a message for each denial that the action can meet.
    const message = projectDenialMessage(action, decision.denial)!;
    throw new ProjectAccessGuardError({ message, projectId: project.id, ...refusalOf(decision) });
  }
  // For example, an administrator who archives a colleague's project gets here, but a creator who
  // archives their own does not.
  if (decision.isOverride) {
    await recordAuthorityOverride(
      tx,
      ctx,
      { subjectType: "project", subjectId: project.id },
      {
        action: AUDITED_AS[action],
        ordinaryAuthority: "project_creator",
        overrideAuthority: decision.resolvedAuthority,
        targetOwnerUserId: project.createdBy,
      },
    );
  }
}

/**
 * Fails unless the artifact may become a project's home. Also locks the artifact, so that it stays
 * available until the transaction ends. `homeArtifactId` is null when a project gives up its home.
 */
export async function requireAvailableHome(
  tx: MutatorTx,
  ctx: MutatorContext,
  projectId: string,
  homeArtifactId: string | null,
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  const refuse = (message: string) =>
    new ProjectAccessGuardError({ message, projectId, reason: "forbidden" });
  // Comes before the test for null, so even giving up a home requires the feature. An undefined
  // flag counts as off.
  if (ctx.projectHomeCustomizationEnabled !== true) {
    throw refuse("Project Home customization is not available.");
  }
  if (homeArtifactId === null) {
    return;
  }
  // The join demands a current version that belongs to this artifact. A null status or privacy
  // flag does not exclude the artifact. The shared lock blocks changes to both rows, yet lets
  // several projects choose the same artifact at once.
  const available = await findById(
    tx,
    `select 1 from artifacts a
     join artifact_versions v
       on v.id = a.current_version_id and v.artifact_id = a.id and v.organization_id = $2
     where a.id = $1 and a.organization_id = $2
       and a.status is distinct from 'archived' and a.system_purpose is null
       and v.element_doc_id is not null and a.is_private is not true and v.is_private is not true
     for share of a, v`,
    [homeArtifactId, ctx.orgId],
  );
  if (!available) {
    throw refuse("Choose an available K-app with workspace access.");
  }
}

/** Also locks the link. A link to a report may be changed only by users who may edit the report. */
export async function requireContextLinkAccess(
  tx: MutatorTx,
  ctx: MutatorContext,
  linkId: string,
): Promise<void> {
  if (tx.location === "client") {
    return;
  }
  const link = await findById<{
    projectId: string;
    type: string;
    itemId: string;
    reportId: string | null;
  }>(
    tx,
    `select project_id as "projectId", context_item_type as type, context_item_id as "itemId",
       report_id as "reportId"
     from project_context_links where id = $1 and organization_id = $2 for update`,
    [linkId, ctx.orgId],
  );
  const about = (problem: string) => ({
    linkId,
    message: `Project context link ${linkId}: ${problem}`,
  });
  // Only this error carries the denial flag. The two errors about report targets below describe
  // inconsistent data and leave it unset.
  if (!link) {
    throw new ProjectContextLinkAccessError({
      ...about("insufficient access"),
      authorizationDenied: true,
    });
  }
  // The project comes first, so a user who cannot see it learns nothing about the link's report.
  await requireProjectVisible(tx, ctx, link.projectId);
  // A report link may hold its report twice. If reportId is set, it must equal itemId, or the
  // check below would cover one report while the link also points to another.
  if (link.type === "report") {
    if (link.reportId && link.reportId !== link.itemId) {
      throw new ProjectContextLinkAccessError(about("report target mismatch"));
    }
    await requireReportAccess(tx, ctx, link.itemId, "edit");
  } else if (link.reportId) {
    // Any other type must not carry a reportId. Without one, seeing the project is enough to
    // change the link.
    throw new ProjectContextLinkAccessError(about("invalid report target"));
  }
}

export class ProjectAccessGuardError extends Schema.TaggedError<ProjectAccessGuardError>()(
  "ProjectAccessGuardError",
  { ...decisionFields, projectId: Schema.String },
) {
  get details() {
    return authorizationDeniedDetails(this._tag);
  }
}

export class ProjectContextLinkAccessError extends Schema.TaggedError<ProjectContextLinkAccessError>()(
  "ProjectContextLinkAccessError",
  { message: Schema.String, linkId: Schema.String, authorizationDenied },
) {
  /**
   * Depends on the flag of the single error, whereas the class above reports a denial every time.
   */
  get details() {
    return flaggedDetails(this);
  }
}
