/**
 * Chat messages as the cloud stores them. They have the form of a UI message of the AI SDK, so
 * that what a turn streams to the window can be saved as it is.
 */
import { Schema } from "effect";
import { AnyJson, list, optional } from "./fields.ts";

export const ToolPartState = Schema.Literal(
  "input-streaming",
  "input-available",
  "output-available",
  "output-error",
  "output-denied",
  "approval-requested",
  "approval-responded",
);
export type ToolPartState = typeof ToolPartState.Type;

const providerMetadata = optional(AnyJson);
const streamedText = {
  text: Schema.String,
  state: optional(Schema.Literal("streaming", "done")),
  providerMetadata,
};
const toolCall = {
  toolCallId: Schema.String,
  state: ToolPartState,
  input: optional(AnyJson),
  output: optional(AnyJson),
  errorText: optional(Schema.String),
};

export const AgentChatMessagePart = Schema.Union(
  Schema.Struct({ type: Schema.Literal("text"), ...streamedText }),
  Schema.Struct({ type: Schema.Literal("reasoning"), ...streamedText }),
  Schema.Struct({
    type: Schema.Literal("file"),
    mediaType: Schema.String,
    filename: optional(Schema.String),
    url: Schema.String,
  }),
  Schema.Struct({
    type: Schema.Literal("reasoning-file"),
    mediaType: Schema.String,
    url: Schema.String,
    providerMetadata,
  }),
  Schema.Struct({
    type: Schema.Literal("source-url"),
    sourceId: Schema.String,
    url: Schema.String,
    title: optional(Schema.String),
    providerMetadata,
  }),
  Schema.Struct({
    type: Schema.Literal("source-document"),
    sourceId: Schema.String,
    mediaType: Schema.String,
    title: Schema.String,
    filename: optional(Schema.String),
    providerMetadata,
  }),
  Schema.Struct({ type: Schema.Literal("step-start") }),
  Schema.Struct({
    type: Schema.Literal("custom"),
    kind: Schema.TemplateLiteral(Schema.String, ".", Schema.String),
    providerMetadata,
  }),
  // After `tool-` comes the name of the tool, for example `tool-bash`.
  Schema.Struct({
    type: Schema.TemplateLiteral("tool-", Schema.String),
    ...toolCall,
    providerExecuted: optional(Schema.Boolean),
  }),
  Schema.Struct({
    type: Schema.Literal("dynamic-tool"),
    toolName: Schema.String,
    ...toolCall,
  }),
  Schema.Struct({
    type: Schema.TemplateLiteral("data-", Schema.String),
    id: optional(Schema.String),
    data: AnyJson,
  }),
);
export type AgentChatMessagePart = typeof AgentChatMessagePart.Type;

export const AgentChatMessage = Schema.Struct({
  id: Schema.String,
  role: Schema.Literal("system", "user", "assistant"),
  metadata: optional(AnyJson),
  parts: list(AgentChatMessagePart),
  /** Not decoded into a date, which would be written back in another format. */
  createdAt: optional(Schema.Union(Schema.String, Schema.JsonNumber)),
});
export type AgentChatMessage = typeof AgentChatMessage.Type;
