/** Reads a plugin's files. No symlink or relative path can lead outside its workspace. */
import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  readFileSync,
  realpathSync,
} from "node:fs";
import { join, relative, resolve, sep } from "node:path";
import { Data } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { isInsideDirectory, isInsideOrSameDirectory } from "../../base/inside-directory.ts";

export class DcpSafeReadError extends Data.TaggedError("DcpSafeReadError")<{
  readonly message: string;
}> {}

export interface PluginFolder {
  readonly pluginPath: string;
  /** Roots and the folders above them may be symlinks. Below a root, symlinks are refused. */
  readonly allowedRoots: readonly string[];
}

export interface PluginFile extends PluginFolder {
  readonly relativePath: string;
}

/** Throws an error with the code ENOENT if the folder is missing. */
export function resolveSafeDcpPluginPath({ pluginPath, allowedRoots }: PluginFolder): string {
  const folder = resolve(pluginPath);
  const root = allowedRoots.find((candidate) => isInsideOrSameDirectory(folder, candidate));
  if (root === undefined) refuse("DCP plugin path is outside its configured workspace roots.");
  refuseLinksBetween(root, folder);
  if (!isInsideOrSameDirectory(realpathSync(folder), realpathSync(root))) {
    refuse("DCP plugin path escaped its canonical workspace root.");
  }
  if (!lstatSync(folder).isDirectory()) refuse("DCP plugin path is not a directory.");
  return folder;
}

export function safeReadDcpPluginFile(file: PluginFile): string {
  const folder = resolveSafeDcpPluginPath(file);
  const target = resolve(folder, file.relativePath);
  if (!isInsideDirectory(target, folder)) refuse("DCP file path escaped its plugin directory.");
  refuseLinksBetween(folder, target);
  if (!isInsideDirectory(realpathSync(target), realpathSync(folder))) {
    refuse("DCP file escaped its canonical plugin directory.");
  }
  return readRegularFile(target).toString();
}

export function safeReadDcpPluginFileIfPresent(file: PluginFile): string | undefined {
  try {
    return safeReadDcpPluginFile(file);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}

/**
 * Reads a file whose path was checked before. Refuses a symlink that has replaced it since, and
 * does not block on a named pipe.
 */
export function readRegularFile(path: string): Buffer {
  const handle = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    if (!fstatSync(handle).isFile()) refuse("DCP file is not a regular file.");
    return readFileSync(handle);
  } finally {
    closeSync(handle);
  }
}

function refuseLinksBetween(top: string, bottom: string): void {
  const way = relative(top, bottom);
  if (way.startsWith("..")) refuse("DCP path escaped its configured workspace root.");
  let path = top;
  for (const name of way.split(sep).filter(Boolean)) {
    path = join(path, name);
    if (lstatSync(path).isSymbolicLink()) refuse("DCP paths may not contain symbolic links.");
  }
}

function refuse(message: string): never {
  throw new DcpSafeReadError({ message });
}
