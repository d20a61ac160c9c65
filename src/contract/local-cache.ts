/**
 * Finds files of the local cache of query results. A URI of the cache can be used where an upload
 * URL is expected. Every process that reads or writes the cache must use these functions, so that
 * no key can lead to a file outside the cache.
 */
import { isAbsolute, join, relative, resolve } from "node:path";
import { Schema } from "effect";
import { isInsideOrSameDirectory } from "../base/inside-directory.ts";

const PREFIX = "halvex-local-cache://";
export const LOCAL_CACHE_FOLDER_VARIABLE = "HALVEX_LOCAL_CACHE_DIR";

export class LocalCachePathError extends Schema.TaggedError<LocalCachePathError>()(
  "LocalCachePathError",
  { message: Schema.String, key: Schema.String },
) {}

export class InvalidLocalCacheUriError extends Schema.TaggedError<InvalidLocalCacheUriError>()(
  "InvalidLocalCacheUriError",
  { message: Schema.String },
) {}

/**
 * Returns the folder that the environment variable names. If it is unset or blank, returns a folder
 * in the user's data.
 */
export function localCacheFolder(env: NodeJS.ProcessEnv, userDataFolder: string): string {
  const named = env[LOCAL_CACHE_FOLDER_VARIABLE]?.trim();
  return resolve(named || join(userDataFolder, "query-cache"));
}

export function isLocalCacheUri(text: string): boolean {
  return text.startsWith(PREFIX);
}

/** Returns the key in a URI, or null if there is none. */
export function parseLocalCacheUri(text: string): string | null {
  if (!isLocalCacheUri(text)) return null;
  try {
    return decodeURIComponent(text.slice(PREFIX.length)) || null;
  } catch {
    return null;
  }
}

/** Returns the path of a key's file. Throws a `LocalCachePathError` if it is outside `folder`. */
export function resolveLocalCacheKey(folder: string, key: string): string {
  if (isAbsolute(key)) {
    throw new LocalCachePathError({ message: "Local cache key must be relative", key });
  }
  const root = resolve(folder);
  const path = resolve(root, key);
  // The folder itself is accepted. A name that starts with two dots, such as "..x", is refused,
  // although it would be inside.
  if (!isInsideOrSameDirectory(path, root) || relative(root, path).startsWith("..")) {
    throw new LocalCachePathError({ message: "Local cache key escapes cache root", key });
  }
  return path;
}

/** Returns the path of a URI's file, or throws one of the two errors above. */
export function resolveLocalCacheUri(folder: string, uri: string): string {
  if (!isLocalCacheUri(uri)) {
    throw new InvalidLocalCacheUriError({ message: "Expected local cache URI" });
  }
  const key = parseLocalCacheUri(uri);
  if (key === null) throw new InvalidLocalCacheUriError({ message: "Invalid local cache URI" });
  return resolveLocalCacheKey(folder, key);
}
