/**
 * Marks that the next sign-in must not reuse an old session. They survive restarts, because a sign-in in
 * the system browser can outlast the application.
 */
import type { ShellState } from "../shell-state.ts";
import { readWindowState, updateWindowState } from "./window-state.ts";

const MARKS = { freshDesktopAuthInProgress: true, freshDesktopAuthRequired: true };

export function setFreshDesktopAuthInProgress(shell: ShellState): void {
  shell.isFreshSignInRequired = true;
  updateWindowState(shell.settings.windowStateFile, MARKS);
}

/** The page asks; the marks stay until it has signed in. */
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
