import { fork } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, describe, expect, it } from "vitest";
import type { HelperOptions, HelperProcess, Port } from "../desktop.ts";
import { createPortPair } from "../ports.ts";
import { startHelper } from "./helper-process.ts";

const folder = mkdtempSync(join(tmpdir(), "kelto-helpers-"));
const running: HelperProcess[] = [];
afterEach(() => running.splice(0).forEach((helper) => helper.kill()));

let scripts = 0;
/** A module with the channel to the main process as `parent`. */
function script(body: string): string {
  const file = join(folder, `${++scripts}.mjs`);
  const channel = new URL("../parent-channel.ts", import.meta.url);
  const head = `import { parentChannel } from ${JSON.stringify(channel)};\nconst parent = parentChannel();\n`;
  writeFileSync(file, head + body);
  return file;
}

function start(body: string, options: Partial<HelperOptions> = {}) {
  const helper = startHelper({ script: script(body), serviceName: "Test", env: {}, ...options });
  running.push(helper);
  const seen: unknown[] = [];
  const exited = new Promise<number>((resolve) => helper.on("exit", resolve));
  helper.on("fatalError", (error) => seen.push(error));
  return { helper, seen, exited, next: () => next(helper) };
}
const next = (from: HelperProcess | Port) =>
  new Promise<unknown>((resolve) => {
    const stop = from.on("message", (value) => {
      stop();
      resolve(value);
    });
  });

describe("a helper process", () => {
  it("gets exactly the environment it was given", async () => {
    const { next } = start(`parent.postMessage({ ...process.env });`, { env: { ONLY: "this" } });
    expect(await next()).toEqual({ ONLY: "this" });
  });

  it("exchanges records, dates, absent values and bytes", async () => {
    const { helper, next } = start(`parent.on("message", ({ data }) => parent.postMessage(data));`);
    const value = [
      0,
      { at: new Date(5), none: null, absent: undefined, bytes: new Uint8Array(70_000) },
    ];
    helper.postMessage(value);
    expect(await next()).toStrictEqual(value);
  });

  it("works with several ports, in order, and each end hears when the other closes", async () => {
    const { helper, next: nextMessage } = start(`
      parent.on("message", ({ data, ports: [port, other] }) => {
        port.on("message", (value) => (value === "end" ? port.close() : port.postMessage([data.kind, value])));
        port.start();
        other.on("close", () => parent.postMessage("other closed"));
      });`);
    const [port, given] = createPortPair();
    const [other, alsoGiven] = createPortPair();
    port.postMessage(new Uint8Array([1, 2])); // before it is handed over
    helper.postMessage({ kind: "bridge" }, [given, alsoGiven]);
    const heard: unknown[] = [];
    port.on("message", (value) => heard.push(value));
    const closed = new Promise<void>((resolve) => port.on("close", resolve));
    port.start();
    for (let count = 0; count < 100; count++) port.postMessage(count);
    port.postMessage("end");
    await closed;
    expect(heard).toEqual([new Uint8Array([1, 2]), ...Array(100).keys()].map((v) => ["bridge", v]));
    other.close();
    expect(await nextMessage()).toBe("other closed");
  });

  it("hears of the end of a port that was closed before it got it", async () => {
    const { helper, next } = start(`
      parent.on("message", ({ ports: [port] }) => port.on("close", () => parent.postMessage("closed")));`);
    const [port, given] = createPortPair();
    const closed = new Promise<void>((resolve) => given.on("close", resolve));
    port.close();
    await closed;
    helper.postMessage("take this", [given]);
    expect(await next()).toBe("closed");
  });

  it("closes its ports when it dies, and refuses new ones", async () => {
    const { helper, exited } = start(`parent.on("message", () => {});`);
    const [port, given] = createPortPair();
    const closed = new Promise<void>((resolve) => port.on("close", resolve));
    helper.postMessage("take this", [given]);
    helper.kill();
    await closed;
    expect(await exited).toBe(137);
    const [late, lateGiven] = createPortPair();
    const lateClosed = new Promise<void>((resolve) => late.on("close", resolve));
    helper.postMessage("and this", [lateGiven]);
    await lateClosed;
  });

  it("delivers output and last messages before its exit code", async () => {
    const { helper, exited } = start(`
      console.log("out");
      console.error("err");
      for (let i = 0; i < 500; i++) parent.postMessage(i);
      process.send("last", () => process.exit());`);
    let text = "";
    let messages = 0;
    helper.stdout?.on("data", (chunk) => (text += chunk));
    helper.stderr?.on("data", (chunk) => (text += chunk));
    helper.on("message", () => messages++);
    await exited;
    expect([text.split("\n").sort(), messages]).toEqual([["", "err", "out"], 501]);
  });

  it.each([
    { ending: "a code", body: `process.exit(3)`, code: 3 },
    { ending: "a signal", body: `process.kill(process.pid, "SIGTERM")`, code: 143 },
    { ending: "a missing script", script: join(folder, "missing.mjs"), code: 1 },
  ])("reports an end by $ending", async ({ body = "", code, ...options }) => {
    expect(await start(body, options).exited).toBe(code);
  });

  it("reports a fatal error before its exit", async () => {
    const { exited, seen } = start(
      `const kept = []; for (;;) kept.push(new Array(10_000).fill(1.5 * kept.length));`,
      { env: { NODE_OPTIONS: "--max-old-space-size=20" } },
    );
    expect(await exited).toBe(134);
    expect(seen).toMatchObject([{ type: "FatalError", location: expect.stringMatching(/heap/) }]);
  });

  it("can neither write nor start programs when it runs untrusted scripts", async () => {
    const { next } = start(
      `import { writeFileSync, readFileSync } from "node:fs";
       import { spawnSync } from "node:child_process";
       const attempt = (act) => { try { return String(act()); } catch (error) { return error.code; } };
       parent.postMessage([
         attempt(() => writeFileSync(${JSON.stringify(join(folder, "written"))}, "")),
         attempt(() => spawnSync("true").status),
         attempt(() => readFileSync(${JSON.stringify(script(""))}).length > 0),
       ]);`,
      { runsUntrustedScripts: true },
    );
    expect(await next()).toEqual(["ERR_ACCESS_DENIED", "ERR_ACCESS_DENIED", "true"]);
  });

  it("ends with the main process, however that ends", async () => {
    const helperScript = script(`parent.postMessage(process.pid); setInterval(() => {}, 1000);`);
    const main = script(`
      import { startHelper } from ${JSON.stringify(new URL("./helper-process.ts", import.meta.url))};
      const helper = startHelper({ script: ${JSON.stringify(helperScript)}, serviceName: "Test", env: {} });
      helper.on("message", (pid) => parent.postMessage(pid));`);
    const child = fork(main); // a plain one, as another program would start it
    const pid = await new Promise<number>((resolve) => child.on("message", resolve as never));
    expect(isRunning(pid)).toBe(true);
    child.kill("SIGKILL");
    await expect.poll(() => isRunning(pid)).toBe(false);
  });
});

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
