/**
 * The review of an agent's response: whether there is one, its verdict, and the message that asks
 * the agent to repair the response.
 */
import { Schema } from "effect";
import { list, optional, PositiveInt } from "./fields.ts";

export const ChatResponseReviewConfig = Schema.Union(
  Schema.Struct({ mode: Schema.Literal("off") }),
  Schema.Struct({
    mode: Schema.Literal("shadow", "repair"),
    strategy: Schema.Literal("fast-verifier", "opencode-verifier"),
    proxyToken: optional(Schema.String),
  }),
);
export type ChatResponseReviewConfig = typeof ChatResponseReviewConfig.Type;

/** A message in the user's name that asks the agent to complete its response. */
export const ResponseCompletionRepairMessage = Schema.Struct({
  id: Schema.String,
  role: Schema.Literal("user"),
  parentMessageId: Schema.String,
  parts: list(Schema.Struct({ type: Schema.Literal("text"), text: Schema.String })),
  metadata: Schema.Struct({
    internalContext: Schema.Struct({
      kind: Schema.Literal("response_completion_repair"),
      sourceTurnId: Schema.String,
      attempt: PositiveInt,
      promptVersion: Schema.String,
    }),
  }),
});
export type ResponseCompletionRepairMessage = typeof ResponseCompletionRepairMessage.Type;

export const ResponseReviewKind = Schema.Literal("response", "completion");
export type ResponseReviewKind = typeof ResponseReviewKind.Type;

export const ResponseReviewMode = Schema.Literal("off", "shadow", "repair");
export type ResponseReviewMode = typeof ResponseReviewMode.Type;

export const ResponseReviewVerdict = Schema.Literal("pass", "fail", "unknown");
export type ResponseReviewVerdict = typeof ResponseReviewVerdict.Type;
