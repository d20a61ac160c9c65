import { expect, it, onTestFinished, vi } from "vitest";
import { createRespawnLimit } from "./respawn-limit.ts";

it("a helper process may restart three times within a minute, and again after that minute", () => {
  onTestFinished(() => void vi.useRealTimers());
  const assertAllowed = createRespawnLimit((count, seconds) => new Error(`${count} in ${seconds}`));
  const startAt = (timeMs: number) => () => {
    vi.setSystemTime(timeMs);
    assertAllowed();
  };
  for (const timeMs of [0, 1_000, 2_000, 3_000]) expect(startAt(timeMs)).not.toThrow();
  expect(startAt(4_000)).toThrow("3 in 60");
  expect(startAt(61_000)).toThrow("3 in 60");
  expect(startAt(61_001)).not.toThrow();
  expect(startAt(61_002)).toThrow("3 in 60");
});
