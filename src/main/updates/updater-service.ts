/**
 * The updater service: keeps the one update state, drives the platform's updater with it, and shows every
 * change to the window. It is built after the RPC server has started, whose hub publishes the state.
 */
import { Context, Effect, FiberSet, Layer, ManagedRuntime, Schema, Scope } from "effect";
import { DesktopEventChannels } from "../../contract/desktop-contract/channels.ts";
import {
  IDLE_UPDATE_STATE,
  type DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";
import type { Stop, Updater as PlatformUpdater } from "../../platform/desktop.ts";
import { layerConsoleLogger } from "../../base/console-logger.ts";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { desktopUpdateHubFromRpcServer } from "../rpc-port/server.ts";
import type { Updater } from "../services.ts";
import type { ShellState } from "../shell-state.ts";
import { findAppImage, relaunchAppImageAfterExit } from "./appimage-relauncher.ts";
import { prepareInstallRestart } from "./install-confirmation.ts";
import {
  clearUpdateInstallMarker,
  type Installation,
  persistUpdateInstallMarker,
} from "./install-marker.ts";
import { handOffQuitToUpdater, persistInstallMarkerForQuit } from "./quit-hand-off.ts";
import {
  dispatchDesktopUpdateEventWithHub,
  type DesktopUpdateHost,
  mirrorDesktopUpdateFailure,
} from "./update-dispatch.ts";
import {
  type DesktopUpdatePhase,
  handoffPhase,
  recordUpdatePhase,
  updatePhaseForTransition,
  updatePhaseTelemetryPayload,
} from "./update-phases.ts";
import { type DesktopUpdateCommand, type DesktopUpdateEvent } from "./update-state.ts";
import { DesktopUpdaterError, normalizeUpdaterErrorMessage } from "./updater-error-message.ts";

const FIRST_CHECK_AFTER = "5 seconds";
const CHECK_EVERY = "4 hours";

/** Builds the service. Where that fails, as before the RPC server runs, the next call tries again. */
export async function createDesktopUpdater(shell: ShellState): Promise<Updater> {
  const runtime = ManagedRuntime.make(
    DesktopUpdaterService.layer(shell).pipe(
      Layer.provide(DesktopUpdatePublisher.layer),
      Layer.provideMerge(layerConsoleLogger),
    ),
  );
  const service = await runtime.runPromise(DesktopUpdaterService);
  const installation = installationOf(shell);
  return {
    start: () => runtime.runPromise(service.start),
    dispose: () => runtime.dispose(),
    getState: service.getState,
    dispatch: (event) => runtime.runPromise(service.dispatch(event)),
    mirrorFailure: (error) =>
      runtime.runPromise(service.mirrorFailure(normalizeUpdaterErrorMessage(error))),
    cancelInstall() {
      if (service.getState().status !== "installing") return;
      clearUpdateInstallMarker(installation.userDataPath);
      runtime.runFork(service.dispatch({ type: "installCancelled", at: Date.now() }));
    },
    persistMarkerForQuit(state) {
      service.recordPhase(persistInstallMarkerForQuit(installation, state));
    },
    handOffQuit: (state) => handOffQuitToUpdater(installation, state, service.getUpdater()),
  };
}

/** Publishes the update state for those who watch it. */
class DesktopUpdatePublisher extends Context.Tag("kelto/DesktopUpdatePublisher")<
  DesktopUpdatePublisher,
  { readonly publish: (state: DesktopUpdateState) => Effect.Effect<void> }
>() {
  static readonly layer = Layer.effect(
    this,
    Effect.map(desktopUpdateHubFromRpcServer, (hub) => ({ publish: hub.setState })),
  );
}

class UpdaterNotInitializedError extends Schema.TaggedError<UpdaterNotInitializedError>()(
  "UpdaterNotInitializedError",
  { message: Schema.String },
) {}

class DesktopUpdaterService extends Context.Tag("kelto/DesktopUpdaterBoundary")<
  DesktopUpdaterService,
  {
    readonly getState: () => DesktopUpdateState;
    /** Absent before the start and after the end. */
    readonly getUpdater: () => PlatformUpdater | undefined;
    /** Gives the state after the event and what it asked the updater to do. */
    readonly dispatch: (event: DesktopUpdateEvent) => Effect.Effect<DesktopUpdateState>;
    readonly mirrorFailure: (message: string) => Effect.Effect<DesktopUpdateState>;
    readonly recordPhase: (phase: DesktopUpdatePhase | undefined) => void;
    /** Only the first call does anything, unless it fails. */
    readonly start: Effect.Effect<void, DesktopUpdaterError>;
  }
>() {
  static readonly layer = (shell: ShellState) => Layer.scoped(this, makeService(shell));
}

const makeService = (shell: ShellState) =>
  Effect.gen(function* () {
    const { publish } = yield* DesktopUpdatePublisher;
    const scope = yield* Effect.scope;
    const runInBackground = yield* FiberSet.makeRuntime<never>();
    const installation = installationOf(shell);
    const { currentVersion, userDataPath } = installation;
    let state = IDLE_UPDATE_STATE;
    let updater: PlatformUpdater | undefined;
    let isStarted = false;

    const recordPhase = (phase: DesktopUpdatePhase | undefined) => {
      if (phase === undefined) return;
      recordUpdatePhase(updatePhaseTelemetryPayload({ phase, currentVersion }));
    };

    const host: DesktopUpdateHost = {
      getState: () => state,
      setState(next) {
        // With the marker of a failed installation in place, the next launch would end at once.
        if (state.status === "installing" && next.status === "error") {
          clearUpdateInstallMarker(userDataPath);
        }
        state = next;
      },
      broadcastState(next) {
        if (shell.mainWindow === undefined || shell.mainWindow.isClosed) return;
        shell.mainWindow.page.send(DesktopEventChannels.updateState, next);
      },
      mirrorState: publish,
      recordPhase: (event, previous, next) =>
        recordPhase(updatePhaseForTransition({ event, previous, next })),
      runCommand: (command) => runCommand(command),
      logError: (error) =>
        console.error(
          "[updater]",
          errorMessageWithCause(error instanceof DesktopUpdaterError ? error.cause : error),
        ),
    };
    const dispatch = (event: DesktopUpdateEvent) => dispatchDesktopUpdateEventWithHub(host, event);

    const runCommand = Effect.fnUntraced(function* ({ type }: DesktopUpdateCommand) {
      if (type === "none") return;
      const started = updater;
      if (started === undefined) {
        return yield* new UpdaterNotInitializedError({ message: "Updater not initialized" });
      }
      if (type === "check") {
        yield* attempt(() => started.check());
        // Without any event of the updater the state would stay like this for ever.
        if (state.status === "checking") {
          yield* dispatch({ type: "updateNotAvailable", at: Date.now() });
        }
      } else if (type === "download") {
        yield* attempt(() => started.download());
      } else if (yield* prepareInstallRestart(shell)) {
        persistUpdateInstallMarker(installation, state, "immediate");
        yield* attempt(() => started.quitAndInstall());
      } else {
        yield* dispatch({ type: "installCancelled", at: Date.now() });
      }
    });

    const dispatchInBackground = (...events: readonly DesktopUpdateEvent[]) =>
      void runInBackground(Effect.forEach(events, dispatch, { discard: true }));

    const downloadAtOnce = Effect.fnUntraced(function* (version: string) {
      const next = yield* dispatch({ type: "updateAvailable", version });
      if (next.status === "available" && next.version === version) {
        yield* dispatch({ type: "downloadRequested" });
      }
    });

    const listenTo = (loaded: PlatformUpdater): readonly Stop[] => {
      const { platform } = shell.settings;
      const appImagePath = findAppImage(platform, process.env);
      updater = loaded;
      loaded.configure({
        downloadAutomatically: false,
        installOnQuit: true,
        startAfterInstall: appImagePath === undefined,
      });
      // Stays when the service ends: an update is put in place after that, as the very last step.
      loaded.on("error", () => {
        if (shell.isQuitting) clearUpdateInstallMarker(userDataPath);
      });
      return [
        loaded.on("available", ({ version }) => void runInBackground(downloadAtOnce(version))),
        loaded.on("notAvailable", () =>
          dispatchInBackground({ type: "updateNotAvailable", at: Date.now() }),
        ),
        loaded.on("progress", ({ percent }) =>
          dispatchInBackground({
            type: "downloadProgress",
            percent: Number.isFinite(percent) ? percent : null,
          }),
        ),
        loaded.on("downloaded", ({ version }) => {
          const at = Date.now();
          const prepared = { type: "updatePrepared", at } as const;
          dispatchInBackground(
            { type: "updateDownloaded", version, at },
            ...(platform === "darwin" ? [] : [prepared]), // there the system prepares it first
          );
        }),
        loaded.on("readyToInstall", () =>
          dispatchInBackground({ type: "updatePrepared", at: Date.now() }),
        ),
        loaded.on("error", (error) =>
          dispatchInBackground({
            type: "operationFailed",
            message: normalizeUpdaterErrorMessage(error),
          }),
        ),
        loaded.on("quittingForUpdate", () => {
          shell.isQuitting = true; // the quit is requested right after this
          recordPhase(handoffPhase(state));
          if (appImagePath === undefined) return;
          const args = process.argv.slice(2); // without the old version's own script
          relaunchAppImageAfterExit({
            appImagePath,
            parentPid: process.pid,
            args,
            env: process.env,
          });
        }),
      ];
    };

    const checkAutomatically = Effect.sync(() =>
      dispatchInBackground({ type: "checkRequested", source: "automatic", at: Date.now() }),
    );
    const start = Effect.gen(function* () {
      if (isStarted) return;
      isStarted = true;
      const loaded = yield* attempt(() => shell.desktop.loadUpdater());
      yield* Effect.acquireRelease(
        Effect.sync(() => listenTo(loaded)),
        (stops) =>
          Effect.sync(() => {
            for (const stop of stops) stop();
            updater = undefined;
          }),
      );
      yield* Effect.forkScoped(Effect.delay(checkAutomatically, FIRST_CHECK_AFTER));
      yield* Effect.forkScoped(Effect.forever(Effect.delay(checkAutomatically, CHECK_EVERY)));
    }).pipe(
      Effect.onError(() => Effect.sync(() => (isStarted = false))),
      Scope.extend(scope),
    );

    return {
      getState: host.getState,
      getUpdater: () => updater,
      dispatch,
      mirrorFailure: (message: string) => mirrorDesktopUpdateFailure(host, message),
      recordPhase,
      start,
    };
  });

const attempt = <A>(work: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => work(), catch: DesktopUpdaterError.from });

const installationOf = ({ desktop: { app } }: ShellState): Installation => ({
  userDataPath: app.folders.userData,
  currentVersion: app.version,
});
