/** By what a session and an answer know the message that they belong to, since an edit can keep its id. */
import type { UIMessage } from "ai";
import { isDefinitionsPart } from "../context/attached-files.ts";
import type { HeardQuestion } from "../runtimes/records.ts";
import { textsOf } from "./messages.ts";

export function newestQuestion(messages: readonly UIMessage[]): HeardQuestion {
  const newest = messages.findLast(isQuestion);
  return { id: newest?.id, words: newest && ownWords(newest) };
}

/** Whether the session that has heard this last knows the chat: it may have been edited, or led on elsewhere. */
export function knowsChat(
  heard: HeardQuestion | undefined,
  messages: readonly UIMessage[],
): boolean {
  const at = messages.findLastIndex((message) => isQuestion(message) && message.id === heard?.id);
  const found = messages[at];
  if (found === undefined || ownWords(found) !== heard?.words) return false;
  const later = messages.slice(at + 1);
  const nextQuestion = later.findIndex(isQuestion);
  return nextQuestion < 0 || later.findLastIndex(({ role }) => role === "assistant") < nextQuestion;
}

/**
 * A message can come while the one before it is still answered. The session has that one already, and would
 * carry it out a second time: so an answer stands in the chat between the two.
 */
export function markHeardQuestion(
  messages: readonly UIMessage[],
  heard: HeardQuestion | undefined,
): UIMessage[] {
  const at = messages.findLastIndex((message) => isQuestion(message) && message.id === heard?.id);
  const next = messages[at + 1];
  if (at < 0 || next === undefined || !isQuestion(next)) return [...messages];
  const text = "(This was still being answered when the next message came.)";
  const answer: UIMessage = {
    id: `${heard?.id}-answer`,
    role: "assistant",
    parts: [{ type: "text", text }],
  };
  return messages.toSpliced(at + 1, 0, answer);
}

const isQuestion = ({ role }: UIMessage) => role === "user";

/** Without what a turn adds about attached files. */
const ownWords = ({ parts }: UIMessage) =>
  textsOf(parts.filter((part) => !isDefinitionsPart(part))).join("\n");
