/** The content of a plugin's `manifest.json`: what it is, where it can run, what it can access. */
import { Schema } from "effect";
import { DcpConnectorAuth } from "./connector-manifest.ts";
import { IsoTimestamp, optional } from "./fields.ts";
import { DcpPluginPermissions } from "./permissions.ts";
import { DcpSecretBinding } from "./secret-bindings.ts";
import { DcpSourceDefinition } from "./source-definition.ts";
import {
  DcpLifecycleStatus,
  DcpPluginOrigin,
  DcpProvenanceCreator,
  DcpRunnerKind,
  DcpTrustTier,
} from "./vocabularies.ts";

export const DcpRunnerPolicy = Schema.Struct({
  primary: DcpRunnerKind,
  allowed: Schema.Array(DcpRunnerKind),
  cloudRunnable: Schema.Boolean,
  notes: optional(Schema.NonEmptyString),
})
  .annotations({ identifier: "DcpRunnerPolicy" })
  .pipe(
    Schema.filter(
      ({ primary, allowed }) =>
        allowed.includes(primary) || "primary runner must be included in allowed runners",
    ),
  )
  .annotations({ identifier: "DcpRunnerPolicy" });
export type DcpRunnerPolicy = typeof DcpRunnerPolicy.Type;

export const DcpPluginTrust = Schema.Struct({
  tier: DcpTrustTier,
  sandboxRequired: Schema.Boolean,
  requiresAdminApprovalToPublish: Schema.Boolean,
  permissions: DcpPluginPermissions,
  /** The secrets in the permissions and the bindings must be in this list. */
  allowedSecretScopes: Schema.Array(Schema.NonEmptyString),
  /** The hosts of the network permission must stay within this list. */
  allowedNetworkHosts: Schema.Array(Schema.NonEmptyString),
  secretBindings: optional(Schema.Array(DcpSecretBinding)),
}).annotations({ identifier: "DcpPluginTrust" });
export type DcpPluginTrust = typeof DcpPluginTrust.Type;

export const DcpPluginProvenance = Schema.Struct({
  createdBy: DcpProvenanceCreator,
  createdAt: IsoTimestamp,
  sourceArtifactSha256: optional(Schema.NonEmptyString),
  generatedFromPromptSha256: optional(Schema.NonEmptyString),
  validationReportSha256: optional(Schema.NonEmptyString),
  parentPluginVersion: optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpPluginProvenance" });
export type DcpPluginProvenance = typeof DcpPluginProvenance.Type;

export const DcpPluginManifest = Schema.Struct({
  protocolVersion: Schema.Literal("dcp-source-v2"),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  origin: DcpPluginOrigin,
  lifecycleStatus: DcpLifecycleStatus,
  runner: DcpRunnerPolicy,
  trust: DcpPluginTrust,
  provenance: DcpPluginProvenance,
  agentSkillIds: optional(Schema.Array(Schema.NonEmptyString)),
  auth: DcpConnectorAuth,
  sources: Schema.Array(DcpSourceDefinition),
}).annotations({ identifier: "DcpPluginManifest" });
export type DcpPluginManifest = typeof DcpPluginManifest.Type;
