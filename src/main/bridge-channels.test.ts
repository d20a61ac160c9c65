/*
 * Exercises the bridge channels through a scripted page: code-indexing runs, the font size,
 * notifications, restarting, and small queries. State that outlives a request is checked in the
 * files of the user data folder, which some tests also fill beforehand with damaged content. Each
 * test starts with a new desktop and shell and with the clock at the same date. The agent server
 * is a stand-alone object whose saving of streaming turns fails, which only matters for the
 * restart.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../platform/testing/scripted-desktop.ts";
import type { ScriptedPage } from "../platform/testing/scripted-page.ts";
import { registerBridgeChannels } from "./bridge-channels.ts";
import type { ShellState } from "./shell-state.ts";
import { createTestShell } from "./testing/scripted-shell.ts";

let desktop: ScriptedDesktop;
let page: ScriptedPage;
let shell: ShellState;
/**
 * Collects the timeout of each flush. It is shared by the whole file and not emptied between
 * tests.
 */
const flushes: number[] = [];
beforeEach(async () => {
  // Only Date is faked, so timers keep running and awaited work can finish.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.UTC(2026, 0, 5) });
  desktop = createScriptedDesktop();
  shell = createTestShell(desktop, {
    loaders: {
      agentServer: async () => ({
        ensureStarted: async () => ({ baseUrl: "", authToken: "" }),
        stop: async () => {},
        // Reports one streaming turn, so that there is something to save before a restart.
        countStreamingTurns: () => 1,
        flushStreamingTurns: async (timeoutMs) => {
          flushes.push(timeoutMs);
          // The failure comes after the timeout is recorded, so the restart test can see both that
          // saving was tried and that its error did not stop the restart.
          throw new Error("The disk is full");
        },
        testRuntime: async () => {},
        loadServer: () => Promise.reject(new Error("Not needed here")),
      }),
    },
  });
  registerBridgeChannels(shell);
  page = await desktop.openPage("https://app.example/");
  // The window exists only after the page is opened. Clicks on notifications look for it here.
  shell.mainWindow = desktop.windows.all[0];
});
afterEach(() => {
  desktop[Symbol.dispose]();
  vi.useRealTimers();
});
const stateFile = (name: string) => join(desktop.app.folders.userData, name);

describe("code-indexing runs", () => {
  const ask = (what: string, payload: object) =>
    page.bridge.invoke(`desktop:code-indexing-run-${what}`, payload);
  const registry = () => stateFile("code-indexing-runs.json");

  it("updates only the given fields of a code-indexing run, and lists that run first", async () => {
    await ask("mark-started", { runKey: "a", agentId: "agent" });
    await ask("mark-started", { runKey: "b" });
    // A day later, so that a changed updatedAt can be told apart from startedAt.
    vi.setSystemTime(Date.UTC(2026, 0, 6));
    // Leaves out agentId, which must keep the value "agent" from the first call.
    await ask("mark-accepted", { runKey: "a", flowId: "flow" });
    const [startedAt, updatedAt] = ["2026-01-05T00:00:00.000Z", "2026-01-06T00:00:00.000Z"];
    const a = { runKey: "a", status: "accepted", agentId: "agent", flowId: "flow" };
    const b = { runKey: "b", status: "started", agentId: null, flowId: null };
    // Run a comes first although b was started later, because a was updated last. Run b keeps its
    // first date in both fields.
    const runs = [
      { ...a, startedAt, updatedAt },
      { ...b, startedAt, updatedAt: startedAt },
    ];
    // Compares the exact text, so the indentation of two spaces and the order of the fields are
    // part of the file's format.
    expect(readFileSync(registry(), "utf8")).toBe(JSON.stringify({ runs }, null, 2));
    expect(await ask("get", { runKey: "b" })).toEqual(runs[1]);
    await ask("clear", { runKey: "b" });
    expect(await ask("get", { runKey: "b" })).toBeNull();
  });

  // Empty texts are valid here and must not turn into null. Only an empty run key makes the file
  // invalid, as a later test shows.
  it("reads a code-indexing run whose agent and flow are empty texts", async () => {
    const run = {
      runKey: "a",
      status: "started",
      agentId: "",
      flowId: "",
      startedAt: "t",
      updatedAt: "t",
    };
    writeFileSync(registry(), JSON.stringify({ runs: [run] }));
    expect(await ask("get", { runKey: "a" })).toEqual(run);
  });

  // The file holds the whole list, so updates that read it at the same time and then wrote it back
  // would overwrite each other's runs.
  it("saves all 20 code-indexing runs that are updated at the same time", async () => {
    const keys = Array.from({ length: 20 }, (_, index) => `run ${index}`);
    await Promise.all(keys.map((runKey) => ask("mark-started", { runKey })));
    const found = await Promise.all(keys.map((runKey) => ask("get", { runKey })));
    expect(found).not.toContain(null);
  });

  // Only text that cannot be parsed is logged. JSON of the wrong shape counts as empty without a
  // warning.
  it.each([
    { what: "broken JSON", content: '{"runs": [', isLogged: true },
    { what: "no list of runs", content: "null", isLogged: false },
    { what: "an empty run key", content: '{"runs": [{"runKey": ""}]}', isLogged: false },
  ])(
    "treats an invalid file of code-indexing runs as empty, and leaves it as it is: $what",
    async ({ content, isLogged }) => {
      // Clears calls left by an earlier case, which would otherwise count as a warning in this
      // one.
      const warn = vi.spyOn(console, "warn").mockReset();
      writeFileSync(registry(), content);
      expect(await ask("get", { runKey: "a" })).toBeNull();
      // Clearing a run that is not found must not write an empty list over the damaged file.
      await ask("clear", { runKey: "a" });
      expect(readFileSync(registry(), "utf8")).toBe(content);
      expect(warn.mock.calls.length > 0).toBe(isLogged);
    },
  );
});

describe("the default font size", () => {
  const get = () => page.bridge.invoke("desktop:font-size-pref-get");

  it("saves a new default font size for later windows, and leaves the open window as it is", async () => {
    // Stands for the size the open window was created with. It differs from the saved size, so the
    // answer must keep the two apart.
    shell.appliedFontSize = 16;
    await page.bridge.invoke("desktop:font-size-pref-set", { defaultFontSize: 20 });
    expect(await get()).toEqual({ defaultFontSize: 20, appliedDefaultFontSize: 16 });
    await expect(
      page.bridge.invoke("desktop:font-size-pref-set", { defaultFontSize: 17 }),
    ).rejects.toThrow("Expected 16, actual 17");
    // The rejected 17 has not replaced the 20 saved before it.
    expect(readFileSync(stateFile("desktop-font-size-pref"), "utf8")).toBe("20");
  });

  // Surrounding white space is ignored. A number that is not an allowed size, or no number at all,
  // gives 16.
  it.each([
    { content: " 18\n", size: 18 },
    { content: "17", size: 16 },
    { content: "", size: 16 },
  ])(
    "reads the default font size as $size when its file holds '$content'",
    async ({ content, size }) => {
      writeFileSync(stateFile("desktop-font-size-pref"), content);
      // No size has been applied in this test, so the saved one is reported for both fields.
      expect(await get()).toEqual({ defaultFontSize: size, appliedDefaultFontSize: size });
    },
  );
});

describe("notifications", () => {
  const notify = (notice: object) => page.bridge.send("desktop:show-notification", notice);

  it("brings the window to the front on a click, and tells the page the notification's address", () => {
    // A missing body is sent as null and shown as an empty text.
    notify({ title: "Done", body: null, actionUrl: "/chats/1" });
    notify({ title: "Done", body: "All rows", actionUrl: null });
    const { notifications } = desktop.recorded;
    expect(notifications.map(({ title, body }) => [title, body])).toEqual([
      ["Done", ""],
      ["Done", "All rows"],
    ]);
    // Minimised first, so that the click has to bring the window back.
    desktop.windows.all[0]!.minimize();
    // This notification has no address, so the click focuses the window but sends the page
    // nothing.
    notifications[1]!.onClick();
    expect(desktop.windows.all[0]!.hasFocus).toBe(true);
    expect(page.received).toEqual([]);
    notifications[0]!.onClick();
    expect(page.received).toMatchObject([
      { channel: "desktop:notification-clicked", values: ["/chats/1"] },
    ]);
    // A notification can outlive its window, and a click on it must then do nothing harmful.
    shell.mainWindow = undefined;
    expect(notifications[0]!.onClick).not.toThrow();
  });

  it("shows no notification for an invalid payload", () => {
    // The first has an empty title. The second lacks body and actionUrl, which may be null but not
    // absent.
    notify({ title: "", body: null, actionUrl: null });
    notify({ title: "Done" });
    expect(desktop.recorded.notifications).toEqual([]);
  });
});

it("restarts without asking the user, even when streaming answers cannot be saved", async () => {
  // A sign-in link among the start arguments. It must be missing from the arguments of the
  // relaunch, while "--kept" stays.
  const link = `${shell.settings.urlScheme}://auth-callback?ticket=used`;
  const { argv } = process;
  process.argv = ["node", "main.js", link, "--kept"];
  // process.argv belongs to the whole test process, so it is put back even if an expectation
  // fails.
  onTestFinished(() => void (process.argv = argv));
  // Loads the service beforehand, so that the restart finds an agent server with a turn to save.
  await shell.services.agentServer.load();
  page.bridge.invoke("desktop:restart-app").catch(() => {}); // the process ends before it answers
  expect(await desktop.app.ended).toBe(0);
  // Saving was tried once, with a limit of 3000, and its error did not hold up the restart.
  expect([shell.isQuitting, flushes]).toEqual([true, [3000]]);
  expect(desktop.app.relaunchArguments).toEqual(["--kept"]);
});

it("reports that there is no badge, and where a developer's own web application runs", async () => {
  // The answer is false even for a valid count.
  expect(await page.bridge.invoke("desktop:set-app-badge-count", { count: 3 })).toBe(false);
  expect(await page.bridge.invoke("desktop:get-dev-frontend-origin")).toBe("http://localhost:5173");
});
