/** For tests that must not reach a time limit on a slow machine. */
import { vi } from "vitest";

/**
 * Runs the work while `setTimeout` is faked: timers that are set meanwhile never fire. Only those
 * without a delay do, because Effect goes on with them after many steps.
 */
export async function withoutTimeLimits<T>(work: () => Promise<T>): Promise<T> {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const faked = globalThis.setTimeout;
  // If a test has already faked something else, such as `Date`, these are real timers, and can fire.
  const immediateOrNever = (run: (...given: unknown[]) => void, ms?: number, ...given: unknown[]) =>
    ms ? faked(run, ms, ...given) : setImmediate(run, ...given);
  globalThis.setTimeout = immediateOrNever as typeof setTimeout;
  try {
    return await work();
  } finally {
    globalThis.setTimeout = faked;
    vi.useRealTimers();
  }
}
