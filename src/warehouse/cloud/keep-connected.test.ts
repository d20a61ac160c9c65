import type { Zero } from "@rocicorp/zero";
import { expect, it, onTestFinished, vi } from "vitest";
import { keepConnected } from "./keep-connected.ts";

it("connects ever more slowly while the cloud refuses, and quickly again after a good minute", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let report = (_state: { name: string }) => {};
  const connect = vi.fn<() => Promise<void>>(async () => report({ name: "connected" }));
  const state = { subscribe: (listener: typeof report) => ((report = listener), () => {}) };
  const connection = { connect, state } as unknown as Zero["connection"];
  const stop = keepConnected(connection, async () => "fresh");
  const secondsAfter = async (name: string) => {
    const refusedAt = Date.now();
    report({ name });
    await vi.runAllTimersAsync();
    return (Date.now() - refusedAt) / 1000;
  };

  const waits = [];
  for (let refusal = 0; refusal < 7; refusal++) waits.push(await secondsAfter("error"));
  expect(waits).toEqual([1, 2, 4, 8, 16, 30, 30]);
  vi.advanceTimersByTime(60_001);
  expect(await secondsAfter("needs-auth")).toBe(1);
  expect(connect).toHaveBeenLastCalledWith({ auth: "fresh" });

  // Refused at once, again and again: the good minute was long ago and counts no more.
  connect.mockResolvedValue();
  report({ name: "connecting" });
  vi.advanceTimersByTime(60_001);
  expect([await secondsAfter("error"), await secondsAfter("error")]).toEqual([2, 4]);

  report({ name: "error" });
  stop();
  expect(vi.getTimerCount()).toBe(0);
});
