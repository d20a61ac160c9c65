import type { Zero } from "@rocicorp/zero";
import { expect, it, onTestFinished, vi } from "vitest";
import { keepConnected } from "./keep-connected.ts";
import { OutageLog } from "./outage-log.ts";

it("reconnects after growing pauses, which are short again after a stable minute", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks());
  let report = (_state: { name: string }) => {};
  const connect = vi.fn<() => Promise<void>>(async () => report({ name: "connected" }));
  const state = { subscribe: (listener: typeof report) => ((report = listener), () => {}) };
  const connection = { connect, state } as unknown as Zero["connection"];
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const info = vi.spyOn(console, "info").mockReturnValue();
  const stop = keepConnected(connection, async () => "fresh", new OutageLog());
  const secondsAfter = async (name: string) => {
    const refusedAt = Date.now();
    report({ name });
    await vi.runAllTimersAsync();
    return (Date.now() - refusedAt) / 1000;
  };

  const waits = [];
  for (let refusal = 0; refusal < 7; refusal++) waits.push(await secondsAfter("error"));
  expect(waits).toEqual([1, 2, 4, 8, 16, 30, 30]);
  expect([warn.mock.calls.length, info.mock.calls.length]).toEqual([1, 1]);
  vi.advanceTimersByTime(60_001);
  expect(await secondsAfter("needs-auth")).toBe(1);
  expect([warn.mock.calls.length, info.mock.calls.length]).toEqual([2, 2]);
  expect(connect).toHaveBeenLastCalledWith({ auth: "fresh" });

  // From here on, the client never connects. A minute without a connection is not a stable one, so
  // the pauses keep growing.
  connect.mockResolvedValue();
  report({ name: "connecting" });
  vi.advanceTimersByTime(60_001);
  expect([await secondsAfter("error"), await secondsAfter("error")]).toEqual([2, 4]);

  report({ name: "error" });
  stop();
  expect(vi.getTimerCount()).toBe(0);
});
