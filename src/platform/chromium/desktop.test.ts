/** Starts and ends applications with a real browser. Each application is a process of its own. */
import { fork, type ChildProcess } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { processesThatUse } from "../../../dev/testing/running-desktop.ts";

let home: string;
const running: ChildProcess[] = [];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "kelto-desktop-"));
});
afterEach(async () => {
  for (const application of running.splice(0)) application.kill("SIGKILL");
  await expect.poll(processesOfTest).toEqual([]);
  rmSync(home, { recursive: true, force: true, maxRetries: 20 });
});

/**
 * Starts an application that runs `body`, in which `desktop`, `app`, `tell` and `openWindow` are
 * defined.
 */
function start(body: string, ...args: readonly string[]) {
  const program = join(home, "program.mjs");
  const module = (name: string) => JSON.stringify(new URL(name, import.meta.url));
  writeFileSync(join(home, "bridge.js"), "");
  writeFileSync(
    program,
    `import { appendFileSync } from "node:fs";
    import { createChromiumDesktop } from ${module("./desktop.ts")};
    const home = ${JSON.stringify(home)};
    const installation = { applicationFolder: home, resourcesFolder: home, version: "1.0.0", isPackaged: false };
    const desktop = createChromiumDesktop({ ...installation, backgroundColor: "#0a0a0a" });
    const { app } = desktop;
    const tell = (...words) => process.send?.(words.join(" "));
    const openWindow = () => {
      const minimumSize = { width: 300, height: 200 };
      return desktop.windows.open({
        bounds: { width: 800, height: 600 }, minimumSize, backgroundColor: "#0a0a0a", titleBar: { hidden: false },
        defaultFontSize: 16, bridgeScript: home + "/bridge.js", pageArguments: [],
      });
    };
    app.setName("Kelto Test");
    ${body}`,
  );
  const { PATH } = process.env;
  const application = fork(program, args, {
    execArgv: [],
    silent: true,
    env: { PATH, HOME: home, XDG_RUNTIME_DIR: home },
  });
  running.push(application);
  const heard: string[] = [];
  application.on("message", (message) => heard.push(message as string));
  application.stderr?.on("data", (text) => heard.push(String(text)));
  const exited = new Promise((resolve) => application.on("exit", resolve));
  return { application, heard, exited, until: (message: string) => until(heard, message) };
}
const until = (heard: readonly string[], message: string) =>
  expect.poll(() => heard).toContain(message);

/** The processes that were started with the test's home folder, browsers and helpers included. */
const processesOfTest = () => processesThatUse(home);

const HELPER = `
  const script = home + "/helper.mjs";
  appendFileSync(script, "setInterval(() => {}, 1000); process.on('disconnect', () => process.exit()); process.send(1);");
  const helper = desktop.startHelper({ script, serviceName: "Test", env: { HOME: home } });
  helper.on("message", () => tell("helper runs"));`;

describe.runIf(process.platform === "linux")("an application", () => {
  it("can cancel either event of a quit and quit later, and leaves no process behind", async () => {
    const { heard, exited } = start(`
      let requests = 0;
      let quits = 0;
      app.on("quitRequested", (event) => {
        tell("requested");
        if (++requests === 1) { event.cancel(); setTimeout(() => app.quit()); }
      });
      app.on("allWindowsClosed", () => tell("all closed"));
      app.on("quitting", (event) => {
        tell("quitting with", desktop.windows.all.length, "windows");
        if (++quits === 1) { event.cancel(); setTimeout(() => app.quit()); }
      });
      app.claimSingleInstance();
      await app.whenReady();
      ${HELPER}
      const window = openWindow();
      window.on("closed", () => tell("window closed"));
      await window.page.load("data:text/html,hello");
      process.kill(process.pid, "SIGTERM");`);
    expect(await exited).toBe(0);
    await expect
      .poll(() => heard.filter((message) => message !== "helper runs"))
      .toEqual([
        "requested",
        "requested",
        "window closed",
        "quitting with 0 windows",
        "requested",
        "quitting with 0 windows",
      ]);
    await expect.poll(processesOfTest).toEqual([]);
  });

  it("is never ready when it quits while it starts", async () => {
    const { heard, exited } = start(`
      let finalizers;
      app.on("quitting", (event) => {
        if (finalizers) return;
        event.cancel();
        finalizers = setTimeout(() => app.quit(), 300); // time enough to be ready by mistake
      });
      app.claimSingleInstance();
      app.quit();
      await app.whenReady();
      console.error("ready");`);
    expect(await exited).toBe(0);
    expect(heard).toEqual([]);
  });

  it("leaves no process behind when it is killed, and can start again at once", async () => {
    const body = `
      app.claimSingleInstance();
      await app.whenReady();
      ${HELPER}
      await openWindow().page.load("data:text/html,hello");
      tell("loaded");`;
    const first = start(body);
    await first.until("helper runs");
    await first.until("loaded");
    expect(processesOfTest().length).toBeGreaterThan(2);
    first.application.kill("SIGKILL");
    await first.exited;
    const second = start(body);
    await second.until("loaded");
    second.application.kill("SIGKILL");
    await expect.poll(processesOfTest).toEqual([]);
  });

  it("keeps running without a window, and gets the arguments of later launches", async () => {
    const body = `
      app.on("allWindowsClosed", () => tell("all closed"));
      app.on("secondLaunch", ({ args }) => {
        tell(args);
        if (args[0] === "stop") app.quit();
      });
      if (!app.claimSingleInstance()) app.quit();
      await app.whenReady();
      const window = openWindow();
      await window.page.load("data:text/html,hello");
      (await window.page.devTools).tell("Page.close");`;
    const first = start(body);
    await first.until("all closed");
    expect(await start(body, "kelto://link").exited).toBe(0);
    await first.until("kelto://link");
    expect(await start(body, "stop").exited).toBe(0);
    expect(await first.exited).toBe(0);
  });

  it("lets a launch that comes during its quit become the application", async () => {
    const body = `
      tell("claims");
      const isHolder = app.claimSingleInstance();
      tell(isHolder ? "starts" : "hands over", ...process.argv.slice(2));
      app.on("quitting", (quit) => (quit.cancel(), tell("quitting")));
      process.on("message", () => app.exit(0));
      if (isHolder) await app.whenReady();
      app.quit();`;
    const first = start(body);
    await first.until("quitting");
    const second = start(body, "kelto://link");
    await second.until("claims");
    first.application.send("end");
    await second.until("quitting");
    expect(second.heard).toContain("starts kelto://link");
  });

  it("is a single instance again after a relaunch, and writes to the same terminal", async () => {
    const body = `
      const isHolder = app.claimSingleInstance();
      console.error(isHolder ? "starts" : "hands over");
      app.on("secondLaunch", () => app.quit());
      if (!isHolder) app.quit();
      await app.whenReady();
      console.error("ready");
      if (process.send) {
        app.relaunchAfterExit([]);
        app.exit(7);
      }`;
    const { heard, exited } = start(body);
    expect(await exited).toBe(7);
    await expect.poll(() => heard.join("")).toBe("starts\nready\nstarts\nready\n");
    // The relaunched application holds the lock, so this launch only passes its arguments on.
    expect(await start(body).exited).toBe(0);
    await expect.poll(processesOfTest).toEqual([]);
  });
});
