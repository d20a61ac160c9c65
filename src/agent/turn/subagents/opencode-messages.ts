/**
 * Converts OpenCode's messages and results of a sub-agent into the records that the cloud stores.
 */
import { randomUUID } from "node:crypto";
import type { Message, Part, ToolPart } from "@opencode-ai/sdk/v2/client";
import type { UIMessage } from "ai";

export const SUBTASK_TOOL = "opencode_subtask";

export interface OpencodeMessage {
  readonly info: Message;
  readonly parts: readonly Part[];
}
type UIPart = UIMessage["parts"][number];

export function convertOpencodeMessages(messages: readonly OpencodeMessage[]): UIMessage[] {
  return messages
    .toSorted((one, other) => one.info.time.created - other.info.time.created)
    .map(({ info, parts }) => ({
      id: info.id,
      role: info.role,
      parts: parts.flatMap((part) => convertOpencodePart(part) ?? []),
    }));
}

/** Returns a text that changes when a message or a part is added. */
export function messagesFingerprint(messages: readonly OpencodeMessage[]): string {
  return messages
    .map(({ info, parts }) => `${info.id}:${parts.length}:${info.time.created}`)
    .join("|");
}

export function summarizeSubagentUsage(messages: readonly OpencodeMessage[]) {
  const counts = messages.flatMap(({ info }) => (info.role === "assistant" && info.tokens) || []);
  const sum = (count: (tokens: (typeof counts)[number]) => number) =>
    counts.reduce((total, tokens) => total + count(tokens), 0);
  return {
    inputTokens: sum(({ input }) => input),
    cachedInputTokens: sum(({ cache }) => cache.read),
    outputTokens: sum(({ output }) => output),
    reasoningTokens: sum(({ reasoning }) => reasoning),
    cacheWriteTokens: sum(({ cache }) => cache.write),
    assistantTurns: counts.length,
  };
}
export type SubagentUsageSummary = ReturnType<typeof summarizeSubagentUsage>;

export function singleUserMessage(prompt: string): UIMessage[] {
  return [{ id: randomUUID(), role: "user", parts: [{ type: "text", text: prompt }] }];
}

/**
 * Reads the output of a finished task. The task's id is also the id of its session. OpenCode writes
 * the id in two formats.
 */
export function parseTaskToolOutput(rawOutput: string) {
  const taskId = (
    /^\s*<task id="([^"]+)"/.exec(rawOutput) ?? /task_id:\s*(\S+)/.exec(rawOutput)
  )?.[1];
  const result = /<task_result>(.*?)<\/task_result>/s.exec(rawOutput)?.[1] ?? "";
  const summary = result
    .split("\n")
    .map((line) => line.trim())
    .find((line) => line !== "" && line !== "---")
    ?.replace(/^#+\s*/, "");
  return { ...(taskId && { taskId }), ...(summary && { summary }), rawOutput };
}

function convertOpencodePart(part: Part): UIPart | undefined {
  switch (part.type) {
    case "text":
    case "reasoning":
      return { type: part.type, text: part.text, state: "done" };
    case "step-start":
      return { type: "step-start" };
    case "file": {
      const { mime, url, filename } = part;
      const mediaType = mime || "application/octet-stream";
      return { type: "file", mediaType, url, ...(filename && { filename }) };
    }
    case "subtask": {
      const { id, prompt, description, agent, model, command } = part;
      const task = {
        description: description || "Subtask",
        agent: agent || "general",
        ...(command && { command }),
      };
      return {
        ...toolCall(id, SUBTASK_TOOL),
        state: "output-available",
        input: { prompt, ...task, ...(model && { model }) },
        output: { status: "running", ...task },
      };
    }
    case "tool":
      return convertToolPart(part);
    default:
      return undefined;
  }
}

function convertToolPart({ callID, tool, state }: ToolPart): UIPart | undefined {
  const call = { ...toolCall(callID, tool), input: state.input };
  switch (state.status) {
    case "pending":
      return { ...call, state: "input-available" };
    case "running":
      return { ...call, ...(state.title && { title: state.title }), state: "input-available" };
    case "completed":
      return { ...call, state: "output-available", output: state.output };
    case "error":
      return { ...call, state: "output-error", errorText: state.error || "Unknown error" };
    default:
      return undefined;
  }
}

const toolCall = (toolCallId: string, toolName: string) =>
  ({ type: "dynamic-tool", toolCallId, toolName, providerExecuted: true }) as const;
