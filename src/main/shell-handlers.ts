/**
 * Handles what can happen before there is a window: calls on the page's channels, links, second
 * launches and quitting.
 */
import { basename, dirname, join } from "node:path";
import { realPath } from "../base/real-path.ts";
import { LOCAL_CACHE_FOLDER_VARIABLE, localCacheFolder } from "../contract/local-cache.ts";
import { setUpDcpHost } from "../dcp-host/application.ts";
import { registerBridgeChannels } from "./bridge-channels.ts";
import { findDeepLinkArgument, handleDeepLink, registerAuthCallback } from "./links/deep-links.ts";
import type { ShellState } from "./shell-state.ts";
import { handleQuit } from "./shut-down.ts";
import { setUpCloudWork } from "./warehouse/cloud-work.ts";
import { showMainWindow } from "./window/window.ts";

export function registerHandlers(
  shell: ShellState,
  given: { readonly mainScripts: string; readonly devWorktree: string | undefined },
): void {
  const { desktop } = shell;
  // The agent server and the helper processes read the folder's path from this variable. They
  // refuse symlinks on the way to a cached file, so symlinks above the folder are resolved here,
  // before an agent runs.
  const localCache = localCacheFolder(process.env, desktop.app.folders.userData);
  const parent = dirname(localCache);
  process.env[LOCAL_CACHE_FOLDER_VARIABLE] = join(realPath(parent) ?? parent, basename(localCache));
  registerAuthCallback(shell);
  setUpCloudWork(shell, given.devWorktree);
  setUpDcpHost({
    desktop,
    sandboxScript: join(given.mainScripts, "dcpSandboxChild.js"),
    writeLocalDcpParquet: async (result) =>
      (await import("../warehouse/parquet/local-results.ts")).writeLocalDcpParquet(result),
  });
  registerBridgeChannels(shell);
  handleQuit(shell);
}

export function handleOpenedUrl(shell: ShellState, url: string): void {
  handleDeepLink(shell, url);
  if (shell.mainWindow === undefined) showMainWindow(shell);
}

export function handleSecondLaunch(shell: ShellState, args: readonly string[]): void {
  const link = findDeepLinkArgument(args, shell.settings.urlScheme);
  // Handle the link first, so that a new window opens its page.
  if (link !== undefined) handleDeepLink(shell, link);
  if (link === undefined || shell.mainWindow === undefined) showMainWindow(shell);
}
