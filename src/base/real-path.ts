/** Resolves the symlinks in a path, even if its last parts do not exist yet. */
import { lstatSync, realpathSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { hasErrorCode } from "./error-cause.ts";

/** Returns undefined if the path cannot be resolved, for example because of a dangling symlink. */
export function realPath(path: string): string | undefined {
  const whole = resolve(path);
  for (let known = whole; ; known = dirname(known)) {
    try {
      return join(realpathSync.native(known), relative(known, whole));
    } catch (error) {
      if (!hasErrorCode(error, "ENOENT") || known === dirname(known)) return undefined;
      const isLink = lstatSync(known, { throwIfNoEntry: false }) !== undefined;
      if (isLink) return undefined;
    }
  }
}
