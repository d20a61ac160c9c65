/**
 * A running plugin cannot ask the user. So a use that needs consent is refused, and the refusal is stored
 * as a decision, which the window shows and the user can turn into a grant.
 */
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

export function refusePrompt(key: DecisionKey): PermissionDecision {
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

export const notApprovedText = ({ permissionType, resource }: DecisionKey): string =>
  `Permission prompt for ${permissionType} ${resource} was not approved`;

export const storedDenialText = (
  { permissionType, resource }: DecisionKey,
  action: string,
): string =>
  `${permissionType} permission ${action} for ${resource} was denied by a stored decision`;
