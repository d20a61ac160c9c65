import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { retry } from "./retry.ts";

const broken = new Error("The connection broke");
const REPEATS = {
  isTransient: (error: unknown) => error === broken,
  attemptLimitMs: 10_000,
  limitMs: 60_000,
};

/** The time of each attempt, in seconds since the start. */
let tries: number[];
beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  tries = [];
});
const failing = (failure: unknown) => async () => {
  tries.push(Date.now() / 1_000);
  throw failure;
};
const outcome = async (work: Promise<unknown>) => {
  const ended = work.catch((error: unknown) => error);
  await vi.runAllTimersAsync();
  return ended;
};

it("tries ever more slowly until the time is over, and then fails with the reason", async () => {
  expect(await outcome(retry(failing(broken), REPEATS))).toBe(broken);
  expect(tries).toEqual([0, 1, 3, 7, 15, 30, 45, 60]);
});

it("does not repeat what another try would not mend", async () => {
  const refusal = new Error("No such table");
  expect(await outcome(retry(failing(refusal), REPEATS))).toBe(refusal);
  expect(tries).toEqual([0]);
});

it("gives up a try that hangs, and after a sleep of the computer tries again", async () => {
  const signals: AbortSignal[] = [];
  const repeated = retry(async (signal) => {
    signals.push(signal);
    if (signals.length === 1) vi.setSystemTime(8 * 3_600_000);
    return signals.length < 3 ? new Promise(() => {}) : "answer";
  }, REPEATS);
  expect(await outcome(repeated)).toBe("answer");
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true, false]);
});

it("ends at once at a cancel, in a pause as well as in a try", async () => {
  for (const step of [failing(broken), () => new Promise(() => {})]) {
    const cancel = new AbortController();
    const repeated = retry(step, { ...REPEATS, signal: cancel.signal });
    setTimeout(() => cancel.abort("cancelled"), 500);
    expect(await outcome(repeated)).toBe("cancelled");
    expect(vi.getTimerCount()).toBe(0);
  }
});
