/**
 * Keeps the cloud's copy of a chat up to date while the chat has turns. The copy holds the messages that the page
 * posted last, each answer of ours behind its question, and the status of the newest message.
 *
 * The page saves a chat itself before it posts a message. So a message that fails before its answer sends only its
 * status, unless the save of an older answer has just removed that message from the cloud.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { UIMessage } from "ai";
import { errorMessage, errorMessageWithCause } from "../../base/error-cause.ts";
import { oneAtATime } from "../../base/one-at-a-time.ts";
import {
  readSavedMessageIds,
  saveAgentMessages,
  saveEndOfTurn,
  type TurnStatus,
} from "../cloud/cloud-saves.ts";
import type { LocalAgentContext } from "../records.ts";
import {
  INTERRUPTED_BY_QUIT,
  resolveEarlyFailureStatus,
  resolveFinishedTurnStatus,
  type TurnOutcome,
} from "./failures.ts";
import { isFollowedUp } from "./heard-question.ts";
import { appendFailurePart, placeAnswer } from "./messages.ts";
import { logCheckpoint, type ReceivedTurn } from "./turn-records.ts";

const SAVE_INTERVAL_MS = 10_000;
/** The pauses before each retry of a failed save, about half an hour in all. */
const RETRY_PAUSES_S = [2, 5, 10, 15, 30, 60, 60, 120, 300, 600, 600];

/** The last save of each chat, by agent id. */
const saves = new Map<string, Promise<void>>();

export class ChatCopy {
  /** The messages as the page posted them last. */
  #posted: readonly UIMessage[] = [];
  /** The turns whose answers may have grown since then. */
  readonly #turns = new Set<ReceivedTurn>();
  /** The turn of the newest message. Its status is that of the chat. */
  #newest: ReceivedTurn | undefined;
  /** How the newest message ended. Absent while it waits or is being answered. */
  #end: { readonly status: TurnStatus; isSaved: boolean } | undefined;
  #hasUnsavedMessages = false;
  /** Whether the cloud must be asked if it still holds the newest message. */
  #mayLackNewest = false;
  #isSavingPeriodically = false;
  #periodicSaves: NodeJS.Timeout | undefined;
  /** Identifies the retries under way. New ones, and the next message, end the old ones. */
  #retries: object | undefined;

  /** Must be called when a message is posted. `isSaved`: the page has saved all that we know of the chat. */
  receive(turn: ReceivedTurn, isSaved: boolean): void {
    const isPosted = ({ entry }: ReceivedTurn) =>
      turn.request.messages.some(({ id }) => id === entry.question.id);
    const hasAllOpen = this.#open.every((other) => other.signal.aborted || isPosted(other));
    this.#turns.add(turn);
    // The post of a newer message has overtaken this one.
    if (!hasAllOpen && isFollowedUp(turn.entry.question, this.#posted)) return;
    this.#newest = turn;
    this.#end = undefined;
    this.#retries = undefined;
    if (!hasAllOpen) return; // The page has dropped a message that is being answered. `begin` follows it.
    this.#follow(turn);
    this.#hasUnsavedMessages = !isSaved;
  }

  /** Must be called when the model is asked. Saves the growing answers from then on. */
  begin(turn: ReceivedTurn): void {
    this.#follow(turn);
    this.#periodicSaves ??= setInterval(() => void this.#savePeriodically(), SAVE_INTERVAL_MS);
  }

  /** Saves a complete answer. Never fails: `retry` repeats what was lost. */
  async finish(turn: ReceivedTurn): Promise<void> {
    const { entry, outcome, streamId } = turn;
    const end = resolveFinishedTurnStatus(outcome, entry.answer);
    if (end.status === "failed") {
      const source = failureSource(outcome); // the reason itself was logged when it came
      console.warn("[LocalAgentServer] Resolved local agent failure reason", { streamId, source });
      const { failureReason = "" } = end;
      entry.answer &&= appendFailurePart([entry.answer], failureReason)[0];
    }
    this.#follow(turn);
    this.#endPeriodicSaves();
    if (turn === this.#newest) this.#end = { status: end, isSaved: false };
    if (entry.answer) this.#hasUnsavedMessages = true;

    const { status } = this.#end?.status ?? end;
    const messageCount = this.#hasUnsavedMessages ? this.#messages.length : 0;
    console.log(
      `[LocalAgentServer] Updating agent status to '${status}' with ${messageCount} messages`,
    );
    const began = Date.now();
    await this.#inTurn(() => this.#save()).catch(() => {});
    const saveMs = Date.now() - began;
    logCheckpoint(turn, "terminal-save-finish", { saveMs, status, messageCount });
  }

  /** Saves the status of a message that failed before its answer. Never fails, like `finish`. */
  async fail(turn: ReceivedTurn, cause: unknown): Promise<void> {
    this.#endPeriodicSaves();
    if (turn !== this.#newest) return;
    this.#end = { status: resolveEarlyFailureStatus(cause), isSaved: false };
    this.#mayLackNewest = this.#posted.length > 1;
    await this.#inTurn(() => this.#save()).catch(logEarlyFailure);
  }

  /**
   * Repeats a save that was lost, until all has arrived or the next message comes. At a quit it tries a last time.
   * Never fails.
   */
  async retry(quit: AbortSignal): Promise<void> {
    if (this.#isSaved && !this.#mayLackNewest) return;
    const retries = (this.#retries = {});
    for (const seconds of RETRY_PAUSES_S) {
      if (quit.aborted) return;
      await delay(seconds * 1_000, undefined, { signal: quit, ref: false }).catch(() => {});
      if (this.#retries !== retries) return;
      const isDone = this.#inTurn(() => this.#saveUnlessContinued()).then(() => true);
      if (await isDone.catch(() => false)) return;
    }
  }

  /** Saves the answers so far, in case the application ends now. Otherwise `finish` saves them again. */
  saveAsInterrupted(): Promise<void> {
    clearInterval(this.#periodicSaves);
    return this.#inTurn(() => {
      const messages = this.#hasUnsavedMessages || this.#isGrowing ? this.#messages : [];
      return saveEndOfTurn(this.#context, INTERRUPTED_BY_QUIT, messages);
    });
  }

  /** Makes the messages that came with the newest turn those of the chat. */
  #follow(turn: ReceivedTurn): void {
    const { messages } = turn.request;
    if (turn !== this.#newest || messages === this.#posted) return;
    this.#posted = messages;
    for (const other of this.#turns) {
      if (other !== turn && other.entry.isComplete) this.#turns.delete(other);
    }
  }

  get #messages(): UIMessage[] {
    return [...this.#turns].reduce<UIMessage[]>(
      (messages, { entry }) =>
        entry.answer ? placeAnswer(messages, entry.question.id, entry.answer) : messages,
      [...this.#posted],
    );
  }

  get #context() {
    return this.#newest!.context;
  }

  /** The turns that wait or are being answered. */
  get #open(): ReceivedTurn[] {
    return [...this.#turns].filter(({ entry }) => !entry.isComplete);
  }

  get #isGrowing(): boolean {
    return this.#open.some(({ entry }) => entry.answer !== undefined);
  }

  get #isSaved(): boolean {
    return !this.#hasUnsavedMessages && this.#end?.isSaved !== false;
  }

  /** Sends what the cloud lacks. */
  async #save(): Promise<void> {
    if (this.#isSaved) return;
    const context = this.#context;
    const messages = this.#hasUnsavedMessages ? this.#messages : [];
    // The status of an answer goes along with every save, that of a message without one is sent once.
    const hasAnswer = this.#newest?.entry.answer !== undefined;
    const end = this.#end?.isSaved && !hasAnswer ? undefined : this.#end;
    this.#hasUnsavedMessages = false;
    try {
      if (end === undefined) return await saveAgentMessages(context, messages);
      await saveEndOfTurn(context, end.status, messages);
      end.isSaved = true;
    } catch (error) {
      if (messages.length === 0) throw error;
      this.#hasUnsavedMessages = true;
      const message = errorMessageWithCause(error);
      console.error("[LocalAgentServer] Failed to update agent status/messages:", message);
      if (end?.isSaved === false) {
        await saveEndOfTurn(context, end.status);
        end.isSaved = true;
      }
      throw error;
    }
  }

  /** For a retry: the chat can have gone on elsewhere, and then the cloud holds messages that are new to us. */
  async #saveUnlessContinued(): Promise<void> {
    const savedIds = await readSavedMessageIds(this.#context);
    const ids = new Set(this.#messages.map(({ id }) => id));
    if (!savedIds.every((id) => ids.has(id))) return;
    const newestId = this.#newest?.entry.question.id;
    if (this.#mayLackNewest && !savedIds.some((id) => id === newestId)) {
      this.#hasUnsavedMessages = true;
    }
    this.#mayLackNewest = false;
    await this.#save();
  }

  /** Saves the answers so far, unless the last such save is still under way. A failed one is not repeated. */
  async #savePeriodically(): Promise<void> {
    const turn = this.#open.findLast(({ entry }) => entry.answer !== undefined);
    if (this.#isSavingPeriodically || turn === undefined) return;
    this.#isSavingPeriodically = true;
    const counts = { messageCount: this.#messages.length, chunkCount: turn.entry.chunks.length };
    logCheckpoint(turn, "periodic-save-start", counts);
    try {
      await this.#inTurn(() => saveAgentMessages(this.#context, this.#messages));
      logCheckpoint(turn, "periodic-save-finish", counts);
    } catch (error) {
      const message = errorMessageWithCause(error);
      console.warn("[LocalAgentServer] Periodic message save failed:", message);
    }
    this.#isSavingPeriodically = false;
  }

  #endPeriodicSaves(): void {
    if (this.#open.length > 0) return;
    clearInterval(this.#periodicSaves);
    this.#periodicSaves = undefined;
  }

  /** Saves of one chat go out one after another, so that none arrives after a newer one. */
  #inTurn(save: () => Promise<void>): Promise<void> {
    return oneAtATime(saves, this.#context.agentId, save);
  }
}

/** For a request that is refused before it has a turn. Never fails. */
export async function saveRefusal(context: LocalAgentContext, cause: unknown): Promise<void> {
  await saveEndOfTurn(context, resolveEarlyFailureStatus(cause)).catch(logEarlyFailure);
}

function logEarlyFailure(error: unknown): void {
  const message = errorMessage(error);
  console.error("[LocalAgentServer] Failed to mark agent failed on stream error:", message);
}

function failureSource({ failureText, pipeFailed }: TurnOutcome): string {
  if (failureText !== undefined) return "ui-stream-chunk";
  return pipeFailed ? "stream-pipe" : "finish-reason-fallback";
}
