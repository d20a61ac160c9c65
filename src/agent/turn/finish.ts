/** The saves of a streaming turn: the chat every few seconds, and at the end once more with the status. */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { saveAgentMessages, saveEndOfTurn } from "./cloud-saves.ts";
import { resolveFinishedTurnStatus, type TurnOutcome } from "./failures.ts";
import { appendFailurePart } from "./messages.ts";
import { logCheckpoint, type ReceivedTurn } from "./turn.ts";

const SAVE_INTERVAL_MS = 10_000;

/** Gives what ends them. That waits for the save in flight, which must not land after the final one. */
export function startPeriodicSaves(turn: ReceivedTurn, outcome: TurnOutcome): () => Promise<void> {
  let inFlight: Promise<void> | undefined;
  const timer = setInterval(() => {
    const { messages = [] } = outcome;
    if (inFlight !== undefined || messages.length === 0) return;
    const counts = { messageCount: messages.length, chunkCount: turn.entry.chunks.length };
    logCheckpoint(turn, "periodic-save-start", counts);
    inFlight = saveAgentMessages(turn.context, messages)
      .then(
        () => logCheckpoint(turn, "periodic-save-finish", counts),
        (error: unknown) =>
          console.warn(
            "[LocalAgentServer] Periodic message save failed:",
            errorMessageWithCause(error),
          ),
      )
      .finally(() => (inFlight = undefined));
  }, SAVE_INTERVAL_MS);
  return async () => {
    clearInterval(timer);
    await inFlight;
  };
}

/** Never fails. When the cloud refuses the messages, it gets the status alone. */
export async function saveFinishedTurn(turn: ReceivedTurn, outcome: TurnOutcome): Promise<void> {
  const { context, streamId } = turn;
  const end = resolveFinishedTurnStatus(outcome);
  const { status, failureReason } = end;
  let { messages = [] } = outcome;
  if (status === "failed" && failureReason !== undefined) {
    const source = failureSource(outcome);
    const failure = { streamId, source, failureReason };
    console.warn("[LocalAgentServer] Resolved local agent failure reason", failure);
    messages = appendFailurePart(messages, failureReason);
  }
  const messageCount = messages.length;
  console.log(
    `[LocalAgentServer] Updating agent status to '${status}' with ${messageCount} messages`,
  );
  const began = Date.now();
  try {
    await saveEndOfTurn(context, end, messages);
  } catch (error) {
    const message = errorMessageWithCause(error);
    console.error("[LocalAgentServer] Failed to update agent status/messages:", message);
    await saveEndOfTurn(context, end).catch(() => {});
  }
  logCheckpoint(turn, "terminal-save-finish", { saveMs: Date.now() - began, status, messageCount });
}

function failureSource({ failureText, pipeFailed }: TurnOutcome): string {
  if (failureText !== undefined) return "ui-stream-chunk";
  return pipeFailed ? "stream-pipe" : "finish-reason-fallback";
}
