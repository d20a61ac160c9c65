/** Everything that must answer before there is a window: the page's channels, links, later launches and a quit. */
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
  // The agent server and the helper processes look for it there. They follow no link on the way to a
  // file of the cache, so those that lead to its folder are resolved now, before an agent runs.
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
  // First, so that a new window starts with its page.
  if (link !== undefined) handleDeepLink(shell, link);
  if (link === undefined || shell.mainWindow === undefined) showMainWindow(shell);
}
