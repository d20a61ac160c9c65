/** The model tokens that a run used, as they are billed. */
import { Schema } from "effect";
import { optional } from "./fields.ts";

/** The model gateway that served the tokens. */
export const UsageGateway = Schema.Literal("anthropic-direct", "bifrost", "vercel");
export type UsageGateway = typeof UsageGateway.Type;

export const TokenUsageMetadata = Schema.Struct({
  model: optional(Schema.String),
  source: optional(Schema.String),
  gateway: optional(UsageGateway),
  usageEventId: optional(Schema.String),
  providerRequestId: optional(Schema.String),
  bifrostRequestId: optional(Schema.String),
  agentId: optional(Schema.String),
  tokensUsed: optional(Schema.JsonNumber),
  inputTokens: optional(Schema.JsonNumber),
  outputTokens: optional(Schema.JsonNumber),
  cacheReadTokens: optional(Schema.JsonNumber),
  cacheWriteTokens: optional(Schema.JsonNumber),
  noCacheTokens: optional(Schema.JsonNumber),
  reasoningTokens: optional(Schema.JsonNumber),
});
export type TokenUsageMetadata = typeof TokenUsageMetadata.Type;

export const TokenUsageEvent = Schema.Struct({
  usageEventId: Schema.String,
  usageType: Schema.Literal("ai_tokens"),
  quantity: Schema.JsonNumber,
  gateway: UsageGateway,
  eventTimestamp: Schema.String,
  metadata: optional(TokenUsageMetadata),
});
export type TokenUsageEvent = typeof TokenUsageEvent.Type;
