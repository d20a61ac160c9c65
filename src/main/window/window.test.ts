import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { shouldExposeDesktopApi } from "../../contract/desktop-contract/pages-with-api.ts";
import {
  createScriptedDesktop,
  type ScriptedDesktop,
} from "../../platform/testing/scripted-desktop.ts";
import type { ShellState } from "../shell-state.ts";
import { createTestShell, readNavigationLog } from "../testing/scripted-shell.ts";
import { beginOrgSwitchWindow, loadPage } from "./window-navigation.ts";
import { readWindowState } from "./window-state.ts";
import { createMainWindow, showMainWindow } from "./window.ts";

const ENTRY = "https://auth.kelto.example/desktop";
const REPORTS = "https://team.kelto.example/reports";
const LOGIN = "https://team.kelto.example/login";

let desktop: ScriptedDesktop;
let shell: ShellState;
const logged: unknown[][] = [];

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date", "setTimeout", "clearTimeout"] });
  desktop = createScriptedDesktop({ isPackaged: true });
  shell = createTestShell(desktop);
  logged.length = 0;
  for (const level of ["log", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...line: unknown[]) => void logged.push(line));
  }
});
afterEach(() => {
  desktop[Symbol.dispose]();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const events = () => readNavigationLog(shell).map(({ event }) => event);
const remembered = () => readWindowState(shell.settings.windowStateFile);
const leaveOn = (lastUrl: string) =>
  writeFileSync(shell.settings.windowStateFile, JSON.stringify({ lastUrl }));

async function openWindow() {
  createMainWindow(shell);
  const window = desktop.windows.all[0]!;
  await settle();
  return window;
}
/** Waits a few turns of the event loop, which a scripted page needs for everything it does. */
const settle = async () => {
  for (let turn = 0; turn < 5; turn++) await new Promise((resolve) => setImmediate(resolve));
};

describe("the main window", () => {
  it("opens with default size and page first, and later as the user left it", async () => {
    const first = await openWindow();
    expect(first.options).toMatchObject({ bounds: { width: 1400, height: 900 } });
    expect(first.options.pageArguments).toContain("--desktop-callback-url=halvex://auth-callback");
    expect([first.page.url, first.isShown, first.hasFocus]).toEqual([ENTRY, true, true]);

    await first.page.navigate(REPORTS);
    first.place({ x: 5, width: 1500 });
    first.close();
    const bounds = { x: 5, y: 130, width: 1500, height: 900 };
    expect(JSON.parse(readFileSync(shell.settings.windowStateFile, "utf8"))).toEqual({
      bounds,
      lastUrl: REPORTS,
    });
    expect(shell.mainWindow).toBeUndefined();

    showMainWindow(shell);
    await settle();
    const second = desktop.windows.all[0]!;
    expect(second.options.bounds).toEqual(bounds);
    expect(second.page.url).toBe(REPORTS);
    showMainWindow(shell);
    expect(desktop.windows.all).toHaveLength(1);
  });

  it.each([
    ["not JSON", "{"],
    ["null", "null"],
    ["wrong types", '{"bounds":{"width":"1","height":900},"lastUrl":7}'],
    ["impossible sizes", '{"bounds":{"width":1e12,"height":0.5}}'],
  ])("opens with its defaults when the state file holds %s", async (_, content) => {
    writeFileSync(shell.settings.windowStateFile, content);
    const { options, page } = await openWindow();
    expect(options.bounds).toEqual({ width: 1400, height: 900 });
    expect(page.url).toBe(ENTRY);
  });

  it("opens even when no file can be written", async () => {
    rmSync(desktop.app.folders.userData, { recursive: true });
    writeFileSync(desktop.app.folders.userData, "");
    const window = await openWindow();
    window.place({ x: 1 });
    expect(window.page.url).toBe(ENTRY);
    expect(String(logged)).toContain("[desktop-navigation-log] failed to write log");
  });

  it("opens the page of a waiting link, but only once", async () => {
    leaveOn(REPORTS);
    shell.waitingDeepLink = "https://team.kelto.example/chat/a-1";
    const { page } = await openWindow();
    expect(page.url).toBe("https://team.kelto.example/chat/a-1");
    expect(shell.waitingDeepLink).toBeUndefined();
    expect(readNavigationLog(shell)[0]).toMatchObject({
      event: "startup-navigation-config",
      startupNavigationSource: "pending-deep-link",
    });
  });

  it("does not reopen a file such as a PDF, which has no way back into the product", async () => {
    const file = "https://team.kelto.example/files/q3.pdf";
    desktop.addresses.set(file, { contentType: "application/pdf" });
    leaveOn(file); // earlier versions stored such addresses
    const { page } = await openWindow();
    expect([page.url, remembered().lastUrl]).toEqual([ENTRY, undefined]);
    await page.navigate(REPORTS);
    await page.navigate(file);
    expect([page.url, remembered().lastUrl]).toEqual([file, REPORTS]);
  });

  it("loads the entry page if the last page is now a download, unless a link opens another page", async () => {
    desktop.addresses.set(REPORTS, { code: -3, description: "ERR_ABORTED" });
    leaveOn(REPORTS);
    const first = await openWindow();
    expect([first.page.url, remembered().lastUrl]).toEqual([ENTRY, undefined]);
    first.close();

    leaveOn(REPORTS);
    createMainWindow(shell);
    const second = desktop.windows.all[0]!;
    await loadPage(second, `${REPORTS}/2`, "");
    await settle();
    expect(second.page.url).toBe(`${REPORTS}/2`);
  });

  it("forgets a page whose server is gone", async () => {
    leaveOn(REPORTS);
    const failure = { code: -102, description: "ERR_CONNECTION_REFUSED" };
    desktop.addresses.set(REPORTS, failure);
    await openWindow();
    expect(remembered().lastUrl).toBeUndefined();
  });
});

describe("a page in the main window", () => {
  it("opens other sites in the system browser, and never opens a second window", async () => {
    const { page } = await openWindow();
    page.openWindow("https://elsewhere.test/a");
    expect(await page.navigate("https://elsewhere.test/b")).toBe(false);
    expect(await page.navigate("file:///etc/passwd")).toBe(false);
    page.openWindow("zoommtg://app.kelto.example/join");
    page.openWindow(REPORTS);
    await settle();
    expect(page.url).toBe(REPORTS);
    expect(desktop.windows.all).toHaveLength(1);
    expect(desktop.recorded.openedUrls).toEqual([
      "https://elsewhere.test/a",
      "https://elsewhere.test/b",
    ]);
    expect(await page.navigate("https://www.kelto.example/pricing")).toBe(false);
    await settle();
    expect(page.url).toBe(ENTRY);
  });

  it("loads the entry page after a crash, with longer pauses if it crashes again and again", async () => {
    const { page } = await openWindow();
    const loads = () => events().filter((event) => event === "did-navigate").length;
    await page.navigate(REPORTS);
    for (const pauseMs of [0, 1_000, 2_000]) {
      const before = loads();
      page.crash();
      await vi.advanceTimersByTimeAsync(Math.max(pauseMs - 1, 0));
      await settle();
      expect(loads()).toBe(pauseMs === 0 ? before + 1 : before);
      await vi.advanceTimersByTimeAsync(1);
      await settle();
      expect([loads(), page.url]).toEqual([before + 1, ENTRY]);
    }
  });

  it("reloads a hanging page if the user wants that, but not once it answers again", async () => {
    const { page } = await openWindow();
    await page.navigate(REPORTS);
    const goOn = page.becomeUnresponsive();
    expect(desktop.dialogs.shown).toMatchObject([{ message: "Kelto is not responding" }]);
    goOn();
    await settle();
    page.becomeUnresponsive();
    desktop.dialogs.answer(0);
    await settle();
    expect(page.url).toBe(REPORTS);
    page.becomeUnresponsive();
    desktop.dialogs.answer(1);
    await settle();
    expect(page.url).toBe(ENTRY);
  });

  it("tells the user once that no browser opens, and shows the address", async () => {
    const { page } = await openWindow();
    desktop.openAddress = () => Promise.reject(new Error("There is none"));
    for (let clicks = 0; clicks < 3; clicks += 1) {
      page.openWindow(LOGIN);
      await settle();
    }
    expect(desktop.dialogs.shown.map((dialog) => "detail" in dialog && dialog.detail)).toEqual([
      expect.stringContaining(LOGIN),
    ]);
  });

  it("says that the network intercepts the connection, and tries again with growing pauses", async () => {
    const { page } = await openWindow();
    const refused = { code: -202, description: "net::ERR_CERT", hasInvalidCertificate: true };
    for (const url of [ENTRY, REPORTS]) desktop.addresses.set(url, refused);
    await page.navigate(REPORTS);
    await settle();
    expect(decodeURIComponent(page.url)).toMatch(/^data:.*This network intercepts/s);
    expect(shouldExposeDesktopApi(page.url)).toBe(false);

    await vi.advanceTimersByTimeAsync(7_000); // tried after 1, 2 and 4 seconds
    desktop.addresses.clear();
    await vi.advanceTimersByTimeAsync(7_999);
    expect(page.url).toMatch(/^data:/);
    await vi.advanceTimersByTimeAsync(1);
    await settle();
    expect(page.url).toBe(ENTRY);
  });

  it("shows no marketing page right after a crash, and cancels the reload if another page opens", async () => {
    const { page } = await openWindow();
    page.crash();
    await settle();
    expect(await page.navigate("https://www.kelto.example/pricing")).toBe(false);
    await page.navigate(REPORTS);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(page.url).toBe(REPORTS);
  });

  it("shows our context menu for selected text and in text fields", async () => {
    const { page } = await openWindow();
    expect(page.askForContextMenu({ selectedText: " " })).toBe(false);
    expect(page.askForContextMenu({ selectedText: "a", can: { copy: true } })).toBe(true);
    expect(page.askForContextMenu({ isEditable: true })).toBe(true);
    expect(desktop.recorded.popUps[0]).toEqual([{ role: "copy", enabled: true }]);
    expect(desktop.recorded.popUps[1]).toHaveLength(8);
  });
});

describe("a redirect to a sign-in page", () => {
  it("allows one redirect to a sign-in after a launch; the next one loads the entry page", async () => {
    leaveOn(REPORTS);
    desktop.addresses.set(REPORTS, { redirectTo: LOGIN });
    createMainWindow(shell);
    // The redirect's host is compared with that of the page that the window is leaving.
    const { page } = desktop.windows.all[0]!;
    await settle();
    expect([page.url, shell.navigation?.phase]).toEqual([LOGIN, "handoff"]);
    expect(await page.navigate("https://team.kelto.example/sign-in/sso")).toBe(true);

    await page.navigate(REPORTS);
    await settle();
    expect([page.url, shell.navigation?.phase]).toEqual([ENTRY, "settled"]);
    expect(remembered().lastUrl).toBeUndefined();
    expect(events()).toContain("auth-redirect-recovered");
  });

  it("allows redirects to a sign-in from another host, and while the user switches organisations", async () => {
    const { page } = await openWindow();
    desktop.addresses.set(REPORTS, { redirectTo: LOGIN });
    await page.navigate(REPORTS);
    expect(page.url).toBe(LOGIN);
    beginOrgSwitchWindow(shell);
    await page.navigate(REPORTS);
    expect(page.url).toBe(LOGIN);
    vi.setSystemTime(Date.now() + 30_000);
    await page.navigate(REPORTS);
    await settle();
    expect(page.url).toBe(ENTRY);
    expect(events().filter((event) => String(event).startsWith("auth-redirect-allowed"))).toEqual([
      "auth-redirect-allowed-cross-subdomain",
      "auth-redirect-allowed-org-switch",
    ]);
  });

  it.each(["https://auth.kelto.example/login", "https://kelto.example/"])(
    "does not reload the entry page for ever when that redirects to %s",
    async (target) => {
      const { page } = await openWindow();
      desktop.addresses.set(ENTRY, { redirectTo: target });
      desktop.addresses.set("https://auth.kelto.example/x", { redirectTo: target });
      await page.navigate("https://auth.kelto.example/x");
      await settle();
      expect(page.url).toBe(target);
    },
  );
});

it("writes no ticket, token or cookie value into a log", async () => {
  const secret = "s3cret";
  const start = `https://auth.kelto.example/desktop-auth?ticket=${secret}#${secret}`;
  shell.waitingDeepLink = start;
  desktop.webSession.cookieJar = [{ name: "__session", value: secret }];
  const { page } = await openWindow();
  desktop.webSession.request({
    url: start,
    method: "GET",
    resourceType: "mainFrame",
    headers: { cookie: secret },
  });
  page.log(`[desktop-auth] {"message":"went to ${start}"}`, { source: start });
  page.log(`postAuthPath /a?ticket=${secret} at ${start}`, { level: "error" });
  page.openWindow(`zoommtg://x/?token=${secret}`);
  desktop.addresses.set(`${start}2`, { code: -105, description: "ERR_NAME_NOT_RESOLVED" });
  page.openWindow(`${start}2`);
  await page.navigate(`${start}2`);
  page.crash();
  await settle();
  expect(JSON.stringify(logged)).toContain("did-fail-load");
  expect(JSON.stringify(logged) + JSON.stringify(readNavigationLog(shell))).not.toContain(secret);
});
