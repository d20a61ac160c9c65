/**
 * Takes the posts of turns. The work on a post is a promise that nobody can cancel, so a turn runs once and
 * is saved, whenever its caller leaves.
 */
import { setMaxListeners } from "node:events";
import { Data } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { within } from "../../base/time-limit.ts";
import { unlessAborted } from "../../base/unless-aborted.ts";
import type { HeardQuestion, LocalAgentServerState } from "../runtimes/records.ts";
import type { LocalAgentStreamRequest } from "./request.ts";
import { parseAgentId } from "../cloud/agent-id.ts";
import { attachedRepositories } from "../context/attached-repositories.ts";
import { requestedSkillIds } from "../context/collect-context.ts";
import { selectRuntimeMode } from "../runtimes/keys.ts";
import { saveEndOfTurn, type TurnStatus } from "../cloud/cloud-saves.ts";
import { INTERRUPTED_BY_QUIT, LocalAgentQuitError, LocalAgentUserStopError } from "./failures.ts";
import { newestQuestion } from "./heard-question.ts";
import { prepareTurn } from "./prepare.ts";
import {
  contextOfRequest,
  decodeStreamRequest,
  existingDirectory,
  REGENERATE,
  resolveStreamId,
} from "./request.ts";
import { endStoppedTurn, type RunningTurn, runTurn } from "./run-turn.ts";
import { createSetupTimings } from "./setup-timings.ts";
import {
  dropEmptyStreamEntry,
  getOrCreateStreamEntry,
  readEntry,
  serveLocalStream,
} from "./stream-store.ts";
import { logCheckpoint, type ReceivedTurn, type TurnRuntimes } from "./turn.ts";

/** A turn failed before it had an answer. The cloud has been told. */
export class HandleStreamError extends Data.TaggedError("HandleStreamError")<{
  readonly cause: unknown;
}> {}

const MAX_REASON_LENGTH = 500;

export function createTurnHandler(runtimes: TurnRuntimes) {
  const { state } = runtimes;
  const quit = new AbortController();
  setMaxListeners(0, quit.signal); // one for each save that is repeated
  /** What ends the turns that are being prepared or answered, with their agent ids. */
  const underway = new Map<AbortController, string>();
  const unfinished = new Set<Promise<unknown>>();
  /** By agent id: which of the chat's turns with an answer came last, counted over all chats. */
  const newestTurns = new Map<string, number>();
  let turnCount = 0;

  function tracked<T>(work: Promise<T>): Promise<T> {
    const forget = () => unfinished.delete(work);
    unfinished.add(work);
    work.then(forget, forget);
    return work;
  }

  async function answer(body: unknown): Promise<ReadableStream<Uint8Array>> {
    const receivedAt = Date.now();
    const request = decodeStreamRequest(body);
    const streamId = resolveStreamId(request);
    logTraceContext(request, streamId);
    const question = newestQuestion(request.messages);
    const known = knownAnswer(state, request, streamId, question);
    if (known !== undefined) return known;
    quit.signal.throwIfAborted();

    const entry = getOrCreateStreamEntry(state, streamId, question);
    const context = request.localAgentContext;
    const setupTimings = createSetupTimings();
    const number = ++turnCount;
    const isNewest = () => newestTurns.get(context.agentId) === number;
    const becomeNewest = () =>
      void newestTurns.set(
        context.agentId,
        Math.max(number, newestTurns.get(context.agentId) ?? 0),
      );
    const turn = { state, request, context, streamId, entry, isNewest, receivedAt, setupTimings };
    const abortController = new AbortController();
    const { signal } = abortController;
    underway.set(abortController, context.agentId);
    const leave = () => underway.delete(abortController);
    try {
      const { saved, ended } = await unlessAborted(signal, () =>
        start(turn, signal, becomeNewest),
      ).catch((error: unknown) => {
        if (!(error instanceof LocalAgentUserStopError)) throw error;
        becomeNewest();
        return endStoppedTurn(turn, quit.signal);
      });
      void saved.then(leave);
      void tracked(ended);
      return readEntry(entry, saved);
    } catch (error) {
      leave();
      dropEmptyStreamEntry(state, streamId);
      throw error;
    }
  }

  /** After an abort nobody waits for it. The step under way is finished, and keeps its runtime so long. */
  async function start(
    turn: ReceivedTurn,
    signal: AbortSignal,
    becomeNewest: () => void,
  ): Promise<RunningTurn> {
    const { context, request } = turn;
    parseAgentId(context.agentId);
    const repositories = attachedRepositories(request.messages);
    const folder = await existingDirectory(repositories.find((each) => each.folder)?.folder);
    const skillIds = requestedSkillIds(request.messages);
    const runtime = await runtimes.runPromise(
      runtimes.ensureLocal(context, folder, selectRuntimeMode(), skillIds),
    );
    try {
      signal.throwIfAborted();
      logCheckpoint(turn, "runtime-ready");
      const cwd = folder ?? runtime.workDir;
      const prepared = await prepareTurn({ ...turn, runtime, folder, cwd }, runtimes, signal);
      signal.throwIfAborted();
      becomeNewest();
      return runTurn(prepared, signal, quit.signal);
    } finally {
      // In the tick in which the turn begins to count as streaming, so nobody sees the runtime idle.
      runtime.preparingTurns -= 1;
    }
  }

  return {
    /** The answer of a new turn, or of the one that has this stream id. Rejects with `HandleStreamError`. */
    handleStream: (body: unknown) =>
      tracked(answer(body).catch((cause: unknown) => preStreamFailure(body, cause))),

    /** Ends the agent's turns, also those that are still being prepared, and gives their number. */
    stopTurns(agentId: string): number {
      const stopped = [...underway].filter(
        ([{ signal }, ofAgent]) => ofAgent === agentId && !signal.aborted,
      );
      for (const [turn] of stopped) turn.abort(new LocalAgentUserStopError());
      return stopped.length;
    },

    /** Ends all turns, now and later, as interrupted by a quit, and waits this long for their last saves. */
    async interruptTurns(timeoutMs: number): Promise<void> {
      quit.abort(new LocalAgentQuitError());
      for (const turn of underway.keys()) turn.abort(quit.signal.reason);
      await within(timeoutMs, Promise.allSettled(unfinished)).catch(() => {});
    },
  };
}

function knownAnswer(
  state: LocalAgentServerState,
  { trigger }: LocalAgentStreamRequest,
  streamId: string,
  question: HeardQuestion,
): ReadableStream<Uint8Array> | undefined {
  const entry = state.localStreamStore.get(streamId);
  if (entry === undefined) return undefined;
  const isEdited = entry.question.words !== question.words;
  if (entry.isComplete && (trigger === REGENERATE || isEdited)) {
    const why = isEdited ? "an edited message" : "regenerate";
    console.log(`[LocalAgentServer] Clearing completed stream for ${why}`, streamId);
    state.localStreamStore.delete(streamId);
    return undefined;
  }
  const what = entry.isComplete ? "Replaying completed" : "Reconnecting to active";
  console.log(`[LocalAgentServer] ${what} stream via POST`, streamId);
  return serveLocalStream(entry, streamId);
}

async function preStreamFailure(body: unknown, cause: unknown): Promise<never> {
  const context = contextOfRequest(body);
  const status: TurnStatus =
    cause instanceof LocalAgentQuitError
      ? INTERRUPTED_BY_QUIT
      : { status: "failed", failureReason: errorMessage(cause).slice(0, MAX_REASON_LENGTH) };
  if (context !== undefined) {
    await saveEndOfTurn(context, status).catch((error: unknown) => {
      const message = errorMessage(error);
      console.error("[LocalAgentServer] Failed to mark agent failed on stream error:", message);
    });
  }
  throw new HandleStreamError({ cause });
}

function logTraceContext({ localAgentContext }: LocalAgentStreamRequest, streamId: string): void {
  const { agentId, flowId, traceparent } = localAgentContext;
  console.log("[LocalAgentServer] Local stream trace context", {
    agentId,
    turnId: streamId,
    streamId,
    flowId: flowId ?? null,
    hasTraceparent: Boolean(traceparent),
    traceId: traceparent?.split("-")[1] ?? null,
  });
}
