/** Records about the permissions of plugins, who granted them, and the log of what plugins did. */
import { Schema } from "effect";
import { NonEmptyString, OptionalText, OptionalTextList, TextOrNull } from "./fields.ts";

export const DcpPluginPermissionActorSchema = Schema.Struct({
  actorType: Schema.Literal("user", "admin", "system"),
  actorId: OptionalText,
});

export const DcpPluginPermissionGrantInputSchema = Schema.Struct({
  pluginId: NonEmptyString,
  pluginVersion: NonEmptyString,
  permissionType: NonEmptyString,
  resource: NonEmptyString,
  grantedBy: DcpPluginPermissionActorSchema,
});

export const DcpPluginPermissionDecisionSchema = Schema.Struct({
  ...DcpPluginPermissionGrantInputSchema.fields,
  granted: Schema.Boolean,
  decidedBy: DcpPluginPermissionActorSchema,
  grantedAt: NonEmptyString,
  updatedAt: NonEmptyString,
});

export const DcpAuditLogQuerySchema = Schema.Struct({
  pluginId: OptionalText,
  startDate: OptionalText,
  endDate: OptionalText,
  eventTypes: OptionalTextList,
  cursor: OptionalText,
  limit: Schema.optional(Schema.Int.pipe(Schema.between(1, 200))),
});

export const DcpAuditLogEntrySchema = Schema.Struct({
  id: NonEmptyString,
  type: NonEmptyString,
  timestamp: NonEmptyString,
  eventType: OptionalText,
  pluginId: OptionalText,
  pluginVersion: OptionalText,
  data: Schema.Unknown,
});

export const DcpAuditLogPageSchema = Schema.Struct({
  entries: Schema.Array(DcpAuditLogEntrySchema),
  nextCursor: TextOrNull,
});
