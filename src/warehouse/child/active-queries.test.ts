import { expect, it, onTestFinished, vi } from "vitest";
import { ActiveQueries } from "./active-queries.ts";

it("cancels the retry of a query whose cancel has failed on a broken connection", async () => {
  const queries = new ActiveQueries("Databricks");
  const { started } = queries.begin("r", false);
  started({ label: "first", cancel: () => Promise.reject(new Error("socket hang up")) });
  await queries.cancel("r");
  const cancel = vi.fn<() => Promise<void>>(async () => {});
  started({ label: "second", cancel });
  await queries.cancel("r");
  expect(cancel).toHaveBeenCalledOnce();
});

it("confirms a cancel in time, even if the warehouse does not respond", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const queries = new ActiveQueries("Snowflake");
  const { started } = queries.begin("r", false);
  started({ label: "silent", cancel: () => new Promise(() => {}) });
  const answered = queries.cancel("r").then(() => Date.now());
  const startedAt = Date.now();
  await vi.advanceTimersByTimeAsync(5_000);
  expect((await answered) - startedAt).toBeLessThan(5_000);
});
