/** Reads a file from a folder where an untrusted program may have replaced it. */
import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";

/** Throws if the path is a symlink or a named pipe, for example. */
export function readPlainFile(path: string): string {
  const file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    if (!fstatSync(file).isFile()) throw new Error(`Not a regular file: ${path}`);
    return readFileSync(file, "utf8");
  } finally {
    closeSync(file);
  }
}
