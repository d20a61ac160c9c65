import { expect, it, onTestFinished, vi } from "vitest";
import { ConnectionCache } from "./connection-cache.ts";

const MINUTE_MS = 60_000;

it("opens once for all who wait, forgets a failure, and closes what was idle for four hours", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const closed: string[] = [];
  const cache = new ConnectionCache<string>((connection) => void closed.push(connection));
  await expect(cache.open("a", () => Promise.reject(new Error("refused")))).rejects.toThrow(
    "refused",
  );
  const open = (key: string, connection: string) => cache.open(key, async () => connection);
  expect(await Promise.all([open("a", "first"), open("a", "second"), open("b", "used")])).toEqual([
    "first",
    "first",
    "used",
  ]);

  vi.advanceTimersByTime(240 * MINUTE_MS);
  expect([closed, cache.get("b")]).toEqual([[], "used"]);
  vi.advanceTimersByTime(MINUTE_MS);
  expect([closed, cache.get("a")]).toEqual([["first"], undefined]);
  vi.advanceTimersByTime(240 * MINUTE_MS);
  expect([closed, vi.getTimerCount()]).toEqual([["first", "used"], 0]);
});
