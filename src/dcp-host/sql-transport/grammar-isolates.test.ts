import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { openGrammarCheck } from "./grammar-isolates.ts";

/** A fake grammar, whose verdict is the number of texts that its isolate has checked so far. */
const GRAMMARS = `let seen = 0;
  var grammars = { judgeByGrammar(kind, text) { while (text === "endless"); return ++seen; } }`;

function execution() {
  const script = join(temporaryFolder(), "grammars.js");
  writeFileSync(script, GRAMMARS);
  const end = new AbortController();
  const ask = openGrammarCheck(end.signal, script);
  return { ask: (text: string) => ask("trino", text), end: () => end.abort() };
}

beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

describe("the isolates of the SQL grammars", () => {
  it("shares one isolate between all runs while the checks are quick", async () => {
    const seen = await Promise.all([execution().ask("a"), execution().ask("b")]);
    expect(seen[1]).toBe(Number(seen[0]) + 1);
  });

  it("disposes of the isolate after five idle minutes", async () => {
    await execution().ask("a");
    await vi.advanceTimersByTimeAsync(5 * 60_000);
    expect(await execution().ask("b")).toBe(1);
  });

  it("does not let an endless check delay other runs, and ends it at the time limit", async () => {
    const endless = execution().ask("endless");
    const other = execution().ask("a");
    await vi.advanceTimersByTimeAsync(1_000);
    expect(await other).toBe(1);
    await vi.advanceTimersByTimeAsync(59_000);
    expect([await endless, await execution().ask("b")]).toEqual([undefined, 2]);
  });

  it("ends a check when its run ends", async () => {
    const { ask, end } = execution();
    const verdicts = Promise.allSettled([ask("endless"), ask("endless")]);
    await vi.advanceTimersByTimeAsync(0);
    end();
    expect(await verdicts).toMatchObject([
      { value: undefined },
      { reason: { name: "AbortError" } },
    ]);
  });
});
