/** Where a path really leads, also one whose end does not exist yet. */
import { lstatSync, realpathSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { hasErrorCode } from "./error-cause.ts";

/** Nothing when that cannot be told, as with a link that leads nowhere yet. */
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
