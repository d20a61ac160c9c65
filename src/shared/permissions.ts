/**
 * Decides who may do what with a chat, a report, a project or a warehouse connection, and explains
 * refusals to the user. Callers load the item and the user's grant and permissions, and show the
 * messages unchanged.
 */

/**
 * The permissions that matter for changes to an item with an owner. Decisions list them in this
 * order.
 */
export const OWNER_DECISION_PERMISSIONS = ["org:product:write", "org:admin:manage"] as const;
/** Like `OWNER_DECISION_PERMISSIONS`, for items that have a creator. */
export const CREATOR_DECISION_PERMISSIONS = ["org:product:write", "org:admin:manage"] as const;
export type DecisionPermission = (typeof OWNER_DECISION_PERMISSIONS)[number];

/** The type of the audit event that is recorded when an admin changes another user's item. */
export const ADMIN_AUTHORITY_OVERRIDDEN = "admin.authority_overridden";

export type AccessLevel = "owner" | "edit" | "view" | "none";

export interface Sharing {
  /** Shared with the organisation when absent. */
  readonly shareScope?: "private" | "organization" | null | undefined;
  /** What members may do with a shared item. If absent, they may view it. */
  readonly orgAccess?: "edit" | "view" | null | undefined;
}

/** Access to an item that was granted to one user, and not to the whole organisation. */
export interface UserGrant {
  readonly userId: string;
  readonly access: AccessLevel;
}

export interface AuthorityDecision {
  readonly allowed: boolean;
  readonly authority: "owner" | "creator" | "admin_override" | null;
  readonly isOverride: boolean;
  readonly denial: AuthorityDenial | null;
  readonly requiredAuthority: readonly ("owner" | "creator" | "admin_override")[];
  readonly resolvedAuthority: readonly DecisionPermission[];
}

export type AuthorityDenial =
  | "missing_product_write"
  | "not_visible"
  | "not_owner"
  | "not_creator"
  | "state_conflict";

/** For each action: whether the item must already be archived. */
const CHAT_LIFECYCLE = { archive: false, restore: true, delete: true } as const;
const REPORT_LIFECYCLE = { archive: false, restore: true } as const;
const PROJECT_LIFECYCLE = CHAT_LIFECYCLE;

export type ChatAction = keyof typeof CHAT_LIFECYCLE;
export type ReportAction = keyof typeof REPORT_LIFECYCLE;
export type ProjectLifecycleAction = keyof typeof PROJECT_LIFECYCLE;
export type ProjectAction = "edit" | "reorder" | "share" | ProjectLifecycleAction;

/** The user's grant replaces the organisation's access to the chat. */
export function resolveAgentAccess(input: {
  readonly actorUserId: string;
  readonly agent: Sharing & { readonly userId: string };
  readonly userGrant: UserGrant | null | undefined;
}): AccessLevel {
  const { actorUserId, agent, userGrant } = input;
  return agent.userId === actorUserId ? "owner" : (userGrant?.access ?? organizationAccess(agent));
}

/** The user's grant can only extend the organisation's access to the report. */
export function resolveReportAccess(input: {
  readonly actorUserId: string;
  readonly report: Sharing & { readonly createdBy: string };
  readonly userGrant: UserGrant | null | undefined;
}): AccessLevel {
  const { actorUserId, report, userGrant } = input;
  if (report.createdBy === actorUserId) {
    return "owner";
  }
  const given = [organizationAccess(report), userGrant?.access];
  return (["edit", "view"] as const).find((level) => given.includes(level)) ?? "none";
}

function organizationAccess({ shareScope, orgAccess }: Sharing): AccessLevel {
  return shareScope === "private" ? "none" : (orgAccess ?? "view");
}

export const canEditAgent = (access: AccessLevel) => access === "owner" || access === "edit";
export const canEditReport = (access: AccessLevel) => canEditAgent(access);
export const canViewReport = (access: AccessLevel) => access !== "none";

/** Whether a warehouse connection belongs to the user or, without a user id, to all members. */
export function isOwnedByOrShared(
  record: { readonly userId: string | null },
  actorUserId: string,
): boolean {
  return record.userId === null || record.userId === actorUserId;
}

/**
 * For chats, reports and connections. Edit access is not enough: the user must own the item or be
 * an admin.
 */
export function decideOwnerAuthority(input: {
  readonly permissions: readonly string[];
  readonly access: AccessLevel;
}): AuthorityDecision {
  const { permissions, access } = input;
  return decideAuthority({
    permissions: OWNER_DECISION_PERMISSIONS.filter((key) => permissions.includes(key)),
    ordinary: "owner",
    isOrdinary: access === "owner",
    refusal: access === "none" ? "not_visible" : "not_owner",
  });
}

export function decideProjectAuthority(input: {
  readonly actorUserId: string;
  readonly permissions: readonly string[];
  readonly project: { readonly createdBy: string };
}): AuthorityDecision {
  const { actorUserId, permissions, project } = input;
  return decideAuthority({
    permissions: CREATOR_DECISION_PERMISSIONS.filter((key) => permissions.includes(key)),
    ordinary: "creator",
    isOrdinary: project.createdBy === actorUserId,
    refusal: "not_creator",
  });
}

function decideAuthority(input: {
  readonly permissions: readonly DecisionPermission[];
  readonly ordinary: "owner" | "creator";
  readonly isOrdinary: boolean;
  readonly refusal: AuthorityDenial;
}): AuthorityDecision {
  const { permissions, ordinary, isOrdinary, refusal } = input;
  const denial = !permissions.includes("org:product:write")
    ? "missing_product_write"
    : !isOrdinary && !permissions.includes("org:admin:manage")
      ? refusal
      : null;
  const authority = isOrdinary ? ordinary : "admin_override";
  return {
    allowed: denial === null,
    authority: denial === null ? authority : null,
    isOverride: denial === null && !isOrdinary,
    denial,
    requiredAuthority: isOrdinary ? [ordinary] : [ordinary, "admin_override"],
    resolvedAuthority: permissions,
  };
}

export function decideAgentLifecycleAction(input: {
  readonly action: ChatAction;
  readonly permissions: readonly string[];
  readonly agent: { readonly access: AccessLevel; readonly isArchived: boolean };
}): AuthorityDecision {
  const { action, permissions, agent } = input;
  const decision = decideOwnerAuthority({ permissions, access: agent.access });
  return withState(decision, CHAT_LIFECYCLE[action] === agent.isArchived);
}

export function decideReportLifecycleAction(input: {
  readonly action: ReportAction;
  readonly permissions: readonly string[];
  readonly report: { readonly access: AccessLevel; readonly isArchived: boolean };
}): AuthorityDecision {
  const { action, permissions, report } = input;
  const decision = decideOwnerAuthority({ permissions, access: report.access });
  return withState(decision, REPORT_LIFECYCLE[action] === report.isArchived);
}

export function decideProjectLifecycleAction(input: {
  readonly action: ProjectLifecycleAction;
  readonly actorUserId: string;
  readonly permissions: readonly string[];
  readonly project: { readonly createdBy: string; readonly isArchived: boolean };
}): AuthorityDecision {
  const { action, project } = input;
  return withState(decideProjectAuthority(input), PROJECT_LIFECYCLE[action] === project.isArchived);
}

/**
 * Refuses an allowed change if the item's state does not fit. The decision still names the user's
 * authority, so callers see that no permission is missing.
 */
function withState(decision: AuthorityDecision, fits: boolean): AuthorityDecision {
  return decision.allowed && !fits
    ? { ...decision, allowed: false, denial: "state_conflict" }
    : decision;
}

export function chatDenialMessage(
  action: ChatAction,
  denial: AuthorityDenial | null,
): string | undefined {
  return ownedItemDenialMessage("chat", action, denial);
}

export function reportDenialMessage(
  action: ReportAction,
  denial: AuthorityDenial | null,
): string | undefined {
  return ownedItemDenialMessage("report", action, denial);
}

function ownedItemDenialMessage(
  item: "chat" | "report",
  action: ChatAction,
  denial: AuthorityDenial | null,
): string | undefined {
  switch (denial) {
    case "missing_product_write":
      return `You do not have permission to ${action} ${item}s in this workspace.`;
    case "not_visible":
      return `This ${item} is not shared with you.`;
    case "not_owner":
      return `Only the person who owns this ${item}, or a workspace admin, can ${action} it.`;
    case "state_conflict":
      return stateConflictMessage(item, action);
    default:
      return undefined;
  }
}

export function projectDenialMessage(
  action: ProjectAction,
  denial: AuthorityDenial | null,
): string | undefined {
  switch (denial) {
    case "missing_product_write":
      return action === "share"
        ? "You do not have permission to change project visibility in this workspace."
        : `You do not have permission to ${action} projects in this workspace.`;
    case "not_creator":
      return action === "share"
        ? "Only the person who created this project, or a workspace admin, can change who can see it."
        : `Only the person who created this project, or a workspace admin, can ${action} it.`;
    case "state_conflict":
      return action === "edit" || action === "reorder" || action === "share"
        ? "This project cannot be changed in its current state."
        : stateConflictMessage("project", action);
    default:
      return undefined;
  }
}

function stateConflictMessage(item: string, action: ChatAction): string {
  switch (action) {
    case "archive":
      return `This ${item} is already archived.`;
    case "restore":
      return `This ${item} is not archived.`;
    case "delete":
      return `Archive this ${item} before deleting it permanently.`;
  }
}
