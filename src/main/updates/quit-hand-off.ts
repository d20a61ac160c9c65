/** What becomes of a loaded update when the application quits: it is installed then. */
import type { DesktopUpdateState } from "../../contract/desktop-contract/updates.ts";
import type { Updater } from "../../platform/desktop.ts";
import {
  clearUpdateInstallMarker,
  type Installation,
  persistUpdateInstallMarker,
} from "./install-marker.ts";
import { type DesktopUpdatePhase, installAtQuitPhase } from "./update-phases.ts";

/** Gives the phase to report; an installation that the user asked for was reported then. */
export function persistInstallMarkerForQuit(
  installation: Installation,
  state: DesktopUpdateState,
): DesktopUpdatePhase | undefined {
  const isRequested = state.status === "installing";
  persistUpdateInstallMarker(installation, state, isRequested ? "immediate" : "app-quit");
  return isRequested ? undefined : installAtQuitPhase(state);
}

/** Answers whether the updater ends the application. Otherwise the caller does. */
export function handOffQuitToUpdater(
  { userDataPath }: Installation,
  { status }: DesktopUpdateState,
  updater: Updater | undefined,
): boolean {
  if (updater === undefined || (status !== "downloaded" && status !== "installing")) return false;
  try {
    updater.quitAndInstall();
    return true;
  } catch (error) {
    clearUpdateInstallMarker(userDataPath);
    console.warn("[updater] quitAndInstall on quit failed", error);
    return false;
  }
}
