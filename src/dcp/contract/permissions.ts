/**
 * The permissions of a plugin. A missing section forbids that kind of resource completely.
 *
 * In lists of names, "*" alone matches everything. An entry that contains "*" is a pattern, in
 * which each "*" stands for any characters. Any other entry must match exactly.
 */
import { Schema } from "effect";
import { FreeRecord, IsoTimestamp, optional } from "./fields.ts";

const Names = Schema.Array(Schema.NonEmptyString);

/** With `prompt`, the user must also approve an access that the rules allow. */
export const DcpPermissionLevel = Schema.Literal("allow", "deny", "prompt");
export type DcpPermissionLevel = typeof DcpPermissionLevel.Type;

export const DcpNetworkPermission = Schema.Struct({
  level: DcpPermissionLevel,
  allowedHosts: Names,
  /** If a URL has no port, the default port of its scheme is checked: 443 or 80. */
  allowedPorts: optional(Schema.Array(Schema.Int)),
  allowHttps: Schema.Boolean,
  allowHttp: Schema.Boolean,
  /** Also blocks host names that resolve to a private address. Loopback has its own flag. */
  blockPrivateIps: Schema.Boolean,
  blockLocalhost: Schema.Boolean,
}).annotations({ identifier: "DcpNetworkPermission" });
export type DcpNetworkPermission = typeof DcpNetworkPermission.Type;

export const DcpFilesystemPermission = Schema.Struct({
  level: DcpPermissionLevel,
  allowedPaths: Names,
  allowRead: Schema.Boolean,
  allowWrite: Schema.Boolean,
  allowDelete: Schema.Boolean,
  blockSystemPaths: Schema.Boolean,
}).annotations({ identifier: "DcpFilesystemPermission" });
export type DcpFilesystemPermission = typeof DcpFilesystemPermission.Type;

export const DcpEnvironmentPermission = Schema.Struct({
  level: DcpPermissionLevel,
  allowedVars: Names,
  /** Refused even if `allowedVars` matches them. Patterns are not supported here. */
  denyVars: Names,
}).annotations({ identifier: "DcpEnvironmentPermission" });
export type DcpEnvironmentPermission = typeof DcpEnvironmentPermission.Type;

export const DcpSubprocessPermission = Schema.Struct({
  level: DcpPermissionLevel,
  allowedCommands: Names,
  allowShell: Schema.Boolean,
  maxConcurrent: optional(Schema.Int),
}).annotations({ identifier: "DcpSubprocessPermission" });
export type DcpSubprocessPermission = typeof DcpSubprocessPermission.Type;

export const DcpIpcPermission = Schema.Struct({
  level: DcpPermissionLevel,
  allowedChannels: Names,
}).annotations({ identifier: "DcpIpcPermission" });
export type DcpIpcPermission = typeof DcpIpcPermission.Type;

export const DcpPluginPermissions = Schema.Struct({
  network: optional(DcpNetworkPermission),
  filesystem: optional(DcpFilesystemPermission),
  environment: optional(DcpEnvironmentPermission),
  subprocess: optional(DcpSubprocessPermission),
  ipc: optional(DcpIpcPermission),
  secrets: Names,
}).annotations({ identifier: "DcpPluginPermissions" });
export type DcpPluginPermissions = typeof DcpPluginPermissions.Type;

/** A plugin's question to the permission checker. An action looks like `filesystem.read`. */
export const DcpPermissionCheckRequest = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  permissions: DcpPluginPermissions,
  action: Schema.NonEmptyString,
  resource: optional(Schema.NonEmptyString),
  context: optional(FreeRecord),
}).annotations({ identifier: "DcpPermissionCheckRequest" });
export type DcpPermissionCheckRequest = typeof DcpPermissionCheckRequest.Type;

export const DcpPermissionCheckResult = Schema.Struct({
  allowed: Schema.Boolean,
  reason: optional(Schema.NonEmptyString),
  /** Whether the user can be asked to approve the access. */
  requiresPrompt: Schema.Boolean,
}).annotations({ identifier: "DcpPermissionCheckResult" });
export type DcpPermissionCheckResult = typeof DcpPermissionCheckResult.Type;

export const DcpPermissionViolation = Schema.Struct({
  violationType: Schema.Literal(
    "network",
    "filesystem",
    "environment",
    "subprocess",
    "ipc",
    "secret",
  ),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  attemptedAction: Schema.NonEmptyString,
  deniedResource: optional(Schema.NonEmptyString),
  occurredAt: IsoTimestamp,
  stackTrace: optional(Schema.NonEmptyString),
  context: optional(FreeRecord),
}).annotations({ identifier: "DcpPermissionViolation" });
export type DcpPermissionViolation = typeof DcpPermissionViolation.Type;
