/**
 * The update service of an AppImage: a signed feed, a download beside the image, and the exchange of the two
 * files when the application has ended. Other installations have none: every check finds nothing.
 */
import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { App, Updater, UpdaterEvents } from "../../desktop.ts";
import { Listeners } from "../../listeners.ts";
import { checkReplaceable, findOwnAppImage, replaceAppImage } from "./appimage-replacement.ts";
import { downloadUpdate } from "./update-download.ts";
import { createUpdateFeed, type OfferedUpdate, type UpdateFeedSettings } from "./update-feed.ts";

export interface ChromiumUpdater extends Updater {
  /** The last step of a quit. A failure is an "error" event. */
  installAtExit(): void;
}

/** Fails when the feed's settings are malformed. */
export function createUpdater(
  app: Pick<App, "version" | "quit" | "relaunchAfterExit">,
  settings: UpdateFeedSettings | undefined,
): ChromiumUpdater {
  const events = new Listeners<UpdaterEvents>();
  const source = findSource(app.version, settings);
  let behaviour = { downloadAutomatically: false, installOnQuit: false, startAfterInstall: false };
  let offered: OfferedUpdate | undefined;
  let downloaded: OfferedUpdate | undefined;
  let isHandedOver = false;

  const updater: ChromiumUpdater = {
    configure: (given) => void (behaviour = given),
    async check() {
      offered = await source?.feed.findUpdate();
      if (offered === undefined) return events.emit("notAvailable", {});
      events.emit("available", { version: offered.version });
      if (behaviour.downloadAutomatically) await updater.download();
    },
    async download() {
      if (source === undefined || offered === undefined) throw new Error("There is no update.");
      const update = offered;
      downloaded = undefined;
      await downloadUpdate(update, source.download, (percent) =>
        events.emit("progress", { percent }),
      );
      downloaded = update;
      events.emit("downloaded", { version: update.version });
    },
    quitAndInstall() {
      if (source === undefined || downloaded === undefined || !existsSync(source.download)) {
        throw new Error("The downloaded update is gone. Restart the application to load it again.");
      }
      checkReplaceable(source.image);
      isHandedOver = true;
      events.emit("quittingForUpdate", {});
      if (behaviour.startAfterInstall) app.relaunchAfterExit();
      app.quit();
    },
    installAtExit() {
      if (source === undefined || downloaded === undefined) return;
      if (!behaviour.installOnQuit && !isHandedOver) return;
      try {
        replaceAppImage(source.image, source.download, downloaded.sha256);
      } catch (error) {
        console.error("The update could not be installed:", error);
        events.emit("error", error as Error);
      }
    },
    on: (event, listener) => events.on(event, listener),
  };
  return updater;
}

/** Where updates come from and what they replace. Without that, the log says why. */
function findSource(version: string, settings: UpdateFeedSettings | undefined) {
  if (settings === undefined) return noUpdates("no feed is set");
  const target = `${process.platform}-${process.arch}`;
  const feed = createUpdateFeed(settings, { version, target });
  const image = findOwnAppImage();
  if (image === undefined) return noUpdates("the application does not run from an AppImage");
  try {
    checkReplaceable(image);
  } catch (error) {
    return noUpdates(String(error));
  }
  // Beside the image, because a file can only be renamed within one file system.
  return { feed, image, download: join(dirname(image), `.${basename(image)}.update`) };
}

function noUpdates(reason: string): undefined {
  console.log(`This installation does not update itself: ${reason}`);
}
