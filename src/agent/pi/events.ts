/**
 * Turns each event that Pi sends into events of `harness-contract.ts`, which do not depend on Pi.
 * Pi's events must come in their original order.
 */
import type { HarnessEvent, HarnessFinishReason } from "./harness-contract.ts";
import {
  expectsAnswer,
  type PiAssistantEvent,
  type PiEvent,
  type PiExtensionUiRequest,
  type PiMessage,
  type PiUsage,
} from "./rpc-records.ts";

export interface PiTurnMappingState {
  readonly turnId: string;
  turnStarted: boolean;
  settled: boolean;
  /** Counts every message of the turn, the user's included. */
  messageSeq: number;
  readonly toolCallIdByIndex: Map<number, string>;
  lastStopReason?: string | undefined;
  lastErrorMessage?: string | undefined;
  lastUsageKey?: string;
  /** The last error text that Claude Code sent in place of the model's answer. */
  failureText?: string | undefined;
  /** The newest piece of text in the current message. */
  lastText?: { readonly contentIndex: number; readonly delta: string } | undefined;
}

export function newMappingState(turnId: string): PiTurnMappingState {
  return {
    turnId,
    turnStarted: false,
    settled: false,
    messageSeq: 0,
    toolCallIdByIndex: new Map(),
  };
}

/**
 * The start of error texts that Claude Code sends in place of the model's answer. Often Pi then
 * compacts the chat or waits, and asks the model again. So such a text belongs to the answer only
 * if Pi does not go on.
 */
const FAILURE_TEXT = /^(?:API Error: |Prompt is too long$)/;

export function mapPiEvent(event: PiEvent, state: PiTurnMappingState): HarnessEvent[] {
  const { turnId } = state;
  switch (event.type) {
    case "agent_start":
    case "turn_start":
      state.failureText = undefined; // Pi goes on despite the failure
      if (state.turnStarted) return [];
      state.turnStarted = true;
      return [{ _tag: "TurnStarted", turnId }];
    case "message_start":
      state.messageSeq += 1;
      state.toolCallIdByIndex.clear();
      state.lastText = undefined;
      return [];
    case "message_update": {
      const { assistantMessageEvent: said, usage } = event;
      if (said?.type === "text_delta" && !usage?.totalTokens) {
        if (FAILURE_TEXT.test(said.delta)) {
          state.failureText = said.delta;
          return [];
        }
        // The bridge sends a text twice, in two content blocks, if the model did not stream it.
        const { lastText } = state;
        if (lastText?.delta === said.delta && lastText.contentIndex < said.contentIndex) return [];
        state.lastText = said;
      }
      return [...(said ? mapAssistantEvent(said, state) : []), ...mapUsage(usage, state)];
    }
    case "message_end":
    case "turn_end":
      state.lastStopReason = event.message?.stopReason ?? state.lastStopReason;
      state.lastErrorMessage = event.message?.errorMessage || state.lastErrorMessage;
      if (isWithoutAnswer(event.message)) {
        state.lastStopReason = "error";
        state.lastErrorMessage = "Claude's program ended without an answer";
      }
      return mapUsage(event.message?.usage, state);
    case "tool_execution_end": {
      const { toolCallId, toolName, result, isError = false } = event;
      const output = (result?.content ?? []).map(({ text = "" }) => text).join("");
      return [{ _tag: "ToolResult", toolCallId, toolName, output, isError }];
    }
    case "auto_retry_start":
      return [{ _tag: "Retry", turnId, attempt: event.attempt, reason: event.errorMessage ?? "" }];
    case "extension_ui_request": {
      const approval = mapExtensionUiRequest(event);
      return approval ? [approval] : [];
    }
    case "agent_settled":
      return finishTurn(state);
    default:
      return []; // even `agent_end` is ignored, because Pi can retry after it
  }
}

/**
 * Claude's program can end before it has asked the model, for example when it finds the disk full.
 * The bridge and Pi take that for a complete answer.
 */
function isWithoutAnswer(message: PiMessage | undefined): boolean {
  const { stopReason, content, usage } = message ?? {};
  return stopReason === "stop" && content?.length === 0 && usage?.totalTokens === 0;
}

export function mapExtensionUiRequest(request: PiExtensionUiRequest): HarnessEvent | undefined {
  if (!expectsAnswer(request)) return undefined;
  const { id, method, title, message, options, toolCallId = "", toolName = "" } = request;
  const reason = message || title;
  const metadata = {
    ...request.metadata,
    method,
    ...(title !== undefined && { title }),
    ...(message !== undefined && { message }),
    ...(options !== undefined && { options }),
  };
  return {
    _tag: "ApprovalRequested",
    request: { approvalId: id, toolCallId, toolName, ...(reason && { reason }), metadata },
  };
}

function mapAssistantEvent(event: PiAssistantEvent, state: PiTurnMappingState): HarnessEvent[] {
  const partId = (index: number) => `${state.turnId}:m${state.messageSeq}:c${index}`;
  switch (event.type) {
    case "text_delta":
      return [{ _tag: "TextDelta", partId: partId(event.contentIndex), delta: event.delta }];
    case "thinking_delta":
      return [{ _tag: "ReasoningDelta", partId: partId(event.contentIndex), delta: event.delta }];
    case "toolcall_start": {
      const item = event.partial?.content?.[event.contentIndex];
      const toolCallId = item?.id ?? event.id;
      const toolName = item?.name ?? event.toolName;
      if (toolCallId === undefined || toolName === undefined) return [];
      state.toolCallIdByIndex.set(event.contentIndex, toolCallId);
      return [{ _tag: "ToolInputStart", toolCallId, toolName }];
    }
    case "toolcall_delta": {
      const toolCallId = state.toolCallIdByIndex.get(event.contentIndex);
      if (toolCallId === undefined) return [];
      return [{ _tag: "ToolInputDelta", toolCallId, delta: event.delta }];
    }
    case "toolcall_end": {
      const { id, name, arguments: input } = event.toolCall;
      state.toolCallIdByIndex.set(event.contentIndex, id);
      return [{ _tag: "ToolCall", toolCallId: id, toolName: name, input }];
    }
    case "error":
      state.lastErrorMessage = event.reason || state.lastErrorMessage;
      return [];
    default:
      return [];
  }
}

/** Pi sends its token totals with every piece of a message. Only changed totals are passed on. */
function mapUsage(reported: PiUsage | undefined, state: PiTurnMappingState): HarnessEvent[] {
  if (reported === undefined) return [];
  const { input, output, cacheRead, cacheWrite, totalTokens, reasoning = 0 } = reported;
  const counts = [input, output, cacheRead, cacheWrite, totalTokens];
  const key = [...counts, reasoning].join("|");
  if (counts.every((count) => count === 0) || key === state.lastUsageKey) return [];
  state.lastUsageKey = key;
  const usage = {
    inputTokens: input,
    outputTokens: output,
    totalTokens,
    cacheReadTokens: cacheRead,
    cacheWriteTokens: cacheWrite,
    reasoningTokens: reasoning,
  };
  return [{ _tag: "Usage", usage }];
}

const FINISH_REASONS = new Map<string, HarnessFinishReason>([
  ["stop", "stop"],
  ["toolUse", "tool-calls"],
  ["length", "length"],
  ["error", "error"],
  ["aborted", "aborted"],
]);

function finishTurn(state: PiTurnMappingState): HarnessEvent[] {
  if (state.settled) return [];
  state.settled = true;
  const reason = FINISH_REASONS.get(state.lastStopReason ?? "stop") ?? "other";
  const errorMessage = reason === "error" ? state.lastErrorMessage : undefined;
  const { turnId, failureText: delta } = state;
  return [
    ...(delta ? [{ _tag: "TextDelta", partId: `${turnId}:failure`, delta } as const] : []),
    { _tag: "TurnFinished", turnId, reason, ...(errorMessage && { errorMessage }) },
  ];
}
