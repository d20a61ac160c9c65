/** The saves of a streaming turn: the chat every few seconds, and at the end once more with the status. */
import { setTimeout as delay } from "node:timers/promises";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { oneAtATime } from "../../base/one-at-a-time.ts";
import { saveAgentMessages, saveEndOfTurn } from "../cloud/cloud-saves.ts";
import { resolveFinishedTurnStatus, type TurnOutcome } from "./failures.ts";
import { appendFailurePart } from "./messages.ts";
import { logCheckpoint, type ReceivedTurn } from "./turn.ts";

const SAVE_INTERVAL_MS = 10_000;
/** About half an hour in all. */
const CATCH_UP_PAUSES_S = [2, 5, 10, 15, 30, 60, 60, 120, 300, 600, 600];

/** By agent id. */
const saves = new Map<string, Promise<void>>();

/**
 * The saves of one chat take turns, so that none lands after a newer one. Each holds the whole chat, so of
 * a turn that has been overtaken nothing is saved any more.
 */
export function saveInTurn(
  { context, isNewest }: Pick<ReceivedTurn, "context" | "isNewest">,
  save: () => Promise<void>,
): Promise<void> {
  return oneAtATime(saves, context.agentId, async () => {
    if (isNewest()) await save();
  });
}

/** Gives what ends them. */
export function startPeriodicSaves(turn: ReceivedTurn, outcome: TurnOutcome): () => void {
  let isSaving = false;
  const timer = setInterval(() => {
    const { messages = [] } = outcome;
    if (isSaving || messages.length === 0) return;
    const counts = { messageCount: messages.length, chunkCount: turn.entry.chunks.length };
    logCheckpoint(turn, "periodic-save-start", counts);
    isSaving = true;
    void saveInTurn(turn, () => saveAgentMessages(turn.context, messages))
      .then(
        () => logCheckpoint(turn, "periodic-save-finish", counts),
        (error: unknown) =>
          console.warn(
            "[LocalAgentServer] Periodic message save failed:",
            errorMessageWithCause(error),
          ),
      )
      .finally(() => (isSaving = false));
  }, SAVE_INTERVAL_MS);
  return () => clearInterval(timer);
}

/** Whether nothing is left to be saved. */
type FinalSave = () => Promise<boolean>;

/** Never fails. When not even the status has arrived, it gives the save that is still due. */
export async function saveFinishedTurn(
  turn: ReceivedTurn,
  outcome: TurnOutcome,
): Promise<FinalSave | undefined> {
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
  // When the cloud refuses the messages, it gets the status alone.
  const save: FinalSave = () =>
    saveInTurn(turn, () =>
      saveEndOfTurn(context, end, messages).catch((error: unknown) => {
        const message = errorMessageWithCause(error);
        console.error("[LocalAgentServer] Failed to update agent status/messages:", message);
        return saveEndOfTurn(context, end);
      }),
    ).then(
      () => true,
      () => false,
    );
  const began = Date.now();
  const isSaved = await save();
  logCheckpoint(turn, "terminal-save-finish", { saveMs: Date.now() - began, status, messageCount });
  return isSaved ? undefined : save;
}

/** Repeats a final save through an outage, and a last time at a quit. */
export async function catchUp(save: FinalSave, quit: AbortSignal): Promise<void> {
  for (const seconds of CATCH_UP_PAUSES_S) {
    if (quit.aborted) return;
    await delay(seconds * 1_000, undefined, { signal: quit, ref: false }).catch(() => {});
    if (await save()) return;
  }
}

function failureSource({ failureText, pipeFailed }: TurnOutcome): string {
  if (failureText !== undefined) return "ui-stream-chunk";
  return pipeFailed ? "stream-pipe" : "finish-reason-fallback";
}
