import { describe, expect, it, onTestFinished, vi } from "vitest";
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
  it.each(["", "await ask('nothing');"])(
    "ends a plugin that uses too much memory, whose first statement is: %s",
    async (before) => {
      const eater = `export default async (ask) => { ${before} const all = []; for (;;) all.push(Array(1e5).fill(1.5)); }`;
      await expect(run(eater, { nothing: { answer() {} } })).rejects.toThrow(
        "The plugin ran out of memory",
      );
    },
  );

  it.each([
    "new ArrayBuffer(64e6)",
    "new ArrayBuffer(0, { maxByteLength: 64e6 }).resize(64e6)",
    "new SharedArrayBuffer(0, { maxByteLength: 64e6 }).grow(64e6)",
    "new (new Uint8Array(1).buffer.constructor)(0, { maxByteLength: 64e6 }).resize(64e6)",
    "new (class extends ArrayBuffer {})(0, { maxByteLength: 64e6 }).resize(64e6)",
  ])("allows no buffer beyond its memory limit: %s", async (buffer) => {
    expect(await run("export default () => new Uint8Array(new ArrayBuffer(8)).length")).toBe(8);
    await expect(run(`export default () => { ${buffer} }`)).rejects.toThrow(
      /allocation failed|incompatible receiver/,
    );
  });

  it("ends the process when it uses more than 2 GB per run plus 1 GB", async () => {
    const kill = vi.spyOn(process, "kill").mockReturnValue(true);
    const size = vi.spyOn(process.memoryUsage, "rss").mockReturnValue(3_072 * 2 ** 20);
    vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => void vi.restoreAllMocks());
    const runUntil = (isOver: () => boolean) =>
      run("export default (ask) => ask('wait')", { wait: { answer: () => vi.waitUntil(isOver) } });
    await runUntil(() => size.mock.calls.length > 1);
    expect(kill).not.toHaveBeenCalled();
    size.mockReturnValue(3_073 * 2 ** 20);
    await runUntil(() => kill.mock.calls.length > 0);
  });

  it("refuses a source file so large that a list in it could crash the process", async () => {
    await expect(run(`[${",".repeat(2 ** 27)}]`)).rejects.toThrow("/plugin.mjs is too large");
  });

  it("accepts a thousand calls at once, but serves only a few of them at the same time", async () => {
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
