/**
 * Reports updates to the product's analytics, with one event for each phase that an update reaches.
 */
import type {
  DesktopUpdateInstallPlanSchema,
  DesktopUpdateRetryActionSchema,
  DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";
import { captureDesktopEvent } from "../instrumentation/analytics.ts";
import type {
  DesktopUpdateEvent,
  DesktopUpdateInstallTrigger,
  DesktopUpdateSource,
} from "./update-state.ts";

export interface DesktopUpdatePhase {
  readonly phase: DesktopUpdatePhaseName;
  readonly version: string | null;
  readonly source: DesktopUpdateSource | null;
  readonly installPlan: typeof DesktopUpdateInstallPlanSchema.Type | null;
  readonly installTrigger: DesktopUpdateInstallTrigger | null;
  readonly retryAction: typeof DesktopUpdateRetryActionSchema.Type | null;
  /** True if the update is installed after this phase, while the application is closed. */
  readonly windowlessExpected: boolean;
}

type DesktopUpdatePhaseName =
  | "check_started"
  | "available"
  | "download_started"
  | "downloaded"
  | "prepared"
  | "install_deferred"
  | "install_requested"
  | "failed"
  | "install_on_quit"
  | "handoff_started"
  | "relaunched"
  | "relaunch_mismatch";

/** The properties of the analytics event. */
export type UpdatePhasePayload = ReturnType<typeof updatePhaseTelemetryPayload>;

/** Returns undefined if the event is not reported, or has not changed the state. */
export function updatePhaseForTransition(transition: {
  readonly event: DesktopUpdateEvent;
  readonly previous: DesktopUpdateState;
  readonly next: DesktopUpdateState;
}): DesktopUpdatePhase | undefined {
  const { event, previous, next } = transition;
  if (next === previous) return undefined;
  switch (event.type) {
    case "checkRequested":
    case "downloadRequested":
    case "installRequested":
    case "retryRequested":
      return startedPhase(next);
    case "updateAvailable":
      return updatePhaseRecord("available", next);
    case "updateDownloaded":
      return updatePhaseRecord("downloaded", next);
    case "updatePrepared":
      return updatePhaseRecord("prepared", next);
    case "installDeferred":
      return updatePhaseRecord("install_deferred", next, { windowlessExpected: true });
    case "operationFailed":
      return next.status === "error"
        ? updatePhaseRecord("failed", next, { retryAction: next.retryAction })
        : undefined;
    case "downloadProgress":
    case "installCancelled":
    case "updateNotAvailable":
      return undefined;
  }
}

/** Returns the phase of an update that will be installed because the application quits. */
export function installAtQuitPhase(state: DesktopUpdateState): DesktopUpdatePhase | undefined {
  return quitPhase(state, { installing: "install_requested", downloaded: "install_on_quit" });
}

/** Returns the phase of an update when the updater starts to quit the application. */
export function handoffPhase(state: DesktopUpdateState): DesktopUpdatePhase | undefined {
  return quitPhase(state, { installing: "handoff_started", downloaded: "handoff_started" });
}

export function updatePhaseTelemetryPayload(facts: {
  readonly phase: DesktopUpdatePhase;
  readonly currentVersion: string;
  readonly durationMs?: number;
  readonly installedVersionMatched?: boolean;
}) {
  const { phase, currentVersion, durationMs, installedVersionMatched } = facts;
  return {
    phase: phase.phase,
    version: phase.version,
    source: phase.source,
    current_version: currentVersion,
    duration_ms: durationMs ?? null,
    install_plan: phase.installPlan,
    install_trigger: phase.installTrigger,
    retry_action: phase.retryAction,
    installed_version_matched: installedVersionMatched ?? null,
    windowless_expected: phase.windowlessExpected,
  };
}

export function recordUpdatePhase(payload: UpdatePhasePayload): void {
  console.log("[desktop-update] phase", payload);
  captureDesktopEvent("desktop_update_phase", payload).catch((error: unknown) => {
    console.warn("[desktop-update] failed to capture phase", error);
  });
}

function startedPhase(next: DesktopUpdateState): DesktopUpdatePhase | undefined {
  switch (next.status) {
    case "checking":
      return updatePhaseRecord("check_started", next);
    case "downloading":
      return updatePhaseRecord("download_started", next);
    case "installing":
      return updatePhaseRecord("install_requested", next, {
        installTrigger: "immediate",
        windowlessExpected: true,
      });
    default:
      return undefined;
  }
}

function quitPhase(
  state: DesktopUpdateState,
  names: Readonly<Record<"installing" | "downloaded", DesktopUpdatePhaseName>>,
): DesktopUpdatePhase | undefined {
  if (state.status !== "installing" && state.status !== "downloaded") return undefined;
  const installTrigger =
    state.status === "downloaded" ? "app-quit" : (state.installTrigger ?? null);
  return updatePhaseRecord(names[state.status], state, {
    installTrigger,
    windowlessExpected: true,
  });
}

function updatePhaseRecord(
  phase: DesktopUpdatePhaseName,
  state: DesktopUpdateState,
  options: Partial<
    Pick<DesktopUpdatePhase, "installTrigger" | "retryAction" | "windowlessExpected">
  > = {},
): DesktopUpdatePhase {
  return {
    phase,
    version: "version" in state ? state.version : null,
    source: "source" in state ? state.source : null,
    installPlan: state.status === "downloaded" ? (state.installPlan ?? null) : null,
    installTrigger: null,
    retryAction: null,
    windowlessExpected: false,
    ...options,
  };
}
