/** An entry in the audit log of a plugin. Its details are redacted before they are written. */
import { Schema } from "effect";
import { FreeRecord, IsoTimestamp, optional } from "./fields.ts";
import { DcpRunnerKind } from "./vocabularies.ts";

export const DcpAuditEventType = Schema.Literal(
  "generation_requested",
  "code_generated",
  "validation_started",
  "validation_succeeded",
  "validation_failed",
  "install_failed",
  "installed",
  "pin_started",
  "pinned",
  "unpinned",
  "enabled",
  "disabled",
  "update_previewed",
  "update_started",
  "update_succeeded",
  "update_failed",
  "updated",
  "executed",
  "execution_started",
  "execution_failed",
  "deprecation_warning",
  "schema_drift",
  "fingerprint_diagnostic",
  "cache_diagnostic",
  "sandbox_runtime_error",
  "publish_requested",
  "published",
  "rollback_started",
  "rollback_completed",
  "rollback_failed",
  "permission_granted",
  "permission_denied",
  "permission_violation_network",
  "permission_violation_filesystem",
  "permission_violation_environment",
  "permission_violation_subprocess",
  "permission_violation_ipc",
  "permission_violation_secret",
);
export type DcpAuditEventType = typeof DcpAuditEventType.Type;

export const DcpAuditEvent = Schema.Struct({
  eventType: DcpAuditEventType,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  orgId: Schema.NonEmptyString,
  actorType: Schema.Literal("user", "agent", "system"),
  actorId: optional(Schema.NonEmptyString),
  occurredAt: IsoTimestamp,
  runner: optional(DcpRunnerKind),
  details: optional(FreeRecord),
}).annotations({ identifier: "DcpAuditEvent" });
export type DcpAuditEvent = typeof DcpAuditEvent.Type;
