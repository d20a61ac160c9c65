/** Tests the bundled application from end to end, with a real browser. */
import {
  chmodSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { signInRoute } from "../../dev/product/sign-in.ts";
import {
  buildForTests,
  killProcessesThatUse,
  processesThatUse,
  startDesktop,
} from "../../dev/testing/running-desktop.ts";
import { copyBundle } from "../../dev/testing/shared-bundle.ts";
import { startTestProduct } from "../../dev/testing/test-product.ts";
import { startIntake } from "./testing/intake.ts";
import { readWindowState } from "./window/window-state.ts";

const product = await startTestProduct(signInRoute());
const { page, devEntryPort } = product;
const script = await buildForTests({ devEntryPort });

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "kelto-home-"));
  mkdirSync(join(home, "bin"));
  writeFileSync(join(home, "opened"), "");
  // This script replaces the system browser. It writes down each address that it should open.
  const note = `#!/bin/sh\necho "$1" >> '${home}/opened'\n`;
  writeFileSync(join(home, "bin/xdg-open"), note, { mode: 0o755 });
});
afterEach(async () => {
  killProcessesThatUse(home, dirname(script));
  await expect.poll(processes).toEqual([]);
  rmSync(home, { recursive: true, force: true, maxRetries: 20 });
});

/**
 * Starts the application as a user does, or as the system does for a link: with the link in `args`.
 */
const launch = (
  args: readonly string[] = [],
  env: Readonly<Record<string, string>> = {},
  program = script,
) => {
  const PATH = `${home}/bin:${process.env["PATH"]}`;
  return startDesktop({ script: program, home, args, env: { PATH, ...product.env, ...env } });
};
/** Ends the browser. The application sees the same when the user closes the window. */
const closeWindow = ({ process: { pid } }: ReturnType<typeof launch>) => {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, "utf8");
  const browser = processes().find(
    (found) =>
      children.split(" ").includes(String(found.pid)) &&
      found.words.join(" ").includes("--remote-debugging-pipe"),
  );
  process.kill(browser!.pid);
};
const processes = () => processesThatUse(home, dirname(script));
const opened = () => readFileSync(join(home, "opened"), "utf8").split("\n").filter(Boolean);
const userData = () => globSync(join(home, ".config/Kelto*"))[0]!;
const navigationLog = () => readFileSync(join(userData(), "desktop-navigation.log"), "utf8");
const mainLog = () => readFileSync(join(userData(), "logs/main.log"), "utf8");
const rememberedSize = () => {
  const { bounds } = readWindowState(join(userData(), "window-state.json"));
  return [bounds?.width, bounds?.height];
};
const shownPath = () => page.run(() => location.pathname);
/**
 * The paths of all pages loaded so far, from the log. `page.run` cannot ask for them, because its
 * task is lost while a page is being left.
 */
const shownPaths = () =>
  [...navigationLog().matchAll(/"did-navigate",.*?"pathname":"([^"]*)"/g)].map(([, path]) => path);

describe.runIf(process.platform === "linux")("the application", () => {
  it("reopens the last page at the last window size, and leaves no process behind", async () => {
    const first = launch();
    const sizeOf = () => [outerWidth, outerHeight];
    const newSize = [1024, 768]; // the smallest size: larger ones do not fit on a headless screen
    expect(await page.run(sizeOf)).not.toEqual(newSize);
    await page.run((_desktop, [width, height]) => window.resizeTo(width!, height!), newSize);
    await expect.poll(rememberedSize).toEqual(newSize);
    await page.leave(() => location.assign("/reports"));
    await expect.poll(shownPaths).toEqual(["/", "/reports"]);
    closeWindow(first);
    expect(await first.exited).toBe(0);
    await expect.poll(processes).toEqual([]);

    launch();
    expect(await shownPath()).toBe("/reports");
    await expect.poll(() => page.run(sizeOf)).toEqual(newSize);
  });

  it("signs the user in through the system browser, and opens the pages of links", async () => {
    launch();
    const callback = await page.run((desktop) => desktop.defaultCallbackUrl);
    const isShown = () => document.querySelector("#sign-in") !== null;
    await expect.poll(() => page.run(isShown)).toBe(true);
    await page.run(() => document.querySelector<HTMLElement>("#sign-in")!.click());
    await expect.poll(opened).toHaveLength(1);
    const signInPage = await (await fetch(opened()[0]!)).text();
    const link = /href="(halvex[^"]*)"/.exec(signInPage)![1]!.replaceAll("&amp;", "&");

    expect(await launch([link]).exited).toBe(0);
    await expect.poll(shownPaths).toEqual(["/", "/"]);
    const person = () => document.querySelector("#person")?.textContent;
    await expect.poll(() => page.run(person)).toContain("Signed in as Ada");

    await launch([`${callback}?version=1&ticket=s3cret`]).exited;
    await expect.poll(navigationLog).toMatch(/did-navigate.*desktop_recovery/);
    await launch([callback.replace("auth-callback", "chat/a-1?token=s3cret")]).exited;
    await expect.poll(shownPaths).toEqual(["/", "/", "/desktop-auth", "/chat/a-1"]);
    const ticket = new URL(link).searchParams.get("ticket")!;
    expect(mainLog() + navigationLog()).not.toMatch(new RegExp(`${ticket}|s3cret`));
  });

  it("asks before quitting while an answer streams, even though the window is already closed", async () => {
    // Uses the real window and shut-down. The agent server is a fake that always streams, and the
    // dialogs get prepared answers.
    const source = (path: string) => JSON.stringify(new URL(path, import.meta.url));
    const program = join(home, "program.mjs");
    writeFileSync(
      program,
      `globalThis.KELTO_BUILD_SETTINGS = { devEntryPort: ${devEntryPort} };
      const { createChromiumDesktop } = await import(${source("../platform/chromium/desktop.ts")});
      const { loadShell } = await import(${source("./shell.ts")});
      const { testLoaders } = await import(${source("./testing/test-loaders.ts")});
      const folders = { applicationFolder: ".", resourcesFolder: "." };
      const real = createChromiumDesktop({ ...folders, version: "1", isPackaged: false, backgroundColor: "#000" });
      const answers = [0, 1];
      const ask = async ({ message }) => (console.log(message), answers.shift());
      const desktop = Object.create(real, { dialogs: { value: { ask } } });
      const done = async () => {};
      const agentServer = async () => ({
        ensureStarted: done, stop: done, testRuntime: done, countStreamingTurns: () => 1,
        flushStreamingTurns: async () => console.log("answer saved"),
      });
      desktop.app.setName("Kelto Test");
      const mainScripts = ${JSON.stringify(dirname(script))};
      await loadShell({ desktop, loaders: testLoaders({ agentServer }), mainScripts, worktreeSlug: "test" });`,
    );
    const application = launch([], {}, program);
    await shownPath();
    // Wait for the agent server, which starts after the window. Without that server, the
    // application would quit without a question.
    await expect.poll(application.log).toContain("[startup] Kelto is running");
    closeWindow(application);
    await expect.poll(shownPaths).toEqual(["/", "/"]);
    expect(await shownPath()).toBe("/");
    expect(application.log()).not.toContain("answer saved");
    closeWindow(application);
    expect(await application.exited).toBe(0);
    await expect
      .poll(() => application.log().match(/Quit Kelto\?|answer saved/g))
      .toEqual(["Quit Kelto?", "Quit Kelto?", "answer saved"]);
  });

  it("lets pages fetch from other origins, but blocks foreign scripts and the camera", async () => {
    const other = createServer((request, response) => {
      response.writeHead(200, { "access-control-allow-origin": "*" });
      response.end(request.url === "/script.js" ? "window.isForeign = true" : "hello");
    }).listen(0, "127.0.0.1");
    launch();
    await shownPath();
    const { port } = other.address() as AddressInfo;
    const tried = await page.run(async (_desktop, origin) => {
      const load = (src: string) =>
        new Promise((resolve) => {
          const element = Object.assign(document.createElement("script"), { src });
          element.addEventListener("load", () => resolve("loaded"));
          element.addEventListener("error", () => resolve("blocked"));
          document.head.append(element);
        });
      const camera = navigator.mediaDevices.getUserMedia({ video: true });
      return {
        answer: await (await fetch(origin)).text(),
        foreign: await load(`${origin}/script.js`),
        own: await load("/page.js"),
        camera: await camera.then(String, () => "refused"),
      };
    }, `http://127.0.0.1:${port}`);
    other.close();
    expect(tried).toEqual({
      answer: "hello",
      foreign: "blocked",
      own: "loaded",
      camera: "refused",
    });
    await expect.poll(mainLog).toContain("[security] denied permission request");
  });

  it("opens each address outside the product once in the system browser, and never a second window", async () => {
    launch();
    const follow = (href: string, target = "") =>
      page.run(
        (_desktop, attributes) => {
          const link = Object.assign(document.createElement("a"), attributes);
          document.body.appendChild(link).click();
        },
        { href, target },
      );
    await follow("file:///etc/passwd");
    await follow("zoommtg://kelto.example/join");
    await expect.poll(mainLog).toContain("[security] blocked main-frame navigation");

    const ways: Record<string, (url: string) => Promise<unknown>> = {
      "https://elsewhere.test/blank": (url) => follow(url, "_blank"),
      "https://elsewhere.test/same": follow,
      "mailto:hello@kelto.example": follow,
      "https://elsewhere.test/script": (url) =>
        page.run((_desktop, to) => location.assign(to), url),
      "https://elsewhere.test/window": async (url) =>
        expect(await page.run((_desktop, to) => window.open(to), url)).toBeNull(),
    };
    for (const [url, go] of Object.entries(ways)) {
      await go(url);
      // Wait for each address: a new navigation cancels one that is still under way.
      await expect.poll(opened).toContain(url);
    }
    expect(await shownPath()).toBe("/");
    expect(opened()).toEqual(Object.keys(ways));
  });

  it("sends no secrets to crash reports and analytics, and does not wait for their servers", async () => {
    await using intake = await startIntake(0);
    const received = () => intake.requests.map(({ body }) => body).join();
    const packaged = await copyBundle(
      {
        isPackaged: true,
        crashReportDsn: intake.crashReportDsn,
        analyticsCaptureUrl: `${intake.origin}/capture/`,
        analyticsWriteKey: "key",
      },
      join(dirname(script), "packaged/dist/desktop/main"),
    );
    const link = "halvex://auth-callback?version=1&action=sign-in&ticket=s3cret";
    const { log } = launch([link], {}, packaged);
    // The product's site does not exist here, so the sign-in fails half-way.
    await expect.poll(log).toContain("[nav] did-fail-load");
    await launch([link.replace("version=1", "version=2")], {}, packaged).exited;
    const expected = ["desktop_auth_callback_consumed", "deep-link-callback-validation-failed"];
    await expect.poll(() => expected.every((name) => received().includes(name))).toBe(true);
    expect(received() + log() + mainLog() + navigationLog()).not.toContain("s3cret");
  });

  it("starts with defaults when all its files are damaged, and keeps other users out", async () => {
    const first = launch();
    await shownPath();
    first.process.kill("SIGINT");
    expect(await first.exited).toBe(130);
    expect(existsSync(join(userData(), "dev-hot-restart-marker.json"))).toBe(true);
    await expect.poll(processes).toEqual([]); // or `page.run` could still reach the old page

    for (const file of globSync(join(userData(), "*.json"))) writeFileSync(file, '{"bounds":[');
    chmodSync(userData(), 0o755); // as after a backup was restored without permissions
    launch();
    expect(await shownPath()).toBe("/");
    expect(statSync(userData()).mode & 0o777).toBe(0o700);
  });

  it("starts even when its data folder cannot be written", async () => {
    const notFolder = join(home, "opened");
    const desktop = launch([], { XDG_CONFIG_HOME: notFolder, TMPDIR: home });
    expect(await shownPath()).toBe("/");
    await expect
      .poll(desktop.log)
      .toContain("What the application remembers goes to a temporary folder");
    // The data must lie in the `kelto-*` folder, which the sandbox hides from Pi's commands.
    const folders = () => globSync("kelto-*/desktop-*", { cwd: home });
    expect(folders()).toHaveLength(1);
    desktop.process.kill("SIGKILL");
    await expect.poll(folders).toEqual([]); // must not stay: the folder contained sign-ins
  });

  it("keeps a page's local storage in a folder whose name the user's locale cannot encode", async () => {
    const settings = join(home, "Zoë");
    launch([], { XDG_CONFIG_HOME: settings, LC_ALL: "C" });
    await page.run(() => localStorage.setItem("name", "value"));
    const stores = () => globSync("*/browser/Default/Local Storage/*/CURRENT", { cwd: settings });
    await expect.poll(stores).toHaveLength(1);
  });

  it("shows and logs the reason when it cannot start", async () => {
    const notice = `#!/bin/sh\necho "$@" >> '${home}/opened'\n`;
    writeFileSync(join(home, "bin/zenity"), notice, { mode: 0o755 });
    expect(await launch([], { KELTO_BROWSER: "/nowhere" }).exited).toBe(1);
    await expect.poll(() => opened().join()).toMatch(/could not start.*KELTO_BROWSER names/);
    expect(mainLog()).toContain("[desktop-bootstrap] Main process failed during startup");
  });
});
