/** The errors of the agent RPC's operations. Any operation can fail with `AgentRpcError`. */
import { Schema } from "effect";
import { mapOf, optional } from "./records/fields.ts";

export const AgentRpcErrorReason = Schema.Literal(
  "InvalidRequest",
  "NotFound",
  "PermissionDenied",
  "ValidationFailed",
  "TransientFailure",
  "InternalFailure",
);
export type AgentRpcErrorReason = typeof AgentRpcErrorReason.Type;

export const AgentRpcRetryability = Schema.Literal("never", "after_fix", "after_wait");
export type AgentRpcRetryability = typeof AgentRpcRetryability.Type;

export class AgentRpcError extends Schema.TaggedError<AgentRpcError>()("AgentRpcError", {
  message: Schema.String,
  reason: optional(AgentRpcErrorReason),
  retryability: optional(AgentRpcRetryability),
  errorId: optional(Schema.String),
  metadata: optional(mapOf(Schema.String)),
}) {}

/** The agent that a call names, or for which it is made, does not exist. */
export class AgentNotFoundError extends Schema.TaggedError<AgentNotFoundError>()(
  "AgentNotFoundError",
  { message: Schema.String },
) {}

export class TriggerEventNotFoundError extends Schema.TaggedError<TriggerEventNotFoundError>()(
  "TriggerEventNotFoundError",
  { message: Schema.String },
) {}

/** The details of a failed call from the cloud to an outside service. */
const externalCallFields = {
  message: Schema.String,
  statusCode: optional(Schema.JsonNumber),
  endpoint: optional(Schema.String),
};

export class MetabaseNotConfiguredError extends Schema.TaggedError<MetabaseNotConfiguredError>()(
  "MetabaseNotConfiguredError",
  { message: Schema.String },
) {}

export class MetabaseApiError extends Schema.TaggedError<MetabaseApiError>()(
  "MetabaseApiError",
  externalCallFields,
) {}

export class LookerNotConfiguredError extends Schema.TaggedError<LookerNotConfiguredError>()(
  "LookerNotConfiguredError",
  { message: Schema.String },
) {}

export class LookerApiError extends Schema.TaggedError<LookerApiError>()(
  "LookerApiError",
  externalCallFields,
) {}

export class AmplitudeNotConfiguredError extends Schema.TaggedError<AmplitudeNotConfiguredError>()(
  "AmplitudeNotConfiguredError",
  { message: Schema.String },
) {}

export class AmplitudeApiError extends Schema.TaggedError<AmplitudeApiError>()(
  "AmplitudeApiError",
  externalCallFields,
) {}

/** The errors of calls that concern one agent. */
export const AgentCallError = Schema.Union(AgentNotFoundError, AgentRpcError);
