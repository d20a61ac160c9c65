/**
 * Tells whether a path is inside a folder. Only the texts are compared, so callers must resolve
 * symlinks first.
 */
import { isAbsolute, relative, sep } from "node:path";

/**
 * Returns false for the folder itself. Files in the folder count even if their names begin with two
 * dots.
 */
export function isInsideDirectory(path: string, directory: string): boolean {
  const way = relative(directory, path);
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export function isInsideOrSameDirectory(path: string, directory: string): boolean {
  return relative(directory, path) === "" || isInsideDirectory(path, directory);
}
