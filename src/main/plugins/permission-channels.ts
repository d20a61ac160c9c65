/** Lets the page decide what plugins may do, and read the log of what they did. */
import { Schema } from "effect";
import { NonEmptyString } from "../../contract/desktop-contract/fields.ts";
import {
  DcpAuditLogQuerySchema,
  DcpPluginPermissionActorSchema,
  DcpPluginPermissionGrantInputSchema,
} from "../../contract/desktop-contract/plugin-permissions.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import { handleRequest } from "../channels/channel-handlers.ts";

const auditLog = () => import("../../dcp-host/audit/audit-log.ts");
const decisions = async () =>
  (await import("../../dcp-host/permissions/permission-decisions.ts")).dcpPermissionDecisionStore;

/** A value that the page leaves out can arrive as null. */
const Filter = Schema.NullishOr(Schema.String);
/**
 * Version, permission type, resource and actor. The store would drop a decision with an empty
 * value, so empty values are refused.
 */
const Revocation = Schema.Tuple(
  NonEmptyString,
  NonEmptyString,
  NonEmptyString,
  DcpPluginPermissionActorSchema,
);

export function registerPermissionChannels(channels: PageChannels): void {
  handleRequest(channels, "listDcpPluginPermissions", Filter, async (pluginId, _sender, given) => {
    const version = Schema.decodeUnknownSync(Filter)(given);
    console.log(`[main] listDcpPluginPermissions for ${pluginId ?? "*"}@${version ?? "*"}`);
    return (await decisions()).list(pluginId || undefined, version || undefined);
  });
  handleRequest(
    channels,
    "grantDcpPluginPermission",
    DcpPluginPermissionGrantInputSchema,
    async (grant) => {
      const decision = (await decisions()).record(grant);
      (await auditLog()).recordPermissionDecision(decision);
      return { ok: true };
    },
  );
  handleRequest(
    channels,
    "revokeDcpPluginPermission",
    NonEmptyString,
    async (pluginId, _sender, ...given) => {
      const [version, permissionType, resource, actor] =
        Schema.decodeUnknownSync(Revocation)(given);
      console.log(
        `[main] revokeDcpPluginPermission ${permissionType} for ${pluginId}@${version} resource=${resource}`,
      );
      const decision = (await decisions()).revoke(
        pluginId,
        version,
        { permissionType, resource },
        actor,
      );
      (await auditLog()).recordPermissionDecision(decision);
      return { ok: true };
    },
  );
  handleRequest(channels, "getDcpAuditLog", DcpAuditLogQuerySchema, async (query) =>
    (await auditLog()).readDcpAuditLog(query),
  );
}
