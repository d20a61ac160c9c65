/**
 * A file `commondir` makes git take its settings and hooks from another folder, also the user's own git
 * outside the sandbox. Git keeps one only in the data of a linked worktree. Elsewhere the sandbox cannot
 * shield the name, since git fails over an empty mark, so it is removed after each command.
 */
import { chmodSync, lstatSync, unlinkSync } from "node:fs";
import { join } from "node:path";

export function removePlantedCommondirs(gitDirs: readonly string[]): void {
  for (const gitDir of gitDirs) {
    try {
      // Through a link it could be the rightful file of some worktree.
      if (!lstatSync(gitDir).isDirectory()) continue;
      const file = join(gitDir, "commondir");
      if (!lstatSync(file, { throwIfNoEntry: false })) continue;
      chmodSync(gitDir, lstatSync(gitDir).mode | 0o700); // the command may have locked the folder
      unlinkSync(file);
    } catch {
      // No repository, or nothing that git could read.
    }
  }
}
