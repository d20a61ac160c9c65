/** Reads a file in a place where somebody untrusted may have put something else under its name. */
import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";

/** Neither follows a link nor waits on a pipe. */
export function readPlainFile(path: string): string {
  const file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    if (!fstatSync(file).isFile()) throw new Error(`Not a regular file: ${path}`);
    return readFileSync(file, "utf8");
  } finally {
    closeSync(file);
  }
}
