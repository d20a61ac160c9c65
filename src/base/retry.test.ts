import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { retry } from "./retry.ts";

const broken = new Error("The connection broke");
const OPTIONS = {
  isTransient: (error: unknown) => error === broken,
  attemptLimitMs: 10_000,
  limitMs: 60_000,
};

/** The time of each attempt, in seconds since the start. */
let attemptTimes: number[];
beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  attemptTimes = [];
});
const failing = (failure: unknown) => async () => {
  attemptTimes.push(Date.now() / 1_000);
  throw failure;
};
const outcome = async (work: Promise<unknown>) => {
  const ended = work.catch((error: unknown) => error);
  await vi.runAllTimersAsync();
  return ended;
};

it("retries with growing pauses until the time limit, and then throws the last error", async () => {
  expect(await outcome(retry(failing(broken), OPTIONS))).toBe(broken);
  expect(attemptTimes).toEqual([0, 1, 3, 7, 15, 30, 45, 60]);
});

it("does not retry after an error that is not transient", async () => {
  const refusal = new Error("No such table");
  expect(await outcome(retry(failing(refusal), OPTIONS))).toBe(refusal);
  expect(attemptTimes).toEqual([0]);
});

it("aborts an attempt that hangs, and tries again after the computer was asleep", async () => {
  const signals: AbortSignal[] = [];
  const repeated = retry(async (signal) => {
    signals.push(signal);
    if (signals.length === 1) vi.setSystemTime(8 * 3_600_000);
    return signals.length < 3 ? new Promise(() => {}) : "answer";
  }, OPTIONS);
  expect(await outcome(repeated)).toBe("answer");
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true, false]);
});

it("stops at once when it is cancelled, during a pause or an attempt", async () => {
  for (const step of [failing(broken), () => new Promise(() => {})]) {
    const cancel = new AbortController();
    const repeated = retry(step, { ...OPTIONS, signal: cancel.signal });
    setTimeout(() => cancel.abort("cancelled"), 500);
    expect(await outcome(repeated)).toBe("cancelled");
    expect(vi.getTimerCount()).toBe(0);
  }
});
