import { expect, it, onTestFinished, vi } from "vitest";
import { ConnectionCache } from "./connection-cache.ts";

const MINUTE_MS = 60_000;

it("shares a connection between concurrent callers, and closes it when it is idle", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks());
  const closed: string[] = [];
  const broken = new Set<string>();
  const cache = new ConnectionCache<{ readonly name: string }>({
    logTag: "[test]",
    close: ({ name }) => void closed.push(name),
    isUsable: async ({ name }, idleMs) => idleMs < MINUTE_MS || !broken.has(name),
  });
  const acquire = (key: string, name: string) => cache.acquire(key, async () => ({ name }));

  await expect(cache.acquire("a", () => Promise.reject(new Error("refused")))).rejects.toThrow(
    "refused",
  );
  const [first, same, other] = await Promise.all([
    acquire("a", "first"),
    acquire("a", "second"),
    acquire("b", "busy"),
  ]);
  expect([same, other.name]).toEqual([first, "busy"]);

  // A dropped connection stays open while a caller still uses it.
  cache.drop("a");
  const next = await acquire("a", "next");
  cache.release(first);
  expect([next.name, closed]).toEqual(["next", []]);
  cache.release(same);
  expect(closed).toEqual(["first"]);

  broken.add("next");
  cache.release(next);
  expect((await acquire("a", "unneeded")).name).toBe("next");
  cache.release(next);
  vi.advanceTimersByTime(MINUTE_MS);
  const fresh = await acquire("a", "fresh");
  expect([fresh.name, closed]).toEqual(["fresh", ["first", "next"]]);

  cache.release(fresh);
  vi.advanceTimersByTime(241 * MINUTE_MS);
  expect(closed).toEqual(["first", "next", "fresh"]);
  cache.release(other);
  vi.advanceTimersByTime(241 * MINUTE_MS);
  expect([closed.at(-1), vi.getTimerCount()]).toEqual(["busy", 0]);
});
