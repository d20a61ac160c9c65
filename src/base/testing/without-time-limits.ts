/** For tests that must not reach a time limit on a slow machine. */
import { vi } from "vitest";

/** Runs the work while `setTimeout` is faked: timers that are set meanwhile never fire. */
export async function withoutTimeLimits<T>(work: () => Promise<T>): Promise<T> {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    return await work();
  } finally {
    vi.useRealTimers();
  }
}
