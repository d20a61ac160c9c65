/** Reads cached query results for the page: a whole file, or a range of limited size. */
import { Schema } from "effect";
import { openLinkFree } from "../../base/link-free-files.ts";
import { DesktopFileError } from "../../contract/desktop-contract/errors.ts";
import {
  MAX_LOCAL_CACHE_RANGE_READ_BYTES,
  ReadLocalCacheFileRangeInputSchema,
} from "../../contract/desktop-contract/files.ts";
import {
  InvalidLocalCacheUriError,
  localCacheFolder,
  resolveLocalCacheUri,
} from "../../contract/local-cache.ts";
import type { PageChannels } from "../../platform/desktop.ts";
import { handleRequest } from "../channels/channel-handlers.ts";
import { mapLocalCacheReadError } from "../rpc-port/error-mapping.ts";

export function registerLocalCacheChannels(channels: PageChannels, userDataFolder: string): void {
  handleRequest(channels, "readLocalCacheFile", Schema.Unknown, (uri) => {
    if (typeof uri !== "string") {
      throw new InvalidLocalCacheUriError({ message: "Local cache URI must be a string" });
    }
    return readLocalCacheFile(uri, userDataFolder);
  });
  handleRequest(
    channels,
    "readLocalCacheFileRange",
    ReadLocalCacheFileRangeInputSchema,
    async ({ uri, start, end }) => {
      try {
        const path = resolveLocalCacheUriPath(uri, userDataFolder);
        return await readFileRangeBounded(path, start, end);
      } catch (error) {
        throw error instanceof DesktopFileError ? error : mapLocalCacheReadError(error);
      }
    },
  );
}

/** Returns the whole file, whatever its size. */
export async function readLocalCacheFile(uri: string, userDataFolder: string): Promise<Uint8Array> {
  await using file = await openLinkFree(resolveLocalCacheUriPath(uri, userDataFolder));
  return await file.readFile();
}

/** Returns the path of the cached file that the URI names. */
function resolveLocalCacheUriPath(uri: string, userDataFolder: string): string {
  return resolveLocalCacheUri(localCacheFolder(process.env, userDataFolder), uri);
}

/** Returns the bytes from `start` up to but not including `end`, and the size of the whole file. */
export async function readFileRangeBounded(
  path: string,
  start: number,
  end: number,
): Promise<{ size: number; bytes: Uint8Array<ArrayBuffer> }> {
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end) || start < 0 || end < start) {
    throw readFailed("Invalid cache file range");
  }
  const length = end - start;
  if (length > MAX_LOCAL_CACHE_RANGE_READ_BYTES) {
    const message = "Cache file range exceeds the read limit";
    throw new DesktopFileError({ reason: "TooLarge", message });
  }
  await using file = await openLinkFree(path);
  const status = await file.stat();
  if (!status.isFile()) {
    throw new DesktopFileError({ reason: "NotAFile", message: "Cache file not found" });
  }
  if (!Number.isSafeInteger(status.size) || end > status.size) {
    throw readFailed("Cache file range exceeds file size");
  }
  // Not a `Buffer` from Node's shared pool, which would be sent to the page as a whole.
  const bytes = new Uint8Array(length);
  for (let filled = 0; filled < length;) {
    const { bytesRead } = await file.read(bytes, filled, length - filled, start + filled);
    if (bytesRead === 0) throw readFailed("Cache file changed during the read");
    filled += bytesRead;
  }
  return { size: status.size, bytes };
}

const readFailed = (message: string) => new DesktopFileError({ reason: "ReadFailed", message });
