/**
 * On Linux, commands see an empty folder in the place of the home folder, which is gone when they end.
 * This module says what has to be in it, beside the files and folders that the sandbox shows there.
 * `run-command.sh` puts it there, and saves what a command has written into this folder.
 */
import { existsSync, globSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { isInsideDirectory, isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { realPath } from "../../../base/real-path.ts";
import { placeIn, type SandboxPolicy } from "./sandbox-policy.ts";

export interface HiddenHome {
  /** The real path of the home folder. */
  readonly path: string;
  /** Symlinks of the user that commands need, with their targets. */
  readonly links: readonly (readonly [name: string, target: string])[];
}

/**
 * Returns the hidden home folder, and what the sandbox has to show and hide for it. No home folder is
 * hidden if the agent works there. `agentDir` is any folder in it that exists and is never shown.
 *
 * Many users have a `~/.gitconfig` that is a symlink into a repository with all their settings. An
 * agent that works in that repository can replace the file there by a symlink to any other folder
 * of the user, and the sandbox would show that folder to the next command. So the sandbox does not
 * follow the user's symlink. Instead, commands find the same symlink in the hidden home folder.
 */
export function hideHome(
  homeDir: string,
  agentDir: string,
  { allowRead, allowWrite, denyRead }: SandboxPolicy["filesystem"],
): {
  readonly allowRead: string[];
  readonly denyRead: string[];
  readonly hiddenHome: HiddenHome | undefined;
} {
  const home = realPath(homeDir) ?? homeDir;
  const shown = [...allowWrite];
  const links: [name: string, target: string][] = [];
  for (const path of allowRead.filter((each) => !allowWrite.includes(each))) {
    const given = [homeDir, home].find((folder) => isInsideDirectory(path, folder));
    const name = given && relative(given, path);
    const real = realPath(path) ?? path;
    // Commands see everything outside the home folder, such as settings in `/nix/store`.
    const isOutside = name && !isInsideOrSameDirectory(real, home);
    const place = placeIn(allowWrite, path) ?? (isOutside ? real : undefined);
    // Behind a linked folder, such as `~/.config`, the sandbox shows a file only by its real path.
    const target = place ?? join(realPath(dirname(path)) ?? dirname(path), basename(path));
    if (place === undefined || place === path) shown.push(target);
    if (name && target !== join(home, name) && existsSync(path)) links.push([name, target]);
  }
  const isVisible = allowWrite.some((path) =>
    isInsideOrSameDirectory(home, realPath(path) ?? path),
  );
  if (isVisible) return { allowRead: shown, denyRead, hiddenHome: undefined };

  // An agent of another chat can still put such a symlink there, and the sandbox follows it. But it
  // follows none to a folder that is denied inside the home folder, nor to one that contains such a
  // folder. So `.ssh` also closes symlinks to the whole home folder, and `agentDir` does so for
  // users without `.ssh`. Where the agent works, git would take hidden files for deleted.
  const denied = [join(home, ".ssh"), agentDir].filter(
    (path) => placeIn(allowWrite, path) === undefined,
  );
  return {
    allowRead: shown,
    denyRead: [...denyRead, ...denied],
    hiddenHome: { path: home, links },
  };
}

/**
 * Returns the names of folders that exist in the real home folder, and that the command names. In the
 * hidden one, closed folders take their place. So `mv photos ~/Pictures` fails, where the user would
 * lose the photos, and `ls ~/Pictures` does not say that there is no such folder. What programs keep
 * for themselves, in `.cache` or `go`, stays open to them.
 */
export const closedFolders = ({ path }: HiddenHome, command: string): string[] =>
  globSync("[!.]*", { cwd: path, withFileTypes: true })
    .filter((entry) => !entry.isFile() && entry.name !== "go" && command.includes(entry.name))
    .map(({ name }) => name);
