/**
 * Files of the local query-result cache, named by URIs in place of upload addresses. Every process
 * that reads or writes the cache finds its folder and its files with these functions, so that no key
 * can name a file elsewhere.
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

/** A blank variable counts as unset. */
export function localCacheFolder(env: NodeJS.ProcessEnv, userDataFolder: string): string {
  const named = env[LOCAL_CACHE_FOLDER_VARIABLE]?.trim();
  return resolve(named || join(userDataFolder, "query-cache"));
}

export function isLocalCacheUri(text: string): boolean {
  return text.startsWith(PREFIX);
}

/** The key that the URI names, or null when it names none. */
export function parseLocalCacheUri(text: string): string | null {
  if (!isLocalCacheUri(text)) return null;
  try {
    return decodeURIComponent(text.slice(PREFIX.length)) || null;
  } catch {
    return null;
  }
}

/** The file of a key below the folder, or a `LocalCachePathError`. */
export function resolveLocalCacheKey(folder: string, key: string): string {
  if (isAbsolute(key)) {
    throw new LocalCachePathError({ message: "Local cache key must be relative", key });
  }
  const root = resolve(folder);
  const path = resolve(root, key);
  // The root itself passes, and a first name that merely begins with two dots does not.
  if (!isInsideOrSameDirectory(path, root) || relative(root, path).startsWith("..")) {
    throw new LocalCachePathError({ message: "Local cache key escapes cache root", key });
  }
  return path;
}

/** The file of a URI below the folder, or one of the two errors above. */
export function resolveLocalCacheUri(folder: string, uri: string): string {
  if (!isLocalCacheUri(uri)) {
    throw new InvalidLocalCacheUriError({ message: "Expected local cache URI" });
  }
  const key = parseLocalCacheUri(uri);
  if (key === null) throw new InvalidLocalCacheUriError({ message: "Invalid local cache URI" });
  return resolveLocalCacheKey(folder, key);
}
