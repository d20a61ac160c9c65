/**
 * Finds files that ship with the application: in its resources, or somewhere in a developer's
 * checkout.
 */
import { existsSync } from "node:fs";
import { dirname } from "node:path";

export const firstExistingPath = (paths: readonly string[]) =>
  paths.find((path) => existsSync(path));

/** Returns the folder and its parents, nearest first, without the root of the file system. */
export function foldersUpFrom(folder: string): string[] {
  return dirname(folder) === folder ? [] : [folder, ...foldersUpFrom(dirname(folder))];
}
