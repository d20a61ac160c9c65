/** Rules for the messages of a chat: their repair for the model, and what they say about a turn's end. */
import { type DynamicToolUIPart, isToolUIPart, type ToolUIPart, type UIMessage } from "ai";
import { isPlainRecord } from "../../base/untyped-values.ts";

type Part = UIMessage["parts"][number];

/** Makes any saved chat valid input for a model. */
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

/**
 * A runtime is sent all that the user wrote since the last answer. An answer that failed or was stopped
 * before its first word would vanish on the way to the model, and its question would be run a second time.
 */
export function markSilentAnswers(messages: readonly UIMessage[]): UIMessage[] {
  return messages.map((message, index) => {
    const isBetweenQuestions =
      messages[index - 1]?.role === "user" && messages[index + 1]?.role === "user";
    return message.role === "assistant" && isBetweenQuestions && !saysSomething(message)
      ? { ...message, parts: [{ type: "text", text: "(No answer was given.)" }] }
      : message;
  });
}

export const saysSomething = ({ parts }: UIMessage): boolean =>
  parts.some((part) => isToolUIPart(part) || (part.type === "text" && part.text !== ""));

/** For a session that goes on: it has got the files of earlier turns already. */
export function withoutEarlierFiles(messages: readonly UIMessage[]): UIMessage[] {
  const lastAnswer = messages.findLastIndex(({ role }) => role === "assistant");
  return messages.map((message, index) =>
    index < lastAnswer
      ? { ...message, parts: message.parts.filter(({ type }) => type !== "file") }
      : message,
  );
}

/** Whether the newest answer ends in finished text or a finished tool call. */
export function lastAssistantPartSettled(messages: readonly UIMessage[]): boolean {
  const parts = messages.findLast(({ role }) => role === "assistant")?.parts ?? [];
  for (const part of parts.toReversed()) {
    if (part.type === "reasoning" && part.state === "streaming") return false;
    if (part.type === "text" && part.text !== "") return part.state !== "streaming";
    if (isToolUIPart(part)) return !isUnfinished(part);
  }
  return false;
}

/** Puts the reason at the end of the answer, where the chat shows it, unless one stands there. */
export function appendFailurePart(messages: readonly UIMessage[], errorText: string): UIMessage[] {
  const last = messages.at(-1);
  const isFailure = ({ type }: { type: string }) => type === "error" || type === "data-error";
  if (last?.role !== "assistant" || last.parts.some(isFailure)) return [...messages];
  const failure: Part = { type: "data-error", data: { errorText } };
  return messages.with(-1, { ...last, parts: [...last.parts, failure] });
}

/** Puts an answer behind its question, whose message may have gone. */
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

/** For the log, which must not hold what was said. */
export function messageShapeSummary(messages: readonly UIMessage[]) {
  return messages.map(({ role, parts }) => ({
    role,
    partTypes: parts.map(({ type }) => type).join(),
    textChars: textsOf(parts).join("").length,
  }));
}

/** Trimmed, without the empty ones. */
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
