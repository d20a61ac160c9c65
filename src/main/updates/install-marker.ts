/**
 * Writes and reads the install marker: a file that the application leaves when it quits to install
 * an update. It tells the next launch whether the update is still being installed, has succeeded or
 * has failed. The launch guard runs before all else, so it reads the marker synchronously, and
 * never throws.
 */
import { readFileSync, rmSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { Either, Schema } from "effect";
import { replaceFileSync } from "../../base/replace-file.ts";
import {
  DesktopUpdateInstallPlanSchema,
  DesktopUpdateInstallTriggerSchema,
  type DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";
import type { App } from "../../platform/desktop.ts";
import type { InstallMarker, LaunchGuardDecision } from "../services.ts";
import { installMarkerFile } from "./install-marker-file.ts";
import {
  recordUpdatePhase,
  type UpdatePhasePayload,
  updatePhaseTelemetryPayload,
} from "./update-phases.ts";
import type { DesktopUpdateInstallTrigger } from "./update-state.ts";

export const DesktopUpdateInstallMarker = Schema.Struct({
  /** The version that is being installed. `fromVersion` was running before. */
  version: Schema.String,
  fromVersion: Schema.String,
  quitAt: Schema.Number,
  installPlan: Schema.NullOr(DesktopUpdateInstallPlanSchema),
  installTrigger: DesktopUpdateInstallTriggerSchema,
  expectationPresented: Schema.Boolean,
});
export type DesktopUpdateInstallMarker = typeof DesktopUpdateInstallMarker.Type;

export function createInstallMarker(app: App): InstallMarker {
  const installation = { userDataPath: app.folders.userData, currentVersion: app.version };
  return {
    decideLaunch() {
      const marker = readUpdateInstallMarkerSync(installation.userDataPath);
      const decision = decideUpdateLaunchGuard({ ...installation, marker, now: Date.now() });
      if (marker === null || decision.action !== "exit-pending") return decision;
      if (isWriterRunning(app, marker)) return decision;
      const { targetVersion } = decision;
      return { action: "recover", fromVersion: app.version, targetVersion };
    },
    async consume() {
      const payload = await consumeUpdateInstallMarker({ ...installation, now: Date.now() });
      if (payload !== null) recordUpdatePhase(payload);
    },
  };
}

/**
 * The process that wrote the marker also installs the update, so the installation is over when that
 * process has ended. Another process that started after `quitAt` did not write the marker: it is
 * the old version, started again.
 */
function isWriterRunning(app: App, { quitAt }: DesktopUpdateInstallMarker): boolean {
  return (app.otherInstanceStartedAt() ?? Infinity) <= quitAt;
}

/** The running version, and the folder with its files. */
export interface Installation {
  readonly userDataPath: string;
  readonly currentVersion: string;
}

/** How long after the quit the update may still be installing. */
const INSTALL_WINDOW_MS = 300_000;

export function decideUpdateLaunchGuard(launch: {
  readonly marker: DesktopUpdateInstallMarker | null;
  readonly currentVersion: string;
  readonly now: number;
}): LaunchGuardDecision {
  const { marker, currentVersion, now } = launch;
  if (marker === null || marker.version === currentVersion) return { action: "continue" };
  // A quit in the future means that the clock was set back. The marker's age is then unknown, and
  // waiting for the installation could keep the application from starting for a long time.
  const sinceQuitMs = now - marker.quitAt;
  const isInstallerAtWork = 0 <= sinceQuitMs && sinceQuitMs < INSTALL_WINDOW_MS;
  return marker.fromVersion === currentVersion && isInstallerAtWork
    ? { action: "exit-pending", targetVersion: marker.version }
    : { action: "recover", fromVersion: currentVersion, targetVersion: marker.version };
}

export function readUpdateInstallMarkerSync(
  userDataPath: string,
): DesktopUpdateInstallMarker | null {
  let text: string;
  try {
    text = readFileSync(installMarkerFile(userDataPath), "utf8");
  } catch {
    return null;
  }
  const decoded = decodeMarker(text);
  if (Either.isRight(decoded)) return decoded.right;
  console.warn(
    "[desktop-update] ignored invalid install marker during launch guard",
    decoded.left.message,
  );
  return null;
}

/**
 * Returns the analytics event that tells how the last installation has ended, or null without a
 * valid marker. The marker is deleted once the new version is running.
 */
export async function consumeUpdateInstallMarker({
  userDataPath,
  currentVersion,
  now,
}: Installation & { readonly now: number }): Promise<UpdatePhasePayload | null> {
  const file = installMarkerFile(userDataPath);
  const forget = () => void rm(file, { force: true }).catch(() => {});
  const text = await readFile(file, "utf8").catch(() => null);
  if (text === null) return null;
  const decoded = decodeMarker(text);
  if (Either.isLeft(decoded)) {
    console.warn("[desktop-update] ignored invalid install marker", decoded.left.message);
    forget();
    return null;
  }
  const marker = decoded.right;
  const installedVersionMatched = marker.version === currentVersion;
  if (installedVersionMatched) forget();
  return updatePhaseTelemetryPayload({
    phase: {
      phase: installedVersionMatched ? "relaunched" : "relaunch_mismatch",
      version: marker.version,
      source: null,
      installPlan: marker.installPlan,
      installTrigger: marker.installTrigger,
      retryAction: null,
      windowlessExpected: marker.expectationPresented,
    },
    currentVersion,
    durationMs: now - marker.quitAt,
    installedVersionMatched,
  });
}

/** Writes the install marker if an update is downloaded or being installed. */
export function persistUpdateInstallMarker(
  { userDataPath, currentVersion }: Installation,
  state: DesktopUpdateState,
  installTrigger: DesktopUpdateInstallTrigger,
): void {
  if (state.status !== "downloaded" && state.status !== "installing") return;
  const marker: DesktopUpdateInstallMarker = {
    version: state.version,
    fromVersion: currentVersion,
    quitAt: Date.now(),
    installPlan: state.status === "downloaded" ? (state.installPlan ?? null) : null,
    installTrigger,
    expectationPresented: true,
  };
  try {
    replaceFileSync(installMarkerFile(userDataPath), `${JSON.stringify(marker)}\n`);
  } catch (error) {
    console.warn("[updater] failed to persist install marker", error);
  }
}

export function clearUpdateInstallMarker(userDataPath: string): void {
  try {
    rmSync(installMarkerFile(userDataPath), { force: true });
  } catch {
    // If the marker cannot be deleted, the next launch reports a failed update.
  }
}

const decodeMarker = Schema.decodeUnknownEither(Schema.parseJson(DesktopUpdateInstallMarker));
