/**
 * Copies a file into the local cache. The copy appears there only when it is complete, because the
 * window may read it at any moment.
 */
import { copyLinkFree } from "../../base/link-free-files.ts";
import {
  LOCAL_CACHE_FOLDER_VARIABLE,
  LocalCachePathError,
  resolveLocalCacheKey,
} from "../../contract/local-cache.ts";

/**
 * The folder of the local cache, or "" if the variable is not set. The main process sets it for
 * itself and for the warehouse process.
 */
export const cacheRoot = (): string => process.env[LOCAL_CACHE_FOLDER_VARIABLE]?.trim() ?? "";

export async function copyIntoCache(file: string, key: string): Promise<void> {
  const root = cacheRoot();
  if (root === "") {
    const message = `${LOCAL_CACHE_FOLDER_VARIABLE} is required for local cache writes`;
    throw new LocalCachePathError({ message, key });
  }
  const target = resolveLocalCacheKey(root, key);
  // Refuse a key such as ".", which names the cache folder itself. The copy would be written beside
  // that folder.
  if (target === resolveLocalCacheKey(root, ".")) {
    throw new LocalCachePathError({ message: "Local cache key escapes cache root", key });
  }
  await copyLinkFree(file, target);
}
