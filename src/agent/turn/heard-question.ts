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

const isQuestion = ({ role }: UIMessage) => role === "user";

/** Without what a turn adds about attached files. */
const ownWords = ({ parts }: UIMessage) =>
  textsOf(parts.filter((part) => !isDefinitionsPart(part))).join("\n");
