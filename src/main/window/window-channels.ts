/** The page's requests about its window: font size, notifications and the badge. */
import {
  DesktopFontSizePrefSetInputSchema,
  type DesktopFontSizePrefStateSchema,
} from "../../contract/desktop-contract/preferences.ts";
import {
  AppBadgeCountSchema,
  DesktopNotificationSchema,
} from "../../contract/desktop-contract/sign-in.ts";
import { handleMessage, handleRequest, NoPayload } from "../channels/channel-handlers.ts";
import type { ShellState } from "../shell-state.ts";
import { readDesktopFontSizePref, writeDesktopFontSizePref } from "./font-size-pref.ts";
import { showDesktopNotification } from "./notifications.ts";

export function registerWindowChannels(shell: ShellState): void {
  const { desktop } = shell;
  const { pageChannels } = desktop;
  const { userData } = desktop.app.folders;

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

  handleMessage(pageChannels, "showNotification", DesktopNotificationSchema, (notice) =>
    showDesktopNotification(shell, notice),
  );
  handleRequest(pageChannels, "setAppBadgeCount", AppBadgeCountSchema, ({ count }) =>
    desktop.setBadgeCount(count),
  );
}
