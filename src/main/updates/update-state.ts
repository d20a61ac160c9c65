/**
 * The state machine of updates. Each event leads to a new state, and to the command that the
 * updater has to run next. If an event does not fit the state, the same object is returned, so that
 * callers see that nothing has changed.
 */
import type {
  DesktopUpdateInstallTriggerSchema,
  DesktopUpdateSourceSchema,
  DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";

export type DesktopUpdateSource = typeof DesktopUpdateSourceSchema.Type;
export type DesktopUpdateInstallTrigger = typeof DesktopUpdateInstallTriggerSchema.Type;
type DesktopUpdateErrorState = Extract<DesktopUpdateState, { status: "error" }>;

/** `at` is the time in milliseconds since the epoch. */
export type DesktopUpdateEvent =
  | { readonly type: "checkRequested"; readonly source: DesktopUpdateSource; readonly at: number }
  | { readonly type: "updateAvailable"; readonly version: string }
  | { readonly type: "updateNotAvailable"; readonly at: number }
  | { readonly type: "downloadRequested" }
  | { readonly type: "downloadProgress"; readonly percent: number | null }
  | { readonly type: "updateDownloaded"; readonly version: string; readonly at: number }
  | { readonly type: "updatePrepared"; readonly at: number }
  | { readonly type: "retryRequested"; readonly at: number }
  | { readonly type: "installRequested" }
  | { readonly type: "installDeferred" }
  | { readonly type: "installCancelled"; readonly at: number }
  | { readonly type: "operationFailed"; readonly message: string };

export type DesktopUpdateCommand =
  | { readonly type: "none" }
  | { readonly type: "check"; readonly source: DesktopUpdateSource }
  | { readonly type: "download" }
  | { readonly type: "install" };

export interface DesktopUpdateStep {
  readonly state: DesktopUpdateState;
  readonly command: DesktopUpdateCommand;
}

export function reduceDesktopUpdate(
  state: DesktopUpdateState,
  event: DesktopUpdateEvent,
): DesktopUpdateStep {
  switch (event.type) {
    case "checkRequested":
      return isUpdateBusy(state, event.source) ? stay(state) : startCheck(event.source, event.at);
    case "updateAvailable":
      return state.status === "checking"
        ? stay({ status: "available", version: event.version, source: state.source })
        : stay(state);
    case "updateNotAvailable":
      return stay(state.status === "checking" ? { status: "idle", checkedAt: event.at } : state);
    case "downloadRequested":
      return state.status === "available"
        ? startDownload(state.version, state.source)
        : stay(state);
    case "downloadProgress":
      return stay(withProgress(state, event.percent));
    case "updateDownloaded":
      return state.status === "available" || state.status === "downloading"
        ? stay({
            status: "downloading",
            version: event.version,
            source: state.source,
            progressPercent: 100,
            preparingAt: event.at,
          })
        : stay(state);
    case "updatePrepared":
      return state.status === "downloading" && state.preparingAt !== undefined
        ? stay(downloaded(state, event.at))
        : stay(state);
    case "retryRequested":
      return state.status === "error" ? retry(state, event.at) : stay(state);
    case "installRequested":
      return state.status === "downloaded"
        ? startInstall(state.version, state.source)
        : stay(state);
    case "installDeferred":
      return state.status === "downloaded" && state.installPlan !== "on-quit"
        ? stay({ ...state, installPlan: "on-quit" })
        : stay(state);
    case "installCancelled":
      return stay(state.status === "installing" ? downloaded(state, event.at) : state);
    case "operationFailed":
      return stay(errorStateFrom(state, event.message));
  }
}

/**
 * Returns true if a check from `source` cannot start now. After a failed check, the user can start
 * a new one. After another failed step, the user can only retry that step. An automatic check can
 * start if the last automatic check or its download has failed, because the network may be back.
 */
function isUpdateBusy(state: DesktopUpdateState, source: DesktopUpdateSource): boolean {
  if (state.status !== "error") return state.status !== "idle";
  return source === "automatic"
    ? state.source !== "automatic" || state.retryAction === "install"
    : state.retryAction !== "check";
}

/** `retryAction` is the step that has failed. */
function errorStateFrom(state: DesktopUpdateState, message: string): DesktopUpdateErrorState {
  if (state.status === "error") return { ...state, message };
  const isLoaded = state.status === "downloaded" || state.status === "installing";
  return {
    status: "error",
    message,
    retryAction: isLoaded ? "install" : "version" in state ? "download" : "check",
    version: "version" in state ? state.version : null,
    source: "source" in state ? state.source : null,
  };
}

const stay = (state: DesktopUpdateState): DesktopUpdateStep => ({
  state,
  command: { type: "none" },
});

const startCheck = (source: DesktopUpdateSource, startedAt: number): DesktopUpdateStep => ({
  state: { status: "checking", source, startedAt },
  command: { type: "check", source },
});

const startDownload = (version: string, source: DesktopUpdateSource): DesktopUpdateStep => ({
  state: { status: "downloading", version, source, progressPercent: null },
  command: { type: "download" },
});

const startInstall = (version: string, source: DesktopUpdateSource): DesktopUpdateStep => ({
  state: { status: "installing", version, source, installTrigger: "immediate" },
  command: { type: "install" },
});

function retry(state: DesktopUpdateErrorState, at: number): DesktopUpdateStep {
  const { retryAction, version, source } = state;
  if (retryAction === "check") return startCheck("manual", at);
  if (version === null || version === "") return stay(state);
  return retryAction === "download"
    ? startDownload(version, source ?? "manual")
    : startInstall(version, source ?? "manual");
}

function withProgress(
  state: DesktopUpdateState,
  progressPercent: number | null,
): DesktopUpdateState {
  if (state.status === "available") {
    const { version, source } = state;
    return { status: "downloading", version, source, progressPercent };
  }
  return state.status === "downloading" && state.preparingAt === undefined
    ? { ...state, progressPercent }
    : state;
}

const downloaded = (
  { version, source }: { readonly version: string; readonly source: DesktopUpdateSource },
  downloadedAt: number,
): DesktopUpdateState => ({
  status: "downloaded",
  version,
  source,
  downloadedAt,
  installPlan: "prompt",
});
