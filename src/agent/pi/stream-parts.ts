/**
 * Turns the events of an agent program (see `harness-contract.ts`) into the parts of a language
 * model's stream.
 */
import type { JSONValue, LanguageModelV3StreamPart, LanguageModelV3Usage } from "@ai-sdk/provider";
import {
  type HarnessEvent,
  type HarnessFinishReason,
  HarnessTurnError,
  type HarnessUsage,
} from "./harness-contract.ts";

export const HARNESS_PROVIDER_ID = "kelto-harness";

type Parts = LanguageModelV3StreamPart[];

/**
 * The state of one turn's stream. A text part and a reasoning part can be open at the same time.
 */
export interface HarnessStreamState {
  openTextPartId?: string | undefined;
  openReasoningPartId?: string | undefined;
  readonly toolInputStarted: Set<string>;
  lastUsage?: HarnessUsage;
  finished: boolean;
}

export const newStreamState = (): HarnessStreamState => ({
  toolInputStarted: new Set(),
  finished: false,
});

/** The agent runs its tools itself, and the AI library has no definitions of them. */
const AGENTS_OWN_TOOL = { providerExecuted: true, dynamic: true } as const;

export function harnessEventToStreamParts(event: HarnessEvent, state: HarnessStreamState): Parts {
  switch (event._tag) {
    case "TurnStarted":
    case "Retry":
      return [];
    case "TextDelta": {
      const { partId: id, delta } = event;
      return [...openPart(state, "text", id), { type: "text-delta", id, delta }];
    }
    case "ReasoningDelta": {
      const { partId: id, delta } = event;
      return [...openPart(state, "reasoning", id), { type: "reasoning-delta", id, delta }];
    }
    case "ToolInputStart":
      return startToolInput(state, event.toolCallId, event.toolName);
    case "ToolInputDelta":
      return [{ type: "tool-input-delta", id: event.toolCallId, delta: event.delta }];
    case "ToolCall": {
      const { toolCallId, toolName } = event;
      const input =
        typeof event.input === "string" ? event.input : JSON.stringify(event.input ?? {});
      return [
        ...startToolInput(state, toolCallId, toolName),
        { type: "tool-input-end", id: toolCallId },
        { type: "tool-call", toolCallId, toolName, input, ...AGENTS_OWN_TOOL },
      ];
    }
    case "ToolResult": {
      const { toolCallId, toolName, isError } = event;
      const result = (event.output ?? "") as NonNullable<JSONValue>;
      return [{ type: "tool-result", toolCallId, toolName, result, isError, dynamic: true }];
    }
    case "ApprovalRequested": {
      const { approvalId, toolCallId, toolName, reason } = event.request;
      // The AI library fails the whole turn if a request names a tool call that it does not know.
      if (toolCallId === "") return [];
      const providerMetadata = { [HARNESS_PROVIDER_ID]: { toolName, ...(reason && { reason }) } };
      return [{ type: "tool-approval-request", approvalId, toolCallId, providerMetadata }];
    }
    case "Usage":
      state.lastUsage = event.usage;
      return [];
    case "TurnFinished": {
      if (state.finished) return [];
      const { reason, errorMessage: message } = event;
      const error = reason === "error" && message ? new HarnessTurnError({ message }) : undefined;
      return closeTurn(state, error, reason);
    }
  }
}

/** Ends the open parts. A turn gets only one finish part, even if this is called again. */
export function closeTurn(
  state: HarnessStreamState,
  error?: unknown,
  reason: HarnessFinishReason = error === undefined ? "stop" : "error",
): Parts {
  const parts = [...openPart(state, "reasoning", undefined), ...openPart(state, "text", undefined)];
  if (error !== undefined) parts.push({ type: "error", error });
  if (!state.finished) {
    const unified = reason === "aborted" ? "other" : reason;
    const usage = modelUsage(state.lastUsage);
    parts.push({ type: "finish", usage, finishReason: { unified, raw: reason } });
  }
  state.finished = true;
  return parts;
}

/**
 * Starts the part `id` unless it is open already, and ends the open part of the same kind first.
 * Without an id, only ends the open part.
 */
function openPart(
  state: HarnessStreamState,
  kind: "text" | "reasoning",
  id: string | undefined,
): Parts {
  const field = kind === "text" ? "openTextPartId" : "openReasoningPartId";
  const open = state[field];
  if (open === id) return [];
  state[field] = id;
  const parts: Parts = [];
  if (open !== undefined) parts.push({ type: `${kind}-end`, id: open });
  if (id !== undefined) parts.push({ type: `${kind}-start`, id });
  return parts;
}

function startToolInput(state: HarnessStreamState, id: string, toolName: string): Parts {
  if (state.toolInputStarted.has(id)) return [];
  state.toolInputStarted.add(id);
  return [{ type: "tool-input-start", id, toolName, ...AGENTS_OWN_TOOL }];
}

function modelUsage(usage: Partial<HarnessUsage> = {}): LanguageModelV3Usage {
  const {
    inputTokens = 0,
    cacheReadTokens: cacheRead = 0,
    cacheWriteTokens: cacheWrite = 0,
  } = usage;
  const { outputTokens = 0, reasoningTokens = 0 } = usage;
  const hasReasoned = reasoningTokens > 0;
  return {
    inputTokens: {
      total: inputTokens + cacheRead + cacheWrite,
      noCache: inputTokens,
      cacheRead,
      cacheWrite,
    },
    outputTokens: {
      total: outputTokens,
      text: hasReasoned ? Math.max(0, outputTokens - reasoningTokens) : undefined,
      reasoning: hasReasoned ? reasoningTokens : undefined,
    },
  };
}
