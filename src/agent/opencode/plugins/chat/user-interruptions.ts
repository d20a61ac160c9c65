/**
 * The user can interrupt an agent in two ways, and OpenCode tells the model too little of both:
 *
 * - They stop the answer. A tool call may have done its work by then, but OpenCode only calls it
 *   cancelled or aborted. The agent would do it again, such as post a message. `command-result.ts` says
 *   the same of commands.
 * - They write another message. The model gets it in the middle of its work, and may drop the rest.
 */
import type { ChatMessage } from "../../plugin-api.ts";
import { MAY_BE_DONE } from "../tool-calls/command-result.ts";
import { hasCalledTool } from "./attempts.ts";

const STOPPED = /^(?:Task cancelled|Tool execution aborted)$/;
const FINISH_TOO =
  "(This message came while you were at work. If that work is unfinished, finish it too, unless this message changes or ends it.)";

/** Must be called before the errors of answers are removed from the chat. */
export function explainInterruptions(messages: ChatMessage[]): void {
  for (const part of messages.flatMap(({ parts }) => parts)) {
    if (part.type !== "tool" || part.tool === "question") continue;
    const { state } = part;
    // A call that seems to be running was cut off when OpenCode itself crashed.
    const isStopped =
      state.status === "running" || (state.status === "error" && STOPPED.test(state.error));
    if (!isStopped) continue;
    // If a command does not end at once, OpenCode gives the model what it has printed so far, as if that
    // were its whole result. Without the call's metadata, the model gets the error.
    const printed = state.metadata?.["output"];
    const error = [printed, `Tool execution aborted. ${MAY_BE_DONE}`].filter(Boolean).join("\n\n");
    const time = { end: state.time.start, ...state.time };
    part.state = { status: "error", input: state.input, error, time };
  }

  // Only the newest message gets this. In an older one, it would still stand after the user has stopped
  // all that work.
  const at = messages.findLastIndex(({ info }) => info.role === "user");
  const before = messages.slice(0, at).findLast(({ info }) => info.role === "assistant");
  const newest = messages[at];
  if (!newest || !before || !cameDuringWork(newest, before)) return;
  const { info, parts } = newest;
  const { id, sessionID } = info;
  const remark = { id, sessionID, messageID: id, type: "text", text: FINISH_TOO } as const;
  messages[at] = { info, parts: [...parts, remark] };
}

/**
 * Returns whether a message came while the agent worked on the answer before it. The times are needed,
 * because a stop can leave no error: if OpenCode was compacting the chat, or between two steps.
 *
 * Returns false also if the agent has asked the user something, and so waited for this message.
 */
const cameDuringWork = (message: ChatMessage, answer: ChatMessage) =>
  answer.info.role === "assistant" &&
  message.info.time.created < (answer.info.time.completed ?? 0) &&
  !answer.info.error &&
  hasCalledTool(answer) &&
  !answer.parts.some((part) => part.type === "tool" && part.tool === "question");
