/** Implements `Desktop` with an installed browser of the Chromium family. */
import { join } from "node:path";
import type { Desktop } from "../desktop.ts";
import { createPageChannels } from "../page-channels.ts";
import { createPortPair } from "../ports.ts";
import { showFailure } from "../system/failure-notice.ts";
import { startHelper } from "../system/helper-process.ts";
import { openExternally } from "../system/open-externally.ts";
import { createSecretStorage } from "../system/secret-storage.ts";
import type { UpdateFeedSettings } from "../system/updater/update-feed.ts";
import type { ChromiumUpdater } from "../system/updater/updater.ts";
import { registerUrlScheme, unregisterUrlScheme } from "../system/url-scheme.ts";
import { createWindows } from "./app-window.ts";
import { createApp, type Installation } from "./app.ts";
import { createBrowser } from "./browser.ts";
import { createDialogs } from "./dialogs.ts";
import { createMenus } from "./menus.ts";
import { createNotifications } from "./notifications.ts";
import { createWebSession } from "./web-session.ts";
import { installWindowEntry } from "./window-class.ts";

export interface ChromiumDesktopOptions extends Installation {
  /** Background of a window whose page is not loaded yet. */
  readonly backgroundColor: string;
  /** Absent for an installation that does not update itself. */
  readonly updateFeed?: UpdateFeedSettings | undefined;
}

export function createChromiumDesktop(options: ChromiumDesktopOptions): Desktop {
  const pageChannels = createPageChannels();
  const secretStorage = createSecretStorage();
  const app = createApp(options, {
    start: () => Promise.all([ui().browser.start(), secretStorage.load(app.name)]),
    closeWindows: async () => {
      const closed = ui().windows.all.map(
        (window) => new Promise<void>((resolve) => window.on("closed", resolve)),
      );
      await Promise.all([ui().browser.close(), ...closed]);
    },
    finish: () => updater?.installAtExit(),
  });
  let updater: ChromiumUpdater | undefined;

  /**
   * Created when first needed: the browser's folder depends on the application's name, which is not
   * set yet when this object is created.
   */
  const ui = () => (openedUi ??= openUi());
  let openedUi: ReturnType<typeof openUi> | undefined;
  const openUi = () => {
    const browser = createBrowser({
      profile: join(app.folders.userData, "browser"),
      name: app.name,
      backgroundColor: options.backgroundColor,
    });
    const webSession = createWebSession(browser);
    const { reportAllWindowsClosed } = app;
    const showIcon = (file: string) => void installWindowEntry(app, file);
    const windows = createWindows(
      browser,
      pageChannels,
      webSession,
      reportAllWindowsClosed,
      showIcon,
    );
    return {
      browser,
      webSession,
      windows,
      dialogs: createDialogs(browser),
      showNotification: createNotifications(browser, windows),
      menus: createMenus(windows, () => app.quit()),
    };
  };

  /**
   * Runs changes one after the other: the application may unregister a scheme and register it at
   * once.
   */
  let schemes: Promise<void> = Promise.resolve();
  const changeSchemes = (change: () => Promise<void>) => {
    schemes = schemes.then(change).catch((error: unknown) => {
      console.warn("The handler of a URL scheme could not be changed:", error);
    });
  };

  return {
    app,
    get windows() {
      return ui().windows;
    },
    get webSession() {
      return ui().webSession;
    },
    pageChannels,
    get dialogs() {
      return ui().dialogs;
    },
    get menus() {
      return ui().menus;
    },
    secretStorage,
    createPortPair,
    startHelper,
    openExternally,
    showFailure,
    showNotification: (notice) => ui().showNotification(notice),
    setBadgeCount: () => false,
    registerShortcut: (keys, run) =>
      ui().windows.onKeys((pressed) => {
        if (pressed === keys) run();
      }),
    registerUrlScheme(scheme, command = app.command) {
      const { name: applicationName } = app;
      changeSchemes(() => registerUrlScheme({ applicationName, scheme, ...command }));
    },
    unregisterUrlScheme(scheme) {
      const { name: applicationName } = app;
      changeSchemes(() => unregisterUrlScheme({ applicationName, scheme }));
    },
    async loadUpdater() {
      const { createUpdater } = await import("../system/updater/updater.ts");
      updater ??= createUpdater(app, options.updateFeed);
      return updater;
    },
  };
}
