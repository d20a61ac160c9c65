/**
 * Finds the git data of linked worktrees. It lies outside their own folders, and git must reach it
 * from the sandbox.
 */
import { globSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { readPlainFile } from "../../../base/read-plain-file.ts";
import { realPath } from "../../../base/real-path.ts";

/**
 * Returns the repository's common git directory and the worktree's own, or nothing if `cwd` is not
 * a linked worktree. The file `.git` can name any folder. So that folder must have git's layout and
 * point back to the worktree.
 */
export function detectGitWorktreeMetadata(cwd: string): string[] {
  try {
    const worktree = realpathSync(cwd);
    const link = join(worktree, ".git");
    const named = /^gitdir:\s*(.+)$/m.exec(readPlainFile(link))?.[1];
    if (named === undefined) return [];
    const own = realpathSync(resolve(worktree, named));
    const wayToCommon = readPlainFile(join(own, "commondir")).trim();
    const wayBack = readPlainFile(join(own, "gitdir")).trim();
    const common = realpathSync(resolve(own, wayToCommon));
    const isLinkedWorktree =
      !isInsideOrSameDirectory(own, worktree) &&
      ["../..", "..\\.."].includes(wayToCommon) &&
      realpathSync(resolve(own, wayBack)) === link &&
      dirname(own) === join(common, "worktrees");
    return isLinkedWorktree ? [common, own] : [];
  } catch {
    return [];
  }
}

/**
 * Returns the git data of a repository's linked worktrees that lie outside the agent's folders.
 * Commands must not change this data, because it tells git where to find the settings of a
 * worktree. And git in the sandbox would delete it, because it cannot see the worktree.
 */
export function foreignWorktreeData(gitDir: string, writable: readonly string[]): string[] {
  return globSync("worktrees/*/gitdir", { cwd: gitDir }).flatMap((name) => {
    const data = dirname(join(gitDir, name));
    try {
      const link = realpathSync(resolve(data, readPlainFile(join(gitDir, name)).trim()));
      const isOurs = (folder: string) => isInsideOrSameDirectory(link, realPath(folder) ?? folder);
      return writable.some(isOurs) ? [] : [data];
    } catch {
      return []; // the worktree is gone
    }
  });
}
