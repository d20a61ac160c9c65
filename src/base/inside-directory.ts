/**
 * Tells whether a path is inside a folder. Only the texts are compared, so callers must resolve
 * symlinks first.
 */
import { isAbsolute, relative, sep } from "node:path";

/** The folder itself does not count as inside. A file whose name begins with two dots does. */
export function isInsideDirectory(path: string, directory: string): boolean {
  const way = relative(directory, path);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export function isInsideOrSameDirectory(path: string, directory: string): boolean {
  return relative(directory, path) === "" || isInsideDirectory(path, directory);
}
