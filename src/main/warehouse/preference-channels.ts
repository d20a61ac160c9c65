/**
 * Lets the page read and change the user's preferences for auto-sync, data sources and sign-ins.
 * Every window is told about each change.
 */
import { DesktopEventChannels } from "../../contract/desktop-contract/channels.ts";
import {
  AutoSyncPrefSchema,
  ExternalAuthBrowserPrefSchema,
  LocalDesktopSourceStateSetInputSchema,
} from "../../contract/desktop-contract/preferences.ts";
import type { Desktop } from "../../platform/desktop.ts";
import {
  isAutoSyncEnabled,
  onAutoSyncEnabledChange,
  setAutoSyncEnabled,
} from "../../warehouse/preferences/auto-sync.ts";
import {
  dismissLegacyAutoSyncMigration,
  getLocalDesktopSourceState,
  onLocalDesktopSourceStateChange,
  setLocalDesktopSourceEnabled,
} from "../../warehouse/preferences/local-sources.ts";
import {
  isExternalAuthBrowserSuppressed,
  onExternalAuthBrowserSuppressedChange,
  setExternalAuthBrowserSuppressed,
} from "../../warehouse/preferences/sign-in-browser.ts";
import { handleRequest, NoPayload } from "../channels/channel-handlers.ts";

export function registerPreferenceChannels({ pageChannels, windows }: Desktop): void {
  handleRequest(pageChannels, "autoSyncPrefGet", NoPayload, () => ({
    autoSyncEnabled: isAutoSyncEnabled(),
  }));
  handleRequest(pageChannels, "autoSyncPrefSet", AutoSyncPrefSchema, ({ autoSyncEnabled }) =>
    setAutoSyncEnabled(autoSyncEnabled),
  );
  handleRequest(pageChannels, "localDesktopSourceStateGet", NoPayload, getLocalDesktopSourceState);
  handleRequest(
    pageChannels,
    "localDesktopSourceStateSet",
    LocalDesktopSourceStateSetInputSchema,
    setLocalDesktopSourceEnabled,
  );
  handleRequest(
    pageChannels,
    "localDesktopSourceStateMigrationDismiss",
    NoPayload,
    dismissLegacyAutoSyncMigration,
  );
  handleRequest(pageChannels, "externalAuthBrowserPrefGet", NoPayload, () => ({
    suppressed: isExternalAuthBrowserSuppressed(),
  }));
  handleRequest(
    pageChannels,
    "externalAuthBrowserPrefSet",
    ExternalAuthBrowserPrefSchema,
    ({ suppressed }) => setExternalAuthBrowserSuppressed(suppressed, "renderer-settings"),
  );

  const broadcast = (event: keyof typeof DesktopEventChannels, payload: object) => {
    for (const { page } of windows.all) page.send(DesktopEventChannels[event], payload);
  };
  onAutoSyncEnabledChange((autoSyncEnabled) => {
    broadcast("autoSyncEnabledChanged", { autoSyncEnabled });
    // The state of the data sources says whether auto-sync is paused, so it has changed too.
    broadcast("localDesktopSourceStateChanged", getLocalDesktopSourceState());
  });
  onLocalDesktopSourceStateChange((state) => broadcast("localDesktopSourceStateChanged", state));
  onExternalAuthBrowserSuppressedChange((suppressed) =>
    broadcast("externalAuthBrowserSuppressedChanged", { suppressed }),
  );
}
