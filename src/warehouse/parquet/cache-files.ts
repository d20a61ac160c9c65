/** Puts a finished file into the local cache, where the window may be reading at any moment. */
import { copyLinkFree } from "../../base/link-free-files.ts";
import {
  LOCAL_CACHE_FOLDER_VARIABLE,
  LocalCachePathError,
  resolveLocalCacheKey,
} from "../../contract/local-cache.ts";

/** Main sets it for itself and for the warehouse process; empty elsewhere. */
export const cacheRoot = (): string => process.env[LOCAL_CACHE_FOLDER_VARIABLE]?.trim() ?? "";

export async function copyIntoCache(file: string, key: string): Promise<void> {
  const root = cacheRoot();
  if (root === "") {
    const message = `${LOCAL_CACHE_FOLDER_VARIABLE} is required for local cache writes`;
    throw new LocalCachePathError({ message, key });
  }
  const target = resolveLocalCacheKey(root, key);
  // A key such as "." names the folder itself, and the copy would be made beside it.
  if (target === resolveLocalCacheKey(root, ".")) {
    throw new LocalCachePathError({ message: "Local cache key escapes cache root", key });
  }
  await copyLinkFree(file, target);
}
