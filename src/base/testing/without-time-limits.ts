/** For a test about work that must finish first, however slow the machine is. */
import { vi } from "vitest";

/** No `setTimeout` of this process that is set while the work runs ever fires. */
export async function withoutTimeLimits<T>(work: () => Promise<T>): Promise<T> {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    return await work();
  } finally {
    vi.useRealTimers();
  }
}
