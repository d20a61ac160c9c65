/**
 * Checks the permissions of one execution: those that the plugin declares, then the user's
 * decisions.
 */
import type {
  DcpPermissionCheckRequest,
  DcpPermissionCheckResult,
  DcpPermissionViolation,
} from "../../dcp/contract/permissions.ts";
import type { DcpTrustTier } from "../../dcp/contract/vocabularies.ts";
import { createConsentCheck, isSameDecisionKey } from "../permissions/consent-check.ts";
import {
  evaluateEnvironmentPermission,
  evaluateFilesystemPermission,
  evaluateIpcPermission,
  evaluateNetworkPermission,
  evaluateSubprocessPermission,
} from "../permissions/permission-policy.ts";
import type { PermissionDecision } from "../protocol.ts";
import type { Diagnostics } from "./diagnostics.ts";

export type PermissionChecker = (request: DcpPermissionCheckRequest) => DcpPermissionCheckResult;

const OTHER_THAN_NETWORK = ["filesystem", "environment", "subprocess", "ipc"] as const;
type PermissionType = (typeof OTHER_THAN_NETWORK)[number] | "network";

/** If two stored decisions have the same key, the later one counts. */
export function createDcpPermissionChecker(
  stored: readonly PermissionDecision[],
  trustTier: DcpTrustTier,
  diagnostics: Diagnostics,
): PermissionChecker {
  const refuseWithoutConsent = createConsentCheck({
    find: (key) =>
      [...stored, ...diagnostics.permissionDecisions].findLast((decision) =>
        isSameDecisionKey(decision, key),
      ),
    store: (refusal, action) => recordRefusedPrompt(refusal, action, diagnostics),
  });
  return (request) => {
    const { pluginId, pluginVersion, action, resource, context } = request;
    const type = OTHER_THAN_NETWORK.find((name) => action.startsWith(`${name}.`)) ?? "network";
    const key = { pluginId, pluginVersion, permissionType: type, resource: resource ?? "*" };
    const deny = (result: DcpPermissionCheckResult) => {
      const violation: DcpPermissionViolation = {
        violationType: type,
        pluginId,
        pluginVersion,
        attemptedAction: action,
        ...(resource !== undefined && { deniedResource: resource }),
        occurredAt: new Date().toISOString(),
        ...(context !== undefined && { context }),
      };
      diagnostics.makeRoomFor(violation);
      diagnostics.violations.push(violation);
      return result;
    };

    const evaluation = evaluate(type, request, trustTier);
    if (!evaluation.allowed) return deny(evaluation);
    const reason = refuseWithoutConsent(key, action, request.permissions[type]?.level);
    return reason === undefined
      ? evaluation
      : deny({ allowed: false, reason, requiresPrompt: false });
  };
}

function evaluate(
  type: PermissionType,
  { permissions, action, resource = "", context = {} }: DcpPermissionCheckRequest,
  trustTier: DcpTrustTier,
): DcpPermissionCheckResult {
  const { path, protocol, port, resolvedAddresses } = context;
  switch (type) {
    case "filesystem":
      return evaluateFilesystemPermission(
        permissions,
        trustTier,
        typeof path === "string" ? path : resource,
        (["write", "delete"] as const).find((verb) => action.endsWith(`.${verb}`)) ?? "read",
      );
    case "environment":
      return evaluateEnvironmentPermission(permissions, trustTier, resource);
    case "subprocess":
      return evaluateSubprocessPermission(permissions, trustTier, resource);
    case "ipc":
      return evaluateIpcPermission(permissions, trustTier, resource);
    case "network":
      return evaluateNetworkPermission(
        permissions,
        trustTier,
        resource,
        typeof protocol === "string" ? protocol : undefined,
        typeof port === "number" ? port : undefined,
        Array.isArray(resolvedAddresses)
          ? resolvedAddresses.filter((address) => typeof address === "string")
          : undefined,
      );
  }
}

function recordRefusedPrompt(
  refusal: PermissionDecision,
  action: string,
  diagnostics: Diagnostics,
): void {
  const { pluginId, pluginVersion, permissionType, resource, granted, decidedBy, updatedAt } =
    refusal;
  const about = {
    pluginId,
    pluginVersion,
    permissionType,
    action,
    ...(resource !== "*" && { resource }),
  };
  diagnostics.permissionDecisions.push(refusal);
  diagnostics.auditEvents.push(
    { eventType: "permission_prompt_requested", ...about, requestedAt: updatedAt },
    {
      eventType: "permission_prompt_resolved",
      ...about,
      granted,
      decidedBy,
      reason: "approval_channel_unavailable",
      resolvedAt: updatedAt,
    },
  );
}
