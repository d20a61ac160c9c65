/** The manifest of a connector object. The manifest of a plugin is a different record. */
import { Schema } from "effect";
import { optional } from "./fields.ts";
import { DcpSourceDefinition } from "./source-definition.ts";
import { DcpTrustTier } from "./vocabularies.ts";

export const DcpConnectorAuth = Schema.Union(
  Schema.Struct({ type: Schema.Literal("none") }),
  /** The connector uses the settings and tokens of the organisation's connections to a vendor. */
  Schema.Struct({
    type: Schema.Literal("connection"),
    connectionKinds: Schema.Array(Schema.NonEmptyString),
  }),
  Schema.Struct({
    type: Schema.Literal("inline"),
    secretKeys: Schema.Array(Schema.NonEmptyString),
  }),
).annotations({ identifier: "DcpConnectorAuth" });
export type DcpConnectorAuth = typeof DcpConnectorAuth.Type;

export const DcpConnectorManifest = Schema.Struct({
  protocolVersion: Schema.Literal("dcp-source-v1"),
  connectorId: Schema.NonEmptyString,
  connectorVersion: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  agentSkillIds: optional(Schema.Array(Schema.NonEmptyString)),
  trustTier: optional(DcpTrustTier),
  auth: DcpConnectorAuth,
  sources: Schema.Array(DcpSourceDefinition),
}).annotations({ identifier: "DcpConnectorManifest" });
export type DcpConnectorManifest = typeof DcpConnectorManifest.Type;
