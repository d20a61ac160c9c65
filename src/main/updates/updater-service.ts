/**
 * Runs the platform's updater, keeps the update state, and sends each change to the page. Must be
 * created after the RPC server has started, because the RPC server also publishes the state.
 */
import { Effect } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { DesktopEventChannels } from "../../contract/desktop-contract/channels.ts";
import { IDLE_UPDATE_STATE } from "../../contract/desktop-contract/updates.ts";
import type { Stop, Updater } from "../../platform/desktop.ts";
import { relaunchArguments } from "../links/deep-links.ts";
import { desktopUpdateHubFromRpcServer } from "../rpc-port/server.ts";
import type { UpdateService } from "../services.ts";
import type { ShellState } from "../shell-state.ts";
import { relaunchAppImageAfterExit } from "./appimage-relauncher.ts";
import { prepareInstallRestart } from "./install-confirmation.ts";
import { clearUpdateInstallMarker, persistUpdateInstallMarker } from "./install-marker.ts";
import {
  type DesktopUpdatePhase,
  handoffPhase,
  installAtQuitPhase,
  recordUpdatePhase,
  updatePhaseForTransition,
  updatePhaseTelemetryPayload,
} from "./update-phases.ts";
import {
  type DesktopUpdateCommand,
  type DesktopUpdateEvent,
  reduceDesktopUpdate,
} from "./update-state.ts";
import { normalizeUpdaterErrorMessage } from "./updater-error-message.ts";

const FIRST_CHECK_AFTER_MS = 5_000;
const CHECK_EVERY_MS = 4 * 3_600_000;

/** Rejects if the RPC server is not running yet. */
export async function createDesktopUpdater(shell: ShellState): Promise<UpdateService> {
  const hub = await Effect.runPromise(desktopUpdateHubFromRpcServer);
  const { app } = shell.desktop;
  const installation = { userDataPath: app.folders.userData, currentVersion: app.version };
  const clearMarker = () => clearUpdateInstallMarker(installation.userDataPath);
  let state = IDLE_UPDATE_STATE;
  let starting: Promise<Updater> | undefined;
  let started: { readonly updater: Updater; readonly stops: readonly Stop[] } | undefined;
  let isDisposed = false;

  /**
   * Applies the event to the state. A changed state goes to the page, the RPC server and analytics.
   */
  function apply(event: DesktopUpdateEvent): DesktopUpdateCommand {
    const previous = state;
    const { state: next, command } = reduceDesktopUpdate(previous, event);
    if (next === previous) return command;
    // With the marker of a failed installation in place, a second launch would exit at once instead
    // of bringing this window to the front.
    if (previous.status === "installing" && next.status === "error") clearMarker();
    state = next;
    const { mainWindow } = shell;
    if (mainWindow?.isClosed === false)
      mainWindow.page.send(DesktopEventChannels.updateState, next);
    Effect.runPromise(hub.setState(next)).catch((error: unknown) => {
      console.warn("Desktop update hub mirror failed", error);
    });
    recordPhase(updatePhaseForTransition({ event, previous, next }));
    return command;
  }

  function recordPhase(phase: DesktopUpdatePhase | undefined): void {
    if (phase === undefined) return;
    try {
      recordUpdatePhase(updatePhaseTelemetryPayload({ phase, currentVersion: app.version }));
    } catch (error) {
      console.warn("Desktop update phase telemetry failed", error);
    }
  }

  function mirrorFailure(error: unknown): void {
    apply({ type: "operationFailed", message: normalizeUpdaterErrorMessage(error) });
  }

  /** Never rejects: the update state shows if the command fails. */
  async function dispatch(event: DesktopUpdateEvent) {
    await run(apply(event)).catch((error: unknown) => {
      console.error("[updater]", errorMessageWithCause(error));
      mirrorFailure(error);
    });
    return state;
  }

  async function run({ type }: DesktopUpdateCommand): Promise<void> {
    if (type === "none") return;
    const updater = await start(); // a page may ask before start-up has started the updater
    if (type === "check") {
      await updater.check();
      // If the updater has raised no event, the state would otherwise be "checking" for ever.
      apply({ type: "updateNotAvailable", at: Date.now() });
    } else if (type === "download") {
      await updater.download();
    } else if (await prepareInstallRestart(shell)) {
      persistUpdateInstallMarker(installation, state, "immediate");
      updater.quitAndInstall();
    } else {
      apply({ type: "installCancelled", at: Date.now() });
    }
  }

  /** All callers share one start. After a failure the next caller tries again. */
  function start(): Promise<Updater> {
    starting ??= load().catch((error: unknown) => {
      starting = undefined;
      throw error;
    });
    return starting;
  }

  async function load(): Promise<Updater> {
    const updater = await shell.desktop.loadUpdater();
    if (isDisposed) throw new Error("Updater not initialized");
    started = { updater, stops: [...listenTo(updater), checkRegularly()] };
    return updater;
  }

  function listenTo(updater: Updater): Stop[] {
    // This listener stays after `dispose`, because the update is installed later, as the last step
    // of a quit.
    updater.on("error", () => {
      if (shell.isQuitting) clearMarker();
    });
    return [
      updater.on("available", ({ version }) => {
        apply({ type: "updateAvailable", version });
        void dispatch({ type: "downloadRequested" });
      }),
      updater.on("notAvailable", () => apply({ type: "updateNotAvailable", at: Date.now() })),
      updater.on("progress", ({ percent }) =>
        apply({ type: "downloadProgress", percent: Number.isFinite(percent) ? percent : null }),
      ),
      updater.on("downloaded", ({ version }) => {
        apply({ type: "updateDownloaded", version, at: Date.now() });
        // On macOS the system has to prepare the update first.
        if (shell.settings.platform !== "darwin") apply({ type: "updatePrepared", at: Date.now() });
      }),
      updater.on("readyToInstall", () => apply({ type: "updatePrepared", at: Date.now() })),
      updater.on("error", mirrorFailure),
      updater.on("quittingForUpdate", () => {
        shell.isQuitting = true; // the updater quits the application right after this
        recordPhase(handoffPhase(state));
        if (app.appImage === undefined) return;
        relaunchAppImageAfterExit({
          appImagePath: app.appImage,
          parentPid: process.pid,
          args: relaunchArguments(shell),
          env: process.env,
        });
      }),
    ];
  }

  function checkRegularly(): Stop {
    const check = () =>
      void dispatch({ type: "checkRequested", source: "automatic", at: Date.now() });
    const first = setTimeout(check, FIRST_CHECK_AFTER_MS);
    const later = setInterval(check, CHECK_EVERY_MS);
    return () => {
      clearTimeout(first);
      clearInterval(later);
    };
  }

  return {
    start,
    getState: () => state,
    dispatch,
    mirrorFailure,
    cancelInstall() {
      if (state.status !== "installing") return;
      clearMarker();
      apply({ type: "installCancelled", at: Date.now() });
    },
    persistMarkerForQuit() {
      // If the user has requested the installation, its phase is already reported.
      const isRequested = state.status === "installing";
      persistUpdateInstallMarker(installation, state, isRequested ? "immediate" : "app-quit");
      if (!isRequested) recordPhase(installAtQuitPhase(state));
    },
    handOffQuit() {
      const isLoaded = state.status === "downloaded" || state.status === "installing";
      if (started === undefined || !isLoaded) return false;
      try {
        started.updater.quitAndInstall();
        return true;
      } catch (error) {
        clearMarker();
        console.warn("[updater] quitAndInstall on quit failed", error);
        return false;
      }
    },
    async dispose() {
      isDisposed = true;
      for (const stop of started?.stops ?? []) stop();
      started = starting = undefined;
    },
  };
}
