import { expect, it, vi } from "vitest";
import { promiseRace } from "./promise-race.ts";

it("gives the first result or error, also of a promise that was settled before", async () => {
  const late = Promise.withResolvers<string>();
  const waits = promiseRace({ never: new Promise(() => {}), late: late.promise });
  late.resolve("result");
  const won = { key: "late", status: "fulfilled", result: "result" };
  expect(await waits).toEqual(won);
  expect(await promiseRace({ late: late.promise, other: Promise.resolve() })).toEqual(won);

  const failed = Promise.reject(new Error("refused"));
  await expect(promiseRace({ late: new Promise(() => {}), failed })).rejects.toThrow("refused");
});

it("adds only one callback to a promise that stays pending, however many races it loses", async () => {
  const pending = new Promise(() => {});
  const then = vi.spyOn(pending, "then");
  for (let race = 0; race < 3; race += 1) {
    await promiseRace({ pending, ping: Promise.resolve() });
  }
  expect(then).toHaveBeenCalledTimes(1);
});
