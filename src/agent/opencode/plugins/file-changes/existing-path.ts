import { existsSync, readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/**
 * Returns the path that a file really has. In names that come from a Mac, accents are characters of
 * their own. Models write "é" as one character, and would create a second file on Linux.
 */
export function existingPath(path: string): string {
  if (/^[\0-\x7F]*$/.test(path) || existsSync(path)) return path;
  const folder = existingPath(dirname(path));
  const name = basename(path);
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return join(folder, names.find((each) => each.normalize() === name.normalize()) ?? name);
}
