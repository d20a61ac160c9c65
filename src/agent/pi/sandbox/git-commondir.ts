/**
 * A file `commondir` makes git take its settings and hooks from another folder. This also affects
 * the user's own git, which runs outside the sandbox. Git itself only writes such a file into the
 * data of a linked worktree. In other repositories the sandbox cannot block the name, because git
 * fails if it finds an empty file there. So the file is deleted after each command.
 */
import { chmodSync, lstatSync, statSync, unlinkSync } from "node:fs";
import { join } from "node:path";
import { holdFolder } from "../../../base/link-free-files.ts";

/** All paths in `gitDirs` must be real paths. */
export function removePlantedCommondirs(gitDirs: readonly string[]): void {
  for (const gitDir of gitDirs) {
    try {
      // Fails if the folder is a symlink. It could lead to the data of a linked worktree, which
      // needs its `commondir`.
      using folder = holdFolder(gitDir);
      const file = join(folder.path, "commondir");
      if (!lstatSync(file, { throwIfNoEntry: false })) continue;
      chmodSync(folder.path, statSync(folder.path).mode | 0o700); // the folder can be read-only
      unlinkSync(file);
    } catch {
      // There is no repository, or no file that git could read.
    }
  }
}
