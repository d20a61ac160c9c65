/** Trying again what fails only for the moment: a connection that broke, a server that is away. */
import { addAbortListener } from "node:events";
import { unlessAborted } from "./unless-aborted.ts";

export interface RetryOptions {
  /** Whether the same step can succeed a little later. A try that takes too long always can. */
  readonly isTransient: (error: unknown) => boolean;
  /** So long one try may take. */
  readonly attemptLimitMs: number;
  /** After so long no other try follows. Only the time awake counts, and after a sleep there is another try. */
  readonly limitMs: number;
  /** Ends a pause or a try at once. */
  readonly signal?: AbortSignal | undefined;
  /** Awaited before each try. That time does not count. */
  readonly ready?: () => Promise<void>;
  readonly onRetry?: (error: unknown, pauseMs: number) => void;
}

const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 15_000;
/** A try that outlasts its own limit by more was interrupted by a sleep of the computer. */
const TIMER_DELAY_MS = 1_000;

/** Rejects with the last failure, or the signal's reason. The signal that a step gets ends that one try. */
export async function retry<T>(
  step: (signal: AbortSignal) => Promise<T>,
  { isTransient, attemptLimitMs, limitMs, signal, ready, onRetry }: RetryOptions,
): Promise<T> {
  let awakeMs = 0;
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
    if (ready !== undefined) await unlessAborted(signal, ready);
    const tooLate = new Error(`Not finished within ${attemptLimitMs} ms`);
    const startedAt = Date.now();
    try {
      return await inTime(step, attemptLimitMs, tooLate, signal);
    } catch (error) {
      const tookMs = Date.now() - startedAt;
      if (0 <= tookMs && tookMs <= attemptLimitMs + TIMER_DELAY_MS) awakeMs += tookMs;
      const isPast = signal?.aborted === true || awakeMs >= limitMs;
      if (isPast || (error !== tooLate && !isTransient(error))) throw error;
      onRetry?.(error, pauseMs);
    }
    await pause(pauseMs, signal);
    awakeMs += pauseMs;
  }
}

/** What an HTTP status says: the server, or one on the way to it, is only busy or away. */
export function isTransientStatus(status: number): boolean {
  return status >= 500 || status === 408 || status === 429;
}

async function inTime<T>(
  step: (signal: AbortSignal) => Promise<T>,
  limitMs: number,
  tooLate: Error,
  signal: AbortSignal | undefined,
): Promise<T> {
  const end = new AbortController();
  const timer = setTimeout(() => end.abort(tooLate), limitMs);
  using _listener = signal && addAbortListener(signal, () => end.abort(signal.reason));
  return await unlessAborted(end.signal, () => step(end.signal)).finally(() => clearTimeout(timer));
}

async function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  const over = Promise.withResolvers<void>();
  const timer = setTimeout(over.resolve, ms);
  await unlessAborted(signal, () => over.promise).finally(() => clearTimeout(timer));
}
