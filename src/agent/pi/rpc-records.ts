/**
 * The JSON records that Pi writes in RPC mode, one per line. Fields that are not listed are
 * ignored.
 */
import { Schema } from "effect";

const { Boolean: Flag, JsonNumber: Count, String: Text, Struct, Unknown, optional } = Schema;
const Fields = Schema.Record({ key: Text, value: Unknown });
const kind = <const Types extends readonly [string, ...string[]]>(...types: Types) => ({
  type: Schema.Literal(...types),
});

export const PiRpcResponse = Struct({
  ...kind("response"),
  id: optional(Text),
  command: optional(Text),
  success: Flag,
  error: optional(Text),
  data: optional(Unknown),
});
export type PiRpcResponse = typeof PiRpcResponse.Type;

/** The tokens that one message has used so far. */
const PiUsage = Struct({
  input: Count,
  output: Count,
  cacheRead: Count,
  cacheWrite: Count,
  totalTokens: Count,
  reasoning: optional(Count),
});
export type PiUsage = typeof PiUsage.Type;

const Message = Struct({
  content: optional(Schema.Array(Struct({ type: Text, id: optional(Text), name: optional(Text) }))),
  stopReason: optional(Text),
  errorMessage: optional(Text),
  usage: optional(PiUsage),
});

export type PiMessage = typeof Message.Type;

const ToolResult = Struct({
  content: optional(Schema.Array(Struct({ type: Text, text: optional(Text) }))),
});

const PiAssistantEvent = Schema.Union(
  Struct({ ...kind("start"), partial: optional(Message) }),
  Struct({
    ...kind("text_start", "text_end", "thinking_start", "thinking_end"),
    contentIndex: Count,
  }),
  Struct({
    ...kind("text_delta", "thinking_delta", "toolcall_delta"),
    contentIndex: Count,
    delta: Text,
  }),
  Struct({
    ...kind("toolcall_start"),
    contentIndex: Count,
    partial: optional(Message),
    /** Pi 0.85 sends `id` and `toolName` in place of `partial`. */
    id: optional(Text),
    toolName: optional(Text),
  }),
  Struct({
    ...kind("toolcall_end"),
    contentIndex: Count,
    toolCall: Struct({
      type: optional(Schema.Literal("toolCall")),
      id: Text,
      name: Text,
      arguments: Fields,
    }),
  }),
  Struct({ ...kind("done", "error"), reason: optional(Text) }),
);
export type PiAssistantEvent = typeof PiAssistantEvent.Type;

const PiExtensionUiRequest = Struct({
  ...kind("extension_ui_request"),
  id: Text,
  method: Text,
  title: optional(Text),
  message: optional(Text),
  options: optional(Schema.Array(Text)),
  toolCallId: optional(Text),
  toolName: optional(Text),
  metadata: optional(Fields),
});
export type PiExtensionUiRequest = typeof PiExtensionUiRequest.Type;

const toolRun = { toolCallId: Text, toolName: Text };

export const PiEvent = Schema.Union(
  Struct(kind("agent_start", "agent_settled", "turn_start", "message_start")),
  Struct({
    ...kind("agent_end"),
    willRetry: optional(Flag),
    messages: optional(Schema.Array(Unknown)),
  }),
  Struct({
    ...kind("turn_end"),
    message: optional(Message),
    toolResults: optional(Schema.Array(Unknown)),
  }),
  Struct({ ...kind("message_end"), message: optional(Message) }),
  Struct({
    ...kind("message_update"),
    usage: optional(PiUsage),
    assistantMessageEvent: optional(PiAssistantEvent),
  }),
  Struct({ ...kind("tool_execution_start"), ...toolRun }),
  Struct({ ...kind("tool_execution_update"), ...toolRun, partialResult: optional(ToolResult) }),
  Struct({
    ...kind("tool_execution_end"),
    ...toolRun,
    result: optional(ToolResult),
    isError: optional(Flag),
  }),
  Struct({
    ...kind("auto_retry_start"),
    attempt: Count,
    maxAttempts: optional(Count),
    delayMs: optional(Count),
    errorMessage: optional(Text),
  }),
  Struct({ ...kind("auto_retry_end"), success: Flag, attempt: Count, finalError: optional(Text) }),
  PiExtensionUiRequest,
);
export type PiEvent = typeof PiEvent.Type;

/** Events of Pi that turns do not need. */
export const IGNORED_PI_EVENTS: ReadonlySet<unknown> = new Set([
  "queue_update",
  "compaction_start",
  "compaction_end",
  "entry_appended",
  "session_info_changed",
  "thinking_level_changed",
  "summarization_retry_scheduled",
  "summarization_retry_attempt_start",
  "summarization_retry_finished",
  "bash_execution_update",
  "extension_error",
]);

/**
 * Whether the extension waits for an answer. Its other requests only show something to the user.
 */
export function expectsAnswer({ method }: PiExtensionUiRequest): boolean {
  return ["select", "confirm", "input", "editor"].includes(method);
}
