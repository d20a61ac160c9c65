/** Puts a new AppImage in place of the one that the application runs from. */
import { createHash } from "node:crypto";
import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  openSync,
  readSync,
  realpathSync,
  renameSync,
  statSync,
} from "node:fs";
import { dirname, sep } from "node:path";

/**
 * Returns the AppImage that this process runs from. Its environment variables are not enough to
 * tell: programs that were started from an AppImage, such as a terminal, inherit them.
 */
export function findOwnAppImage(): string | undefined {
  const { APPIMAGE, APPDIR } = process.env;
  const script = process.argv[1];
  if (process.platform !== "linux" || !APPIMAGE || !APPDIR || script === undefined) {
    return undefined;
  }
  try {
    return realpathSync(script).startsWith(realpathSync(APPDIR) + sep)
      ? realpathSync(APPIMAGE)
      : undefined;
  } catch {
    return undefined; // one of the files is gone
  }
}

/** Throws if the image cannot be replaced. */
export function checkReplaceable(image: string): void {
  const folder = dirname(image);
  try {
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    const message = `The update cannot be installed, because you cannot write to ${folder}.`;
    throw new Error(message, { cause });
  }
}

/**
 * Synchronous, because it is the last step of the process. The file is replaced in one step, so the
 * image is always complete, either the old or the new one. The old one may still be running.
 */
export function replaceAppImage(image: string, downloaded: string, sha256: string): void {
  if (hashFile(downloaded) !== sha256) {
    throw new Error("The downloaded update was changed and is not installed.");
  }
  chmodSync(downloaded, statSync(image).mode);
  renameSync(downloaded, image);
}

function hashFile(file: string): string {
  const hash = createHash("sha256");
  const piece = Buffer.allocUnsafe(1024 * 1024);
  const descriptor = openSync(file, "r");
  try {
    for (let length; (length = readSync(descriptor, piece)) > 0;) {
      hash.update(piece.subarray(0, length));
    }
  } finally {
    closeSync(descriptor);
  }
  return hash.digest("hex");
}
