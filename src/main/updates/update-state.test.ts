import { expect, it } from "vitest";
import {
  IDLE_UPDATE_STATE,
  type DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";
import { updatePhaseForTransition } from "./update-phases.ts";
import { type DesktopUpdateEvent, reduceDesktopUpdate } from "./update-state.ts";

const source = "automatic";
const version = "2.0.0";
const checking: DesktopUpdateState = { status: "checking", source, startedAt: 1 };
const available: DesktopUpdateState = { status: "available", version, source };
const downloading: DesktopUpdateState = {
  status: "downloading",
  version,
  source,
  progressPercent: null,
};
const preparing: DesktopUpdateState = { ...downloading, progressPercent: 100, preparingAt: 1 };
const downloaded: DesktopUpdateState = {
  status: "downloaded",
  version,
  source,
  downloadedAt: 1,
  installPlan: "prompt",
};
const installing: DesktopUpdateState = {
  status: "installing",
  version,
  source,
  installTrigger: "immediate",
};
const failed = (
  retryAction: "check" | "download" | "install",
  ofVersion: string | null = version,
) => ({ status: "error", message: "m", retryAction, version: ofVersion, source: null }) as const;

const manualCheck = { type: "checkRequested", source: "manual", at: 7 } as const;
const automaticCheck = { ...manualCheck, source: "automatic" } as const;
const retry = { type: "retryRequested", at: 7 } as const;
const progress = { type: "downloadProgress", percent: 40 } as const;
const loaded = { type: "updateDownloaded", version: "2.0.1", at: 7 } as const;
const prepared = { type: "updatePrepared", at: 7 } as const;
const defer = { type: "installDeferred" } as const;
const failure = { type: "operationFailed", message: "new" } as const;

interface Case {
  from: DesktopUpdateState;
  event: DesktopUpdateEvent;
  /** Fields of the next state. Absent if the state stays the same. */
  to?: Partial<DesktopUpdateState>;
  command?: string;
  phase?: string;
}

it.each<Case>([
  {
    from: IDLE_UPDATE_STATE,
    event: automaticCheck,
    to: { status: "checking", source, startedAt: 7 },
    command: "check",
    phase: "check_started",
  },
  { from: checking, event: manualCheck },
  { from: downloaded, event: automaticCheck },
  { from: failed("check"), event: automaticCheck },
  ...(["check", "download"] as const).map((step) => ({
    from: { ...failed(step), source } as const,
    event: automaticCheck,
    to: { status: "checking", source, startedAt: 7 } as const,
    command: "check",
    phase: "check_started",
  })),
  { from: { ...failed("install"), source }, event: automaticCheck },
  {
    from: failed("check"),
    event: manualCheck,
    to: { status: "checking" },
    command: "check",
    phase: "check_started",
  },
  { from: failed("download"), event: manualCheck },
  { from: failed("install"), event: manualCheck },
  {
    from: checking,
    event: { type: "updateNotAvailable", at: 7 },
    to: { status: "idle", checkedAt: 7 },
  },
  {
    from: checking,
    event: { type: "updateAvailable", version },
    to: available,
    phase: "available",
  },
  { from: downloading, event: { type: "updateAvailable", version } },
  {
    from: available,
    event: { type: "downloadRequested" },
    to: downloading,
    command: "download",
    phase: "download_started",
  },
  { from: available, event: progress, to: { ...downloading, progressPercent: 40 } },
  { from: downloading, event: progress, to: { ...downloading, progressPercent: 40 } },
  { from: preparing, event: progress },
  { from: downloading, event: prepared },
  {
    from: downloading,
    event: loaded,
    to: { status: "downloading", version: "2.0.1", progressPercent: 100, preparingAt: 7 },
    phase: "downloaded",
  },
  { from: preparing, event: prepared, to: { ...downloaded, downloadedAt: 7 }, phase: "prepared" },
  { from: downloaded, event: defer, to: { installPlan: "on-quit" }, phase: "install_deferred" },
  { from: { ...downloaded, installPlan: "on-quit" }, event: defer },
  {
    from: downloaded,
    event: { type: "installRequested" },
    to: installing,
    command: "install",
    phase: "install_requested",
  },
  {
    from: installing,
    event: { type: "installCancelled", at: 7 },
    to: { ...downloaded, downloadedAt: 7 },
  },
  {
    from: failed("check"),
    event: retry,
    to: { status: "checking", source: "manual" },
    command: "check",
    phase: "check_started",
  },
  {
    from: failed("download"),
    event: retry,
    to: { status: "downloading", source: "manual" },
    command: "download",
    phase: "download_started",
  },
  {
    from: failed("install"),
    event: retry,
    to: { status: "installing", installTrigger: "immediate" },
    command: "install",
    phase: "install_requested",
  },
  { from: failed("download", null), event: retry },
  { from: downloaded, event: retry },
  {
    from: IDLE_UPDATE_STATE,
    event: failure,
    to: { retryAction: "check", version: null, source: null },
    phase: "failed",
  },
  { from: checking, event: failure, to: { retryAction: "check", source }, phase: "failed" },
  { from: preparing, event: failure, to: { retryAction: "download", version }, phase: "failed" },
  { from: installing, event: failure, to: { retryAction: "install", version }, phase: "failed" },
  {
    from: failed("install"),
    event: failure,
    to: { ...failed("install"), message: "new" },
    phase: "failed",
  },
])(
  "in state $from.status, event $event.type leads to state $to.status and command $command",
  ({ from, event, to, command, phase }) => {
    const step = reduceDesktopUpdate(from, event);
    expect(step.state === from).toBe(to === undefined);
    expect(step.state).toMatchObject(to ?? from);
    expect(step.command.type).toBe(command ?? "none");
    expect(updatePhaseForTransition({ event, previous: from, next: step.state })?.phase).toBe(
      phase,
    );
  },
);
