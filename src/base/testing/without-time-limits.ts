/** For tests that must not reach a time limit on a slow machine. */
import { vi } from "vitest";

/**
 * Runs the work while `setTimeout` is faked: timers that are set meanwhile never fire. Only those
 * without a delay do, because Effect goes on with them after many steps.
 */
export async function withoutTimeLimits<T>(work: () => Promise<T>): Promise<T> {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const faked = globalThis.setTimeout;
  const immediateOrNever = (run: () => void, ms?: number) =>
    ms ? faked(run, ms) : setImmediate(run);
  globalThis.setTimeout = immediateOrNever as typeof setTimeout;
  try {
    return await work();
  } finally {
    globalThis.setTimeout = faked;
    vi.useRealTimers();
  }
}
