import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { DesktopUpdateState } from "../../contract/desktop-contract/updates.ts";
import { createScriptedDesktop } from "../../platform/testing/scripted-desktop.ts";
import { createScriptedUpdater } from "../../platform/testing/scripted-updater.ts";
import { disposeDesktopRpcServer, startDesktopRpcServer } from "../rpc-port/server.ts";
import type { AgentServer } from "../services.ts";
import type { ShellSettings } from "../shell-settings.ts";
import { createShellState } from "../shell-state.ts";
import { testLoaders } from "../testing/test-loaders.ts";
import { registerUpdateChannels } from "./update-channels.ts";
import { createDesktopUpdater } from "./updater-service.ts";

/** The phases of the update that were logged. */
const phases: string[] = [];
beforeEach(() => {
  phases.length = 0;
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockImplementation((text, payload) => {
    if (text === "[desktop-update] phase") phases.push(payload.phase);
  });
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await disposeDesktopRpcServer();
});

/**
 * Starts an application with a window, and with an updater that finds and downloads version 2.0.0.
 */
async function start({
  platform = "linux" as NodeJS.Platform,
  streamingTurns = 0,
  isStarted = true,
} = {}) {
  const updater = createScriptedUpdater({
    check: async () => updater.raise("available", { version: "2.0.0" }),
    download: async () => {
      updater.raise("progress", { percent: Number.NaN });
      updater.raise("downloaded", { version: "2.0.0" });
    },
  });
  const desktop = createScriptedDesktop({ updater });
  const steps: string[] = [];
  const agentServer: Partial<AgentServer> = {
    countStreamingTurns: () => streamingTurns,
    async flushStreamingTurns(timeoutMs) {
      steps.push(`flush within ${timeoutMs}, marker: ${existsSync(markerFile)}`);
    },
  };
  const settings = { platform } as ShellSettings;
  const shell = createShellState(
    { desktop, settings },
    testLoaders({
      agentServer: async () => agentServer as AgentServer,
      updater: createDesktopUpdater,
    }),
  );
  await shell.services.agentServer.load();
  registerUpdateChannels(shell);
  const page = await desktop.openPage("http://localhost:5173/");
  shell.mainWindow = desktop.windows.all[0];
  await startDesktopRpcServer({
    pageChannels: desktop.pageChannels,
    createPortPair: () => desktop.createPortPair(),
    getAllowedWebContentsId: () => page.id,
    services: {} as never,
  });
  const service = await shell.services.updater.load();
  if (isStarted) await service.start();
  const markerFile = join(desktop.app.folders.userData, "desktop-update-install.json");
  return {
    desktop,
    updater,
    shell,
    service,
    steps,
    ask: (request: string) => page.bridge.invoke(`desktop:${request}`),
    shown: () =>
      page.received
        .filter(({ channel }) => channel === "desktop:update-state")
        .map(({ values }) => (values[0] as DesktopUpdateState).status),
    marker: () => (existsSync(markerFile) ? readFileSync(markerFile, "utf8") : undefined),
  };
}
const loaded = { status: "downloaded", version: "2.0.0", installPlan: "prompt" };

describe("an update", () => {
  it("finds, downloads and installs an update, and tells the page each step", async () => {
    const { desktop, updater, ask, shown, marker } = await start();
    expect(await ask("check-for-updates")).toMatchObject({ version: "2.0.0" });
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
    expect(await ask("install-update")).toMatchObject({ status: "installing" });
    expect(shown()).toEqual([
      "checking",
      "available",
      "downloading",
      "downloading",
      "downloading",
      "downloaded",
      "installing",
    ]);
    expect(updater.calls).toEqual(["check", "download", "quitAndInstall"]);
    expect(phases).toEqual([
      "check_started",
      "available",
      "download_started",
      "downloaded",
      "prepared",
      "install_requested",
    ]);
    expect(marker()).toBe(
      `{"version":"2.0.0","fromVersion":"1.2.3","quitAt":${Date.now()},"installPlan":null,"installTrigger":"immediate","expectationPresented":true}\n`,
    );
    expect(desktop.dialogs.shown).toEqual([]);
  });

  it("asks before an installation interrupts an answer, and saves the answer first", async () => {
    const { desktop, updater, ask, steps, marker } = await start({ streamingTurns: 1 });
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
    desktop.dialogs.answer(0);
    expect(await ask("install-update")).toMatchObject(loaded);
    expect([marker(), phases.at(-1), updater.calls.at(-1)]).toEqual([
      undefined,
      "install_requested",
      "download",
    ]);
    desktop.dialogs.answer(1);
    expect(await ask("install-update")).toMatchObject({ status: "installing" });
    expect(steps).toEqual(["flush within 3000, marker: false"]);
    expect(updater.calls.at(-1)).toBe("quitAndInstall");
    expect(desktop.dialogs.shown).toHaveLength(2);
    expect(desktop.dialogs.shown[0]).toMatchObject({
      message: "Agent work is still running",
      buttons: ["Keep working", "Install update"],
    });
  });

  it("checks for updates when the page asks before the updater has started", async () => {
    const { ask } = await start({ isStarted: false });
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
  });

  it("waits on macOS until the system has prepared the update", async () => {
    const { updater, ask } = await start({ platform: "darwin" });
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toHaveProperty("preparingAt");
    updater.raise("readyToInstall", {});
    expect(await ask("get-update-state")).toMatchObject(loaded);
  });

  it("checks for updates after 5 seconds and every 4 hours, but not after a failed installation", async () => {
    const { updater, service, ask } = await start();
    updater.behaviour.check = () => Promise.reject(new Error("There is no network"));
    await service.start(); // a second start changes nothing
    await vi.advanceTimersByTimeAsync(4_999);
    expect(updater.calls).toHaveLength(0);
    await vi.advanceTimersByTimeAsync(1);
    expect(updater.calls).toHaveLength(1);
    expect(await ask("get-update-state")).toMatchObject({ status: "error", retryAction: "check" });
    updater.behaviour.check = async () => {}; // raises no event
    await vi.advanceTimersByTimeAsync(4 * 3_600_000 - 5_000);
    expect(updater.calls).toHaveLength(2);
    expect(await ask("get-update-state")).toEqual({ status: "idle", checkedAt: Date.now() });
    service.mirrorFailure(new Error("Update 2.0.0 did not finish."));
    await vi.advanceTimersByTimeAsync(8 * 3_600_000);
    expect(updater.calls).toHaveLength(2);
    expect(await ask("retry-update")).toMatchObject({ status: "idle" });
    await service.dispose();
    await vi.advanceTimersByTimeAsync(8 * 3_600_000);
    expect(updater.calls).toHaveLength(3);
  });
});

describe("an installation that fails", () => {
  it.each<[string, (started: Awaited<ReturnType<typeof start>>) => unknown]>([
    [
      "with an exception",
      ({ updater }) => {
        updater.behaviour.quitAndInstall = () => {
          throw new Error("The folder cannot be written");
        };
      },
    ],
    [
      "with an error event",
      ({ updater }) => {
        updater.behaviour.quitAndInstall = () =>
          updater.raise("error", new Error("The folder cannot be written"));
      },
    ],
  ])("an installation that fails %s leaves no marker, and can be retried", async (_, prepare) => {
    const started = await start();
    prepare(started);
    await started.ask("check-for-updates");
    await expect.poll(() => started.ask("get-update-state")).toMatchObject(loaded);
    expect(await started.ask("install-update")).toMatchObject({
      status: "error",
      message: "The folder cannot be written",
      retryAction: "install",
    });
    expect(started.marker()).toBeUndefined();
    delete started.updater.behaviour.quitAndInstall;
    expect(await started.ask("retry-update")).toMatchObject({ status: "installing" });
    expect(started.marker()).toBeDefined();
  });

  it("removes the marker if the installation fails after the service was disposed of", async () => {
    const { updater, shell, service, ask, marker } = await start();
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
    shell.isQuitting = true;
    service.persistMarkerForQuit();
    expect(phases.at(-1)).toBe("install_on_quit");
    await service.dispose();
    expect(marker()).toContain('"installPlan":"prompt","installTrigger":"app-quit"');
    updater.raise("error", new Error("The image is gone"));
    expect(marker()).toBeUndefined();
  });
});

describe("a quit with a downloaded update", () => {
  it("lets the updater quit the application, unless the updater fails", async () => {
    const { updater, shell, service, ask, marker } = await start();
    expect(service.handOffQuit()).toBe(false);
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
    updater.behaviour.quitAndInstall = () => updater.raise("quittingForUpdate", {});
    expect(service.handOffQuit()).toBe(true);
    expect([shell.isQuitting, phases.at(-1)]).toEqual([true, "handoff_started"]);

    service.persistMarkerForQuit();
    updater.behaviour.quitAndInstall = () => {
      throw new Error("gone");
    };
    expect(service.handOffQuit()).toBe(false);
    expect(marker()).toBeUndefined();
  });

  it("keeps the downloaded update if the user cancels its installation and the quit", async () => {
    const { desktop, service, ask, marker } = await start({ streamingTurns: 1 });
    await ask("check-for-updates");
    await expect.poll(() => ask("get-update-state")).toMatchObject(loaded);
    const install = ask("install-update");
    await expect.poll(() => desktop.dialogs.shown.length).toBe(1);
    service.cancelInstall();
    expect(service.getState()).toMatchObject(loaded);
    desktop.dialogs.answer(0);
    expect(await install).toMatchObject(loaded);
    expect(marker()).toBeUndefined();
  });
});
