/**
 * Updates an AppImage. It reads a signed feed, downloads the new image beside the old one, and
 * replaces the old one as the application ends. In other installations, no check finds an update.
 */
import { existsSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { App, Updater, UpdaterEvents } from "../../desktop.ts";
import { Listeners } from "../../listeners.ts";
import { checkReplaceable, replaceAppImage } from "./appimage-replacement.ts";
import { downloadUpdate } from "./update-download.ts";
import { createUpdateFeed, type OfferedUpdate, type UpdateFeedSettings } from "./update-feed.ts";

export interface ChromiumUpdater extends Updater {
  /** Called as the last step of a quit. A failure raises "error". */
  installAtExit(): void;
}

/** Fails when the feed's settings are malformed. */
export function createUpdater(
  app: Pick<App, "version" | "appImage" | "quit">,
  settings: UpdateFeedSettings | undefined,
): ChromiumUpdater {
  const events = new Listeners<UpdaterEvents>();
  const source = findSource(app, settings);
  let offered: OfferedUpdate | undefined;
  let downloaded: OfferedUpdate | undefined;

  return {
    async check() {
      offered = await source?.feed.findUpdate();
      if (offered === undefined) return events.emit("notAvailable", {});
      events.emit("available", { version: offered.version });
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
        throw new Error(
          "The downloaded update has been deleted. Restart the application to download it again.",
        );
      }
      checkReplaceable(source.image);
      events.emit("quittingForUpdate", {});
      app.quit();
    },
    installAtExit() {
      if (source === undefined || downloaded === undefined) return;
      try {
        replaceAppImage(source.image, source.download, downloaded.sha256);
      } catch (error) {
        console.error("The update could not be installed:", error);
        events.emit("error", error as Error);
      }
    },
    on: (event, listener) => events.on(event, listener),
  };
}

/**
 * Returns the feed and the image that is to be replaced. Logs the reason if there are no updates.
 */
function findSource(
  { version, appImage: image }: Pick<App, "version" | "appImage">,
  settings: UpdateFeedSettings | undefined,
) {
  if (settings === undefined) return noUpdates("no feed is set");
  const target = `${process.platform}-${process.arch}`;
  const feed = createUpdateFeed(settings, { version, target });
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
