/** The requests to execute a published plugin on a runner in the cloud, and the answers. */
import { Schema } from "effect";
import { DcpExecutionResult, DcpExternalSourceSpec } from "./execution.ts";
import { optional } from "./fields.ts";
import { DcpFingerprint } from "./fingerprint.ts";
import { OrgPluginBundleEnvelope } from "./org-plugin-bundle.ts";
import { DcpPluginPermissions } from "./permissions.ts";

const protocolVersion = Schema.Literal("dcp-cloud-runner-v1");

export const DcpCloudPreparedExecution = Schema.Struct({
  normalizedInput: Schema.Unknown,
  renderedContent: Schema.String,
  fingerprint: DcpFingerprint,
  cacheKey: Schema.NonEmptyString,
  upstreamDataVersions: optional(Schema.Array(Schema.String)),
  executionNonce: optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpCloudPreparedExecution" });
export type DcpCloudPreparedExecution = typeof DcpCloudPreparedExecution.Type;

export const DcpCloudInvocation = Schema.Struct({
  protocolVersion,
  executionId: Schema.NonEmptyString,
  organizationId: Schema.NonEmptyString,
  pluginVersionId: Schema.NonEmptyString,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  bundleSha256: Schema.NonEmptyString,
  bundle: OrgPluginBundleEnvelope,
  permissions: DcpPluginPermissions,
  operation: Schema.Literal("prepare", "execute"),
  spec: DcpExternalSourceSpec,
  nodeId: Schema.NonEmptyString,
  now: Schema.NonEmptyString,
  upstreamDataVersions: optional(Schema.Array(Schema.String)),
  prepared: optional(DcpCloudPreparedExecution),
  executionNonce: optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpCloudInvocation" });
export type DcpCloudInvocation = typeof DcpCloudInvocation.Type;

export const DcpCloudSuccess = Schema.Union(
  Schema.Struct({
    protocolVersion,
    executionId: Schema.NonEmptyString,
    operation: Schema.Literal("prepare"),
    prepared: DcpCloudPreparedExecution,
  }),
  Schema.Struct({
    protocolVersion,
    executionId: Schema.NonEmptyString,
    operation: Schema.Literal("execute"),
    prepared: DcpCloudPreparedExecution,
    result: DcpExecutionResult,
  }),
).annotations({ identifier: "DcpCloudSuccess" });
export type DcpCloudSuccess = typeof DcpCloudSuccess.Type;

export const DcpCloudFailure = Schema.Struct({
  protocolVersion,
  executionId: Schema.NonEmptyString,
  reason: Schema.Literal(
    "InvalidInvocation",
    "BundleVerificationFailed",
    "PluginLoadFailed",
    "PermissionDenied",
    "ExecutionFailed",
    "OutputTooLarge",
    "Cancelled",
  ),
  message: Schema.String,
}).annotations({ identifier: "DcpCloudFailure" });
export type DcpCloudFailure = typeof DcpCloudFailure.Type;
