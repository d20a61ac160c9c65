/** The window's requests around small state of the application, notifications and restarts. */
import {
  CodeIndexingRunGetInputSchema,
  CodeIndexingRunMarkInputSchema,
} from "../../contract/desktop-contract/local-agent.ts";
import {
  DesktopFontSizePrefSetInputSchema,
  type DesktopFontSizePrefStateSchema,
} from "../../contract/desktop-contract/preferences.ts";
import {
  AppBadgeCountSchema,
  DesktopNotificationSchema,
} from "../../contract/desktop-contract/sign-in.ts";
import { readDesktopFontSizePref, writeDesktopFontSizePref } from "./font-size-pref.ts";
import type { ShellState } from "../shell-state.ts";
import { restartApplication } from "../shut-down.ts";
import {
  clearCodeIndexingRun,
  getCodeIndexingRun,
  markCodeIndexingRun,
} from "../repo-archives/code-indexing-runs.ts";
import { showDesktopNotification } from "./notifications.ts";
import { handleRequest, hearMessage, NoPayload } from "../channels/page-channels.ts";

export function registerAppChannels(shell: ShellState): void {
  const { desktop, settings } = shell;
  const { pageChannels } = desktop;
  const { userData } = desktop.app.folders;

  handleRequest(pageChannels, "codeIndexingRunGet", CodeIndexingRunGetInputSchema, ({ runKey }) =>
    getCodeIndexingRun(userData, runKey),
  );
  handleRequest(pageChannels, "codeIndexingRunMarkStarted", CodeIndexingRunMarkInputSchema, (run) =>
    markCodeIndexingRun(userData, "started", run),
  );
  handleRequest(
    pageChannels,
    "codeIndexingRunMarkAccepted",
    CodeIndexingRunMarkInputSchema,
    (run) => markCodeIndexingRun(userData, "accepted", run),
  );
  handleRequest(pageChannels, "codeIndexingRunClear", CodeIndexingRunGetInputSchema, ({ runKey }) =>
    clearCodeIndexingRun(userData, runKey),
  );

  handleRequest(
    pageChannels,
    "desktopFontSizePrefGet",
    NoPayload,
    (): typeof DesktopFontSizePrefStateSchema.Type => {
      const defaultFontSize = readDesktopFontSizePref(userData);
      return {
        defaultFontSize,
        appliedDefaultFontSize: shell.appliedFontSize ?? defaultFontSize,
      };
    },
  );
  handleRequest(
    pageChannels,
    "desktopFontSizePrefSet",
    DesktopFontSizePrefSetInputSchema,
    ({ defaultFontSize }) => writeDesktopFontSizePref(userData, defaultFontSize),
  );

  hearMessage(pageChannels, "showNotification", DesktopNotificationSchema, (notice) =>
    showDesktopNotification(shell, notice),
  );
  handleRequest(pageChannels, "setAppBadgeCount", AppBadgeCountSchema, ({ count }) =>
    desktop.setBadgeCount(count),
  );
  handleRequest(pageChannels, "getDevFrontendOrigin", NoPayload, () =>
    settings.isPackaged ? null : settings.devFrontendOrigin,
  );
  handleRequest(pageChannels, "restartApp", NoPayload, () => restartApplication(shell));
}
