/*
 * Runs real child processes to check messages, ports, output, exit codes, fatal errors and
 * restrictions of helpers. The tests write their modules into one shared folder, and `start` runs
 * such a module as a helper of the test process; `afterEach` kills these helpers. Where the main
 * process itself must get a signal or die, `startMain` forks a stand-alone one, which starts the
 * helper or command in turn and answers over its own channel.
 */
import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, describe, expect, it, onTestFinished } from "vitest";
import { readFileIfPresent } from "../../base/read-file-if-present.ts";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import type { HelperOptions, HelperProcess, Port } from "../desktop.ts";
import { createPortPair } from "../ports.ts";
import { startHelper } from "./helper-process.ts";

/**
 * Made while the module loads, because the table of endings below already needs the path when the
 * tests are collected.
 */
const folder = mkdtempSync(join(tmpdir(), "kelto-helpers-"));
const running: HelperProcess[] = [];
afterEach(() => running.splice(0).forEach((helper) => helper.kill()));

/**
 * Gives each module its own file name, so that a main process and its helper can have scripts in
 * the same test.
 */
let scripts = 0;
/** Writes a module in which `parent` is the channel to the main process. */
function script(body: string): string {
  const file = join(folder, `${++scripts}.mjs`);
  const channel = new URL("../parent-channel.ts", import.meta.url);
  // The body may have imports of its own after these lines, since imports are hoisted. The call of
  // parentChannel() also makes the process end when its parent disconnects.
  const head = `import { parentChannel } from ${JSON.stringify(channel)};\nconst parent = parentChannel();\n`;
  writeFileSync(file, head + body);
  return file;
}

function start(body: string, options: Partial<HelperOptions> = {}) {
  // The options come last, so a test can replace the script or the environment.
  const helper = startHelper({ script: script(body), serviceName: "Test", env: {}, ...options });
  running.push(helper);
  const seen: unknown[] = [];
  const exited = new Promise<number>((resolve) => helper.on("exit", resolve));
  helper.on("fatalError", (error) => seen.push(error));
  return { helper, seen, exited, next: () => next(helper) };
}
/**
 * Resolves with one message and then stops listening. For a helper, the first listener starts the
 * delivery, and Node.js holds earlier messages back until then, so the first message cannot be
 * missed.
 */
const next = (from: HelperProcess | Port) =>
  new Promise<unknown>((resolve) => {
    const stop = from.on("message", (value) => {
      stop();
      resolve(value);
    });
  });

describe("a helper process", () => {
  it("gets exactly the environment it was given", async () => {
    // `process.env` is spread into a plain object. An inherited variable such as PATH would make
    // the comparison fail.
    const { next } = start(`parent.postMessage({ ...process.env });`, { env: { ONLY: "this" } });
    expect(await next()).toEqual({ ONLY: "this" });
  });

  it("exchanges records, dates, absent values and bytes", async () => {
    const { helper, next } = start(`parent.on("message", ({ data }) => parent.postMessage(data));`);
    // With the JSON serialization that `fork` uses by default, the date would arrive as a string
    // and `absent` would be missing.
    const value = [
      0,
      { at: new Date(5), none: null, absent: undefined, bytes: new Uint8Array(70_000) },
    ];
    helper.postMessage(value);
    expect(await next()).toStrictEqual(value);
  });

  it("uses several ports, which keep the order of messages and close at both ends", async () => {
    const { helper, next: nextMessage } = start(`
      parent.on("message", ({ data, ports: [port, other] }) => {
        port.on("message", (value) => (value === "end" ? port.close() : port.postMessage([data.kind, value])));
        port.start();
        other.on("close", () => parent.postMessage("other closed"));
      });`);
    const [port, given] = createPortPair();
    // The first pair is closed from the helper's side, this one from the side of the main process.
    const [other, alsoGiven] = createPortPair();
    port.postMessage(new Uint8Array([1, 2])); // sent before the helper gets the other end
    helper.postMessage({ kind: "bridge" }, [given, alsoGiven]);
    const heard: unknown[] = [];
    port.on("message", (value) => heard.push(value));
    const closed = new Promise<void>((resolve) => port.on("close", resolve));
    port.start();
    for (let count = 0; count < 100; count++) port.postMessage(count);
    // Sent after the numbers, so the helper closes its port only when it has answered all of them.
    port.postMessage("end");
    await closed;
    // 101 answers: the bytes, then 0 to 99. The "end" gets none.
    expect(heard).toEqual([new Uint8Array([1, 2]), ...Array(100).keys()].map((v) => ["bridge", v]));
    // The close passes from `other` to `alsoGiven`, whose relay tells the helper under the port's
    // number. The helper's relay then closes its own pair, which raises "close" there.
    other.close();
    expect(await nextMessage()).toBe("other closed");
  });

  it("is told that a port was already closed when it arrived", async () => {
    const { helper, next } = start(`
      parent.on("message", ({ ports: [port] }) => port.on("close", () => parent.postMessage("closed")));`);
    const [port, given] = createPortPair();
    // Waiting for this event makes sure that `given` has closed before the relay gets it. The
    // relay then learns of it only because `on("close")` calls a late listener in a microtask,
    // after the handover was sent.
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
    // 128 plus 9, the number of SIGKILL.
    expect(await exited).toBe(137);
    const [late, lateGiven] = createPortPair();
    const lateClosed = new Promise<void>((resolve) => late.on("close", resolve));
    // The helper has ended, so postMessage sends nothing and closes the given port at once, which
    // also closes `late`.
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
    // The lines are sorted because stdout and stderr are separate streams with no fixed order
    // between them. The empty string follows the last line break. The 501 messages are 500 numbers
    // and "last".
    expect([text.split("\n").sort(), messages]).toEqual([["", "err", "out"], 501]);
  });

  // An end by a signal counts as 128 plus its number, so SIGTERM, which is 15, gives 143. Node.js
  // itself exits with 1 when the script is missing.
  it.each([
    { ending: "a code", body: `process.exit(3)`, code: 3 },
    { ending: "a signal", body: `process.kill(process.pid, "SIGTERM")`, code: 143 },
    { ending: "a missing script", script: join(folder, "missing.mjs"), code: 1 },
  ])("reports an end by $ending", async ({ body = "", code, ...options }) => {
    expect(await start(body, options).exited).toBe(code);
  });

  it("reports a fatal error before its exit", async () => {
    // Fills a heap limited to 20 MB until Node.js aborts. The limit is in the helper's
    // environment, so it does not affect the test process.
    const { exited, seen } = start(
      `const kept = []; for (;;) kept.push(new Array(10_000).fill(1.5 * kept.length));`,
      { env: { NODE_OPTIONS: "--max-old-space-size=20" } },
    );
    // 128 plus 6, the number of SIGABRT.
    expect(await exited).toBe(134);
    // `seen` is complete here, because "fatalError" is raised before "exit". The location is the
    // rest of the line after "FATAL ERROR: ".
    expect(seen).toMatchObject([{ type: "FatalError", location: expect.stringMatching(/heap/) }]);
  });

  it("can neither write nor start programs when it runs untrusted scripts", async () => {
    // Each attempt gives its result or its error code as a string, so one message reports all
    // four, and a refusal does not end the script.
    const { next } = start(
      `import { writeFileSync, readFileSync } from "node:fs";
       import { spawnSync } from "node:child_process";
       const attempt = (act) => { try { return String(act()); } catch (error) { return error.code; } };
       parent.postMessage([
         attempt(() => writeFileSync(${JSON.stringify(join(folder, "written"))}, "")),
         attempt(() => typeof process.getBuiltinModule("node:sqlite")),
         attempt(() => spawnSync("true").status),
         attempt(() => readFileSync(${JSON.stringify(script(""))}).length > 0),
       ]);`,
      { runsUntrustedScripts: true },
    );
    // Only reading is allowed. The file that is read is never empty, since `script` puts its own
    // lines before the body.
    expect(await next()).toEqual(["ERR_ACCESS_DENIED", "undefined", "ERR_ACCESS_DENIED", "true"]);
  });

  it("opens no debugger at a signal, neither in the main process nor in a helper", async () => {
    // The helper signals its parent and itself, then waits half a second, so that a debugger would
    // have time to open. `url()` is undefined while there is none.
    const helper = script(`import { url } from "node:inspector";
      for (const pid of [process.ppid, process.pid]) process.kill(pid, "SIGUSR1");
      setTimeout(() => parent.postMessage(url() ?? "none"), 500);`);
    // A separate main process takes the signal in place of the test runner. It is forked without
    // `--disable-sigusr1`, so it depends on the listener that startHelper adds.
    const main = startMain(`import { url } from "node:inspector";
      const helper = startHelper({ script: ${JSON.stringify(helper)}, serviceName: "Test", env: {} });
      helper.on("message", (address) => parent.postMessage([address, url() ?? "none"]));`);
    expect((await once(main, "message"))[0]).toEqual(["none", "none"]);
  });
});

it.each([
  { child: "an idle helper", act: "setInterval(() => {}, 1000)" },
  { child: "a helper in a busy loop", act: "for (;;);" },
  { child: "a picker command", act: undefined },
])("$child ends when the main process is killed", async ({ act }) => {
  const place = temporaryFolder();
  const pidFile = join(place, "pid");
  // The shell writes its own process id, and `exec` keeps that id for the sleep. The path of sleep
  // is absolute because PATH will name only this folder.
  writeFileSync(join(place, "zenity"), `#!/bin/sh\necho $$ > ${pidFile}\nexec /bin/sleep 100`, {
    mode: 0o755,
  });
  // The id is written before `act`, since the busy loop never returns. That loop also keeps the
  // "disconnect" listener of the parent channel from running.
  const helper = script(`import { writeFileSync } from "node:fs";
    writeFileSync(${JSON.stringify(pidFile)}, String(process.pid)); ${act}`);
  const main = startMain(
    act === undefined
      ? `import { findPicker } from ${JSON.stringify(new URL("./pickers.ts", import.meta.url))};
         process.env.PATH = ${JSON.stringify(place)};
         findPicker()({ kind: "file", title: "", filters: [] });
         process.send("started");`
      : `startHelper({ script: ${JSON.stringify(helper)}, serviceName: "Test", env: {} });
         process.send("started");`,
  );
  await once(main, "message");
  // NaN while there is no file and 0 while it is empty, so polling for a number above 0 covers
  // both.
  const pid = () => Number(readFileIfPresent(pidFile));
  await expect.poll(pid).toBeGreaterThan(0);
  // Without this check, a process that had ended early would pass the test.
  expect(isRunning(pid())).toBe(true);
  // SIGKILL cannot be handled, so the main process gets no chance to end its children itself.
  main.kill("SIGKILL");
  await expect.poll(() => isRunning(pid())).toBe(false);
});

/** Starts a process that can start helpers, like the application's main process. */
function startMain(body: string): ChildProcess {
  const helpers = JSON.stringify(new URL("./helper-process.ts", import.meta.url));
  const main = fork(script(`import { startHelper } from ${helpers};\n${body}`));
  // Also ends the main process when a test fails halfway.
  onTestFinished(() => void main.kill("SIGKILL"));
  return main;
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 is not delivered. It only checks that the process exists, and throws if it does
    // not.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
