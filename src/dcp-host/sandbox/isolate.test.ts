import { describe, expect, it } from "vitest";
import { runInIsolate, type Service } from "./isolate.ts";

const run = (text: string, services: Record<string, Service> = {}) =>
  runInIsolate({
    entry: { path: "/plugin.mjs", text },
    openImport: () => expect.unreachable(),
    services,
    program: (tools, plugin) => plugin.default(tools.ask),
    memoryLimitMb: 32,
  });

describe("an isolate", () => {
  it.each(["", "await ask('nothing');"])("ends when its plugin eats memory: %s", async (before) => {
    const eater = `export default async (ask) => { ${before} const all = []; for (;;) all.push(Array(1e5).fill(1.5)); }`;
    await expect(run(eater, { nothing: { answer() {} } })).rejects.toThrow(
      "The plugin ran out of memory",
    );
  });

  it("refuses a file that could spell out too long a list", async () => {
    await expect(run(`[${",".repeat(2 ** 27)}]`)).rejects.toThrow("/plugin.mjs is too large");
  });

  it("takes a thousand calls at once, and serves a few of them at a time", async () => {
    let [running, most] = [0, 0];
    const answer = async () => {
      most = Math.max(most, ++running);
      await new Promise(setImmediate);
      running -= 1;
    };
    const flood = `export default async (ask) => {
      const outcomes = await Promise.allSettled(Array.from({ length: 1001 }, () => ask("slow")));
      return outcomes.flatMap(({ reason }) => reason?.message ?? []);
    }`;
    expect(await run(flood, { slow: { answer, atOnce: 4 } })).toEqual(["Too many calls at once"]);
    expect(most).toBeLessThanOrEqual(4);
  });
});
