/**
 * Plain functions on the messages of a chat: repair them for the model, add answers, and tell how
 * an answer ended.
 */
import { type DynamicToolUIPart, isToolUIPart, type ToolUIPart, type UIMessage } from "ai";
import { isPlainRecord } from "../../base/untyped-values.ts";

type Part = UIMessage["parts"][number];

/** Repairs the messages of a saved chat, so that a model accepts them. */
export function sanitizeMessages(saved: readonly UIMessage[]): UIMessage[] {
  const { messages, repairedCount } = repairIncompleteToolCalls(saved);
  if (repairedCount > 0) {
    console.log(
      `[sanitizeMessages] Repaired ${repairedCount} orphaned tool call(s) in input-available state`,
    );
  }
  return messages.flatMap((message) => {
    if (!hasUserContent(message) || !hasAssistantParts(message)) {
      console.log(`[sanitizeMessages] Filtering out empty ${message.role} message: ${message.id}`);
      return [];
    }
    if (message.role !== "assistant") return [message];
    const parts = message.parts
      .filter((part) => !isTransientReasoningPart(part))
      .map((part) => (isToolUIPart(part) ? ({ ...part, input: part.input ?? {} } as Part) : part));
    return [{ ...message, parts }];
  });
}

/** Returns whether an answer has text or a tool call. */
export const saysSomething = ({ parts }: UIMessage): boolean =>
  parts.some((part) => isToolUIPart(part) || (part.type === "text" && part.text !== ""));

/** Returns whether the newest answer ends with finished text or a finished tool call. */
export function lastAssistantPartSettled(messages: readonly UIMessage[]): boolean {
  const parts = messages.findLast(({ role }) => role === "assistant")?.parts ?? [];
  for (const part of parts.toReversed()) {
    if (part.type === "reasoning" && part.state === "streaming") return false;
    if (part.type === "text" && part.text !== "") return part.state !== "streaming";
    if (isToolUIPart(part)) return !isUnfinished(part);
  }
  return false;
}

/**
 * Adds the reason of a failure to the end of the newest answer, where the page shows it. An answer
 * that already has a reason stays as it is.
 */
export function appendFailurePart(messages: readonly UIMessage[], errorText: string): UIMessage[] {
  const last = messages.at(-1);
  const isFailure = ({ type }: { type: string }) => type === "error" || type === "data-error";
  if (last?.role !== "assistant" || last.parts.some(isFailure)) return [...messages];
  const failure: Part = { type: "data-error", data: { errorText } };
  return messages.with(-1, { ...last, parts: [...last.parts, failure] });
}

/**
 * Puts an answer behind its question, in place of an older version of the answer. Leaves the answer
 * out if the chat lacks the question.
 */
export function placeAnswer(
  messages: readonly UIMessage[],
  questionId: string | undefined,
  answer: UIMessage,
): UIMessage[] {
  const others = messages.filter(({ id }) => id !== answer.id);
  const at = others.findLastIndex(({ id, role }) => role === "user" && id === questionId);
  if (at < 0 && questionId !== undefined) return [...messages];
  const next = others.findIndex(({ role }, index) => index > at && role === "user");
  return others.toSpliced(next < 0 ? others.length : next, 0, answer);
}

export function upsertMessage(messages: readonly UIMessage[], message: UIMessage): UIMessage[] {
  if (message.id.trim() === "") return [...messages];
  const index = messages.findIndex(({ id }) => id === message.id);
  return index < 0 ? [...messages, message] : messages.with(index, message);
}

/** Describes messages for the log, which must not contain their text. */
export function messageShapeSummary(messages: readonly UIMessage[]) {
  return messages.map(({ role, parts }) => ({
    role,
    partTypes: parts.map(({ type }) => type).join(),
    textChars: textsOf(parts).join("").length,
  }));
}

/** Returns the trimmed texts of the text parts, without the empty ones. */
export function textsOf(parts: readonly Part[]): string[] {
  return parts.flatMap((part) => (part.type === "text" && part.text.trim()) || []);
}

function repairIncompleteToolCalls(saved: readonly UIMessage[]) {
  let repairedCount = 0;
  const repair = (part: Part): Part => {
    if (!isToolUIPart(part) || !isUnfinished(part)) return part;
    repairedCount += 1;
    return { ...part, state: "output-error", errorText: "Tool call was not completed" } as Part;
  };
  const messages = saved.map((message) =>
    message.role === "assistant" ? { ...message, parts: message.parts.map(repair) } : message,
  );
  return { messages, repairedCount };
}

const isUnfinished = ({ state }: ToolUIPart | DynamicToolUIPart) =>
  state === "input-streaming" || state === "input-available";

const hasUserContent = ({ role, parts }: UIMessage) =>
  role !== "user" || parts.some((part) => part.type !== "text" || part.text.trim() !== "");

const hasAssistantParts = ({ role, parts }: UIMessage) => role !== "assistant" || parts.length > 0;

function isTransientReasoningPart(part: Part): boolean {
  const marks = part.type === "reasoning" ? part.providerMetadata?.["opencode"] : undefined;
  return isPlainRecord(marks) && marks["transient"] === true;
}
