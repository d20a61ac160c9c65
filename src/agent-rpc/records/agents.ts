/** An agent as the cloud stores it, and the data with which one of its runs starts. */
import { Schema } from "effect";
import { AgentChatMessage } from "./chat-messages.ts";
import { list, optional } from "./fields.ts";
import { CliAgentRuntimeConfigInputs } from "./runtime-config-inputs.ts";

/**
 * AgentRecord and AgentExecutionBootstrap both decode their status against this list, so a value
 * missing here fails the decoding of the entire record or bootstrap. FinalAgentStatus picks its
 * members from it, which means that renaming one of those three must be done in both places.
 * "archived" is not among the picked values.
 */
export const AgentStatus = Schema.Literal(
  "pending",
  "starting",
  "running",
  "completed",
  "failed",
  "stopped",
  "archived",
);
export type AgentStatus = typeof AgentStatus.Type;

/** How a run can end. */
export const FinalAgentStatus = AgentStatus.pipe(
  Schema.pickLiteral("completed", "failed", "stopped"),
);
export type FinalAgentStatus = typeof FinalAgentStatus.Type;

export const AgentAudience = Schema.Literal(
  "general",
  "executives",
  "data_scientists",
  "product_managers",
  "engineers",
  "sales",
  "wbr_mbr",
);
export type AgentAudience = typeof AgentAudience.Type;

export const AgentPlanMode = Schema.Literal("plan", "build");
export type AgentPlanMode = typeof AgentPlanMode.Type;

/**
 * Only the fields without `optional` must be present, and nothing links them to `status`: a record
 * with status "completed" and no `completedAt` still decodes, so check each optional field before
 * use. The times are plain strings whose format is not checked here. If `linearMetadata` is given,
 * it needs both `agentSessionId` and its own `organizationId`.
 */
export const AgentRecord = Schema.Struct({
  id: Schema.String,
  sessionId: optional(Schema.String),
  organizationId: Schema.String,
  userId: Schema.String,
  title: Schema.String,
  description: optional(Schema.String),
  prompt: Schema.String,
  audience: optional(AgentAudience),
  status: AgentStatus,
  podName: optional(Schema.String),
  namespace: optional(Schema.String),
  createdAt: Schema.String,
  startedAt: optional(Schema.String),
  completedAt: optional(Schema.String),
  failureReason: optional(Schema.String),
  activeTurnId: optional(Schema.String),
  linearMetadata: optional(
    Schema.Struct({
      agentSessionId: Schema.String,
      organizationId: Schema.String,
      issueId: optional(Schema.String),
      commentId: optional(Schema.String),
    }),
  ),
});
export type AgentRecord = typeof AgentRecord.Type;

/**
 * The status is called `agentStatus` here but `status` in AgentRecord, so one cannot be passed
 * where the other is expected.
 */
export const AgentExecutionBootstrap = Schema.Struct({
  /** Absent unless the request asked for it. */
  runtimeConfigInputs: optional(CliAgentRuntimeConfigInputs),
  messages: list(AgentChatMessage),
  activeTurnId: optional(Schema.String),
  scriptFirstRunId: optional(Schema.String),
  createdAt: Schema.String,
  agentStatus: AgentStatus,
});
export type AgentExecutionBootstrap = typeof AgentExecutionBootstrap.Type;
