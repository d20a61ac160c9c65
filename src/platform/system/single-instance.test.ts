import { fork, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { otherInstanceStartedAt } from "./single-instance.ts";

let folder: string;
let program: string;
const running: ChildProcess[] = [];

beforeEach(() => {
  folder = temporaryFolder();
  program = join(folder, "program.mjs");
  const module = new URL("./single-instance.ts", import.meta.url);
  writeFileSync(
    program,
    `import { claimSingleInstance, stopAcceptingLaunches } from ${JSON.stringify(module)};
    const [waitMs, ...args] = process.argv.slice(2);
    if (args[0] === "patient") Date.now = () => 0; // so that it never stops waiting
    const onLaunch = (args) => process.send(args);
    const isHolder = claimSingleInstance({ folder: ${JSON.stringify(folder)}, args, waitMs: +waitMs, onLaunch });
    process.send(isHolder);
    if (!isHolder) process.exit();
    process.on("message", (order) => {
      if (order === "end") stopAcceptingLaunches();
      process.send(order);
      if (order === "hang") Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
    });`,
  );
});
afterEach(() => running.splice(0).forEach((process) => process.kill("SIGKILL")));

function launch(waitMs: number, ...args: string[]) {
  const process = fork(program, [String(waitMs), ...args], { execArgv: [] });
  running.push(process);
  const heard: unknown[] = [];
  process.on("message", (message) => heard.push(message));
  const isHolder = new Promise<boolean>((resolve) => process.once("message", resolve as never));
  const obey = (order: "end" | "hang") => {
    process.send(order);
    return once(process, "message");
  };
  return { process, heard, isHolder, obey };
}

describe("claimSingleInstance", () => {
  it("makes one launch the application, which gets the arguments of all others", async () => {
    const launches = Array.from({ length: 6 }, (_, index) => launch(0, `link ${index}`));
    const areHolders = await Promise.all(launches.map((one) => one.isHolder));
    expect(areHolders.filter(Boolean)).toHaveLength(1);
    const holder = launches[areHolders.indexOf(true)]!;
    const others = launches.flatMap((one, index) => (one === holder ? [] : [[`link ${index}`]]));
    await expect.poll(() => holder.heard.length).toBe(6);
    expect(holder.heard).toEqual(expect.arrayContaining(others));
  });

  it("frees the lock when the application is killed, and drops unread arguments", async () => {
    const first = launch(0);
    expect(await first.isHolder).toBe(true);
    await first.obey("hang");
    expect(await launch(0, "lost").isHolder).toBe(false);
    first.process.kill("SIGKILL");
    await once(first.process, "exit");
    const next = launch(0);
    expect(await next.isHolder).toBe(true);
    expect(await launch(0, "read").isHolder).toBe(false);
    await expect.poll(() => next.heard).toEqual([true, ["read"]]);
  });

  it("replaces an application that ends without taking the launch's arguments", async () => {
    const first = launch(0);
    await first.isHolder;
    await first.obey("hang");
    const second = launch(0, "patient");
    await expect.poll(() => readdirSync(join(folder, "launches"))).toHaveLength(1);
    first.process.kill("SIGKILL");
    expect(await second.isHolder).toBe(true);
  });

  it("makes one launch the application if several wait for the old one to end", async () => {
    const first = launch(0);
    await first.isHolder;
    await first.obey("end");
    const launches = [launch(0, "a"), launch(0, "b")];
    // Longer than a launch usually waits for the application.
    await new Promise((resolve) => setTimeout(resolve, 1_200));
    first.process.kill("SIGKILL");
    const areHolders = await Promise.all(launches.map((one) => one.isHolder));
    expect(areHolders.filter(Boolean)).toHaveLength(1);
    const [holder, other] = areHolders[0] ? [launches[0]!, "b"] : [launches[1]!, "a"];
    await expect.poll(() => holder.heard).toEqual([true, [other]]);
    expect(first.heard).toEqual([true, "end"]);
  });

  it("works although its files are damaged", async () => {
    writeFileSync(join(folder, "instance.lock"), "foreign content ".repeat(100));
    mkdirSync(join(folder, "launches/folder.json"), { recursive: true });
    for (const [index, text] of ["{", "null", '{"launchedAt":1e99,"args":[1]}'].entries()) {
      writeFileSync(join(folder, `launches/damaged ${index}.json`), text);
    }
    const first = launch(0);
    expect(await first.isHolder).toBe(true);
    expect(await launch(0, "read").isHolder).toBe(false);
    await expect.poll(() => first.heard).toEqual([true, ["read"]]);
    await expect.poll(() => readdirSync(join(folder, "launches"))).toEqual([]);
  });

  it("waits for the end of the application that it replaces", async () => {
    const first = launch(0);
    await first.isHolder;
    const replacement = launch(50_000);
    await new Promise((resolve) => replacement.process.once("spawn", resolve));
    first.process.kill("SIGKILL");
    expect(await replacement.isHolder).toBe(true);
  });

  it("tells whether the application runs, without notifying the application", async () => {
    expect(otherInstanceStartedAt(folder)).toBeUndefined();
    const before = Date.now();
    const first = launch(0);
    expect(await first.isHolder).toBe(true);
    expect(otherInstanceStartedAt(folder)).toBeGreaterThanOrEqual(before);
    expect(first.heard).toEqual([true]);
  });
});
