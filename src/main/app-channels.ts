/**
 * Answers the page's questions about the application, and receives its notices about signing in.
 */
import type { DesktopInfoSchema } from "../contract/desktop-contract/files.ts";
import { OpenExternalUrlInputSchema } from "../contract/desktop-contract/files.ts";
import { handleMessage, handleRequest, NoPayload } from "./channels/channel-handlers.ts";
import { captureGetStartedClicked, getDesktopAnalyticsState } from "./instrumentation/analytics.ts";
import type { ShellState } from "./shell-state.ts";
import { restartApplication } from "./shut-down.ts";
import {
  consumeFreshDesktopAuthRequired,
  setFreshDesktopAuthInProgress,
} from "./window/fresh-sign-in-required.ts";
import { beginOrgSwitchWindow, openExternalIfAllowed } from "./window/window-navigation.ts";

/**
 * Connects each channel to a function that works on the given shell. Requests return an answer to
 * the page, while the two handleMessage notices only change state. Channels without input are
 * declared with NoPayload.
 */
export function registerAppChannels(shell: ShellState): void {
  const { settings } = shell;
  const { pageChannels } = shell.desktop;
  handleRequest(pageChannels, "getInfo", NoPayload, () => getDesktopInfo(shell));
  handleRequest(pageChannels, "getAnalytics", NoPayload, () => {
    // Only the id is passed on, so other fields of the analytics state do not reach the page.
    const { distinctId } = getDesktopAnalyticsState();
    return { distinctId };
  });
  // The page learns only whether the address was opened. A refusal is an ordinary answer, not an
  // error.
  handleRequest(pageChannels, "openExternalUrl", OpenExternalUrlInputSchema, async (url) => ({
    success: await openExternalIfAllowed(shell, url, "renderer-bridge"),
  }));
  handleRequest(pageChannels, "captureGetStartedClicked", NoPayload, captureGetStartedClicked);
  handleRequest(pageChannels, "getFreshDesktopAuthRequired", NoPayload, () =>
    consumeFreshDesktopAuthRequired(shell),
  );
  handleMessage(pageChannels, "markFreshDesktopAuthRequired", NoPayload, () =>
    setFreshDesktopAuthInProgress(shell),
  );
  handleMessage(pageChannels, "markOrgSwitchInFlight", NoPayload, () =>
    beginOrgSwitchWindow(shell),
  );
  // A packaged application answers null, whatever origin the settings hold.
  handleRequest(pageChannels, "getDevFrontendOrigin", NoPayload, () =>
    settings.isPackaged ? null : settings.devFrontendOrigin,
  );
  handleRequest(pageChannels, "restartApp", NoPayload, () => restartApplication(shell));
}

/**
 * The return type comes from the contract's schema, so a field that is missing or has the wrong
 * type here fails type checking. The link scheme comes from the settings, the version from the
 * running application.
 */
export function getDesktopInfo({ desktop, settings }: ShellState): typeof DesktopInfoSchema.Type {
  return {
    platform: process.platform,
    arch: process.arch,
    version: desktop.app.version,
    desktopProtocol: settings.urlScheme,
  };
}
