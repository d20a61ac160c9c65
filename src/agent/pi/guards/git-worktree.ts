/** A linked worktree keeps its git data outside its own folder, and git must reach it from the sandbox. */
import { globSync, realpathSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { readPlainFile } from "../../../base/read-plain-file.ts";
import { realPath } from "../../../base/real-path.ts";

/**
 * The common git directory and the worktree's own, or nothing. The file `.git` can name any folder, so
 * it counts only when that folder is laid out as git does it and points back.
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
 * The data of those worktrees of a repository that lie outside the agent's folders. It says where git
 * finds their settings, and git in the sandbox, which cannot see them, would prune it.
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
