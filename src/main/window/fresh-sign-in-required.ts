/**
 * Remembers that the next sign-in must not reuse an old session. This survives a restart, because
 * the application may restart before the user has signed in through the system's browser.
 */
import type { ShellState } from "../shell-state.ts";
import { readWindowState, updateWindowState } from "./window-state.ts";

/** Fields of the stored window state. They are always set and removed together. */
const MARKS = { freshDesktopAuthInProgress: true, freshDesktopAuthRequired: true };

export function setFreshDesktopAuthInProgress(shell: ShellState): void {
  shell.isFreshSignInRequired = true;
  updateWindowState(shell.settings.windowStateFile, MARKS);
}

/**
 * Returns whether a fresh sign-in is required. This stays true until the user has signed in. Stores
 * the marks again, because storing them can have failed before.
 */
export function consumeFreshDesktopAuthRequired(shell: ShellState): boolean {
  const isRequired = isFreshAuthRequired(shell);
  if (isRequired) updateWindowState(shell.settings.windowStateFile, MARKS);
  return isRequired;
}

export function clearFreshDesktopAuthAfterSignIn(shell: ShellState): void {
  const { windowStateFile } = shell.settings;
  if (!isFreshAuthRequired(shell)) return;
  if (readWindowState(windowStateFile).freshDesktopAuthInProgress !== true) return;
  shell.isFreshSignInRequired = false;
  updateWindowState(windowStateFile, {
    freshDesktopAuthInProgress: undefined,
    freshDesktopAuthRequired: undefined,
  });
}

function isFreshAuthRequired({ isFreshSignInRequired, settings }: ShellState): boolean {
  return (
    isFreshSignInRequired ||
    readWindowState(settings.windowStateFile).freshDesktopAuthRequired === true
  );
}
