/** The messages between the main process and the plugin sandbox process. */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { DcpPluginPermissionDecisionSchema } from "../contract/desktop-contract/plugin-permissions.ts";
import { TextTable } from "../dcp/contract/fields.ts";
import { DcpLocalSqlTransportPolicy } from "../dcp/contract/local-sql-transport.ts";
import { DcpTrustTier } from "../dcp/contract/vocabularies.ts";
import {
  DcpHostFetchRejectedError,
  DcpHostFetchRequest,
  DcpHostFetchResponse,
  DcpSecretHostApprovalRequiredError,
} from "../dcp/host-fetch/requests.ts";

export type PermissionDecision = typeof DcpPluginPermissionDecisionSchema.Type;

export const ExecuteDcpPluginPayload = Schema.Struct({
  /** Identifies the execution in both processes, and in its HTTP requests to the main process. */
  requestId: Schema.NonEmptyString,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  orgId: Schema.NonEmptyString,
  userId: Schema.optional(Schema.NonEmptyString),
  pluginPath: Schema.NonEmptyString,
  allowedPluginRoots: Schema.Array(Schema.NonEmptyString),
  spec: Schema.Unknown,
  /** Names only: the values of local secrets never enter the sandbox process. */
  secretNames: Schema.Array(Schema.NonEmptyString),
  permissionDecisions: Schema.Array(DcpPluginPermissionDecisionSchema),
  localSqlTransportPolicies: Schema.optional(Schema.Array(DcpLocalSqlTransportPolicy)),
  localSqlTransportSecrets: Schema.optional(TextTable),
  /** The tier that the main process asks for. The sandbox process checks it again. */
  trustTier: DcpTrustTier,
});
export type ExecuteDcpPluginPayload = typeof ExecuteDcpPluginPayload.Type;

export const ExecuteDcpPluginResult = Schema.Struct({
  /** A `DcpExecutionResult`. */
  result: Schema.Unknown,
  normalizedInput: Schema.Unknown,
  renderedContent: Schema.String,
  fingerprint: Schema.Unknown,
  violations: Schema.Array(Schema.Unknown),
  auditEvents: Schema.Array(Schema.Unknown),
  /** Only the decisions that were made during this execution. */
  permissionDecisions: Schema.Array(DcpPluginPermissionDecisionSchema),
  executionTimeMs: Schema.Number,
});
export type ExecuteDcpPluginResult = typeof ExecuteDcpPluginResult.Type;

/**
 * An answer is sent in pieces: first its rows, as JSON lists, then the answer itself, with an empty
 * list of rows. Decoding a large answer at once would block the main process for seconds.
 */
export const AnswerPiece = Schema.Union(
  Schema.Struct({ rowsJson: Schema.String }),
  Schema.Struct({ answer: ExecuteDcpPluginResult }),
);
export type AnswerPiece = typeof AnswerPiece.Type;

/** The fields of every error, with what the execution had recorded before it failed. */
const failure = {
  message: Schema.String,
  /** Lines of the stack trace that are in the plugin's code, innermost first. */
  places: Schema.optional(Schema.Array(Schema.String)),
  violations: Schema.optional(ExecuteDcpPluginResult.fields.violations),
  auditEvents: Schema.optional(ExecuteDcpPluginResult.fields.auditEvents),
  permissionDecisions: Schema.optional(ExecuteDcpPluginResult.fields.permissionDecisions),
};

export class PluginLoadError extends Schema.TaggedError<PluginLoadError>()("PluginLoadError", {
  ...failure,
  pluginId: Schema.optional(Schema.String),
}) {}

export class PluginExecutionError extends Schema.TaggedError<PluginExecutionError>()(
  "PluginExecutionError",
  { ...failure, pluginId: Schema.optional(Schema.String), cause: Schema.optional(Schema.Defect) },
) {}

export class PermissionDeniedError extends Schema.TaggedError<PermissionDeniedError>()(
  "PermissionDeniedError",
  { ...failure, resource: Schema.optional(Schema.String), action: Schema.optional(Schema.String) },
) {}

export class ValidationError extends Schema.TaggedError<ValidationError>()(
  "ValidationError",
  failure,
) {}

export const PingResponse = Schema.Struct({ pong: Schema.String, uptimeMs: Schema.Number });

export const DcpSandboxRpcGroup = RpcGroup.make(
  Rpc.make("Ping", { payload: { message: Schema.String }, success: PingResponse }),
  Rpc.make("ExecuteDcpPlugin", {
    payload: ExecuteDcpPluginPayload,
    success: AnswerPiece,
    stream: true,
    error: Schema.Union(
      PluginLoadError,
      PluginExecutionError,
      PermissionDeniedError,
      ValidationError,
    ),
  }),
);

/**
 * With this signal a sandbox process ends itself when its plugins use too much memory. Nothing else
 * sends it, so the main process knows the reason.
 */
export const OUT_OF_MEMORY_SIGNAL = "SIGALRM";

/** The `kind` of the message that hands the sandbox process its end of the egress bridge. */
export const EGRESS_BRIDGE_PORT = "dcp-egress-bridge-port";

export const DcpEgressBridgeRequest = Schema.Struct({
  id: Schema.NonEmptyString,
  executionId: Schema.NonEmptyString,
  request: DcpHostFetchRequest,
});

export const DcpEgressBridgeError = Schema.Union(
  DcpSecretHostApprovalRequiredError,
  DcpHostFetchRejectedError,
);

export const DcpEgressBridgeReply = Schema.Union(
  Schema.Struct({ id: Schema.String, ok: Schema.Literal(true), result: DcpHostFetchResponse }),
  Schema.Struct({ id: Schema.String, ok: Schema.Literal(false), error: DcpEgressBridgeError }),
);
