/**
 * A running plugin cannot ask the user. So an access that needs consent is refused, and the refusal
 * is stored as a decision. The window shows it, and the user can turn it into a grant.
 */
import type { DcpPermissionLevel } from "../../dcp/contract/permissions.ts";
import type { PermissionDecision } from "../protocol.ts";

export type DecisionKey = Pick<
  PermissionDecision,
  "pluginId" | "pluginVersion" | "permissionType" | "resource"
>;

export function isSameDecisionKey(a: DecisionKey, b: DecisionKey): boolean {
  return (
    a.pluginId === b.pluginId &&
    a.pluginVersion === b.pluginVersion &&
    a.permissionType === b.permissionType &&
    a.resource === b.resource
  );
}

/** How many refusals of a run are stored. The window shows each of them to the user. */
const MAX_STORED_REFUSALS = 50;

/** Returns why an action is refused without the user's consent, or undefined if it is allowed. */
export type ConsentCheck = (
  key: DecisionKey,
  action: string,
  level: DcpPermissionLevel | undefined,
) => string | undefined;

/**
 * Creates the check for one run. The check follows the stored decision on an access. If there is
 * none, it refuses an access that needs the user's consent.
 */
export function createConsentCheck(decisions: {
  readonly find: (key: DecisionKey) => PermissionDecision | undefined;
  readonly store: (refusal: PermissionDecision, action: string) => void;
}): ConsentCheck {
  let refused = 0;
  return (key, action, level) => {
    const { permissionType, resource } = key;
    const decision = decisions.find(key);
    if (decision?.granted === false)
      return `${permissionType} permission ${action} for ${resource} was denied by a stored decision`;
    if (decision !== undefined || level !== "prompt") return undefined;
    if (refused++ < MAX_STORED_REFUSALS) decisions.store(buildRefusalDecision(key), action);
    return `Permission prompt for ${permissionType} ${resource} was not approved`;
  };
}

export function buildRefusalDecision(key: DecisionKey): PermissionDecision {
  const actor = { actorType: "system", actorId: "runtime-no-approval-channel" } as const;
  const now = new Date().toISOString();
  return {
    ...key,
    granted: false,
    grantedBy: actor,
    decidedBy: actor,
    grantedAt: now,
    updatedAt: now,
  };
}
