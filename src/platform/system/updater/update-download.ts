/**
 * Downloads an update into a file, and checks that its length and hash are those that were signed.
 */
import { createHash } from "node:crypto";
import { open, rm, writeFile } from "node:fs/promises";
import { resumedDownload } from "../../../base/resumed-download.ts";
import { getEncrypted, UnreachableServerError, UpdateError } from "./encrypted-request.ts";
import type { OfferedUpdate } from "./update-feed.ts";

const PROGRESS_EVERY_MS = 250;
/** How long a broken download tries to get a new connection. */
const RESUME_LIMIT_MS = 600_000;

/** Replaces a file that an earlier run has left. After a failure, the file is deleted. */
export async function downloadUpdate(
  { url, size, sha256 }: OfferedUpdate,
  file: string,
  onProgress: (percent: number) => void,
): Promise<void> {
  const hash = createHash("sha256");
  let received = 0;
  let reportedAt = performance.now();
  async function* check(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      received += chunk.length;
      if (received > size) throw wasChanged();
      hash.update(chunk);
      if (performance.now() - reportedAt >= PROGRESS_EVERY_MS) {
        reportedAt = performance.now();
        onProgress((received / size) * 100);
      }
      yield chunk;
    }
    if (received !== size || hash.digest("hex") !== sha256) throw wasChanged();
  }
  try {
    await rm(file, { force: true });
    // Fails if the file exists: another user could have put a symlink there, which would write the
    // download elsewhere.
    await using target = await open(file, "wx", 0o700);
    const image = resumedDownload(await getEncrypted(url), {
      request: (skipped, signal) => getEncrypted(url, { signal, skipped }),
      isTransient: (error) => error instanceof UnreachableServerError,
      limitMs: RESUME_LIMIT_MS,
    });
    await writeFile(target, check(image));
    await target.sync();
  } catch (cause) {
    await rm(file, { force: true }).catch(() => {}); // the first error says more
    if (cause instanceof UpdateError) throw cause;
    const isFull = (cause as NodeJS.ErrnoException).code === "ENOSPC";
    const reason = isFull ? "The disk is full." : "Please retry.";
    throw new UpdateError(`The update could not be downloaded. ${reason}`, { cause });
  }
}

const wasChanged = () =>
  new UpdateError(
    "The downloaded update was damaged or altered, and has been deleted. Please retry.",
  );
