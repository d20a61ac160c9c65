/** Turns names from outside into safe names for files in a work directory. */
import { randomBytes } from "node:crypto";
import { basename, dirname, extname, join, relative, resolve } from "node:path";
import { Schema } from "effect";
import filenamify from "filenamify";
import { isInsideOrSameDirectory } from "./inside-directory.ts";
import { realPath } from "./real-path.ts";
import { isNonEmptyString } from "./untyped-values.ts";

export class PathSecurityError extends Schema.TaggedError<PathSecurityError>()(
  "PathSecurityError",
  { message: Schema.String },
) {}

const STABLE_FILES = {
  allowedExtensions: [".json", ".jsonl", ".mdx", ".txt", ".md", ".py", ".js", ".ts", ".csv"],
  maxPathLength: 1000,
};

/** Cuts the name, by default to 100 characters, but keeps its extension. */
export function sanitizeFileName(
  name: string,
  options: { readonly replacement?: string; readonly maxLength?: number } = {},
): string {
  if (!isNonEmptyString(name)) throw new PathSecurityError({ message: "Invalid filename input" });
  return filenamify(name, { replacement: "-", ...options });
}

export function sanitizePathSegment(segment: string): string {
  if (!isNonEmptyString(segment))
    throw new PathSecurityError({ message: "Invalid path segment input" });
  return segment.replaceAll(/[^\w-]/g, "_");
}

/** Returns a different path at each call. */
export function safeTempFilePath(directory: string, prefix: string, extension: string): string {
  if (![directory, prefix, extension].every(isNonEmptyString)) {
    throw new PathSecurityError({
      message: "All parameters are required for safe temp path creation",
    });
  }
  const ending = `-${Date.now()}-${randomBytes(6).toString("hex")}${extension.startsWith(".") ? "" : "."}${extension}`;
  // Only the prefix is cut, because the ending makes the name unique.
  const start = sanitizeFileName(prefix)
    .slice(0, Math.max(100 - ending.length, 0))
    .toWellFormed();
  return join(directory, sanitizeFileName(start + ending));
}

/** Returns the same path for the same arguments. */
export function stableWorkFilePath(directory: string, name: string, extension: string): string {
  const path = resolve(directory, sanitizePathSegment(name) + extension);
  const checked = validateStableFilePath(path, directory, STABLE_FILES);
  if (checked.isValid) return checked.sanitizedPath;
  throw new PathSecurityError({ message: `Invalid stable file path: ${checked.error}` });
}

export type StablePathCheck =
  | { readonly isValid: true; readonly sanitizedPath: string }
  | { readonly isValid: false; readonly error: string };

/** Refuses a path that leaves the base directory, even through percent-encoding or a symlink. */
export function validateStableFilePath(
  path: string,
  baseDirectory: string,
  options: { readonly allowedExtensions?: readonly string[]; readonly maxPathLength?: number } = {},
): StablePathCheck {
  const refused = (error: string) => ({ isValid: false, error }) as const;
  if (!isNonEmptyString(path)) return refused("Invalid path input");
  if (!isNonEmptyString(baseDirectory)) return refused("Invalid base directory");
  const { allowedExtensions, maxPathLength = Infinity } = options;
  try {
    // The base directory is not decoded: a user's folder may well be called "Q1%20report".
    const base = resolve(baseDirectory);
    const decoded = decodedTwice(relative(base, resolve(base, path)));
    const candidate = resolve(base, dirname(decoded), sanitizeFileName(basename(decoded)));
    const [realBase, realCandidate] = [realPath(base), realPath(candidate)];
    if (!realBase || !realCandidate || !isInsideOrSameDirectory(realCandidate, realBase)) {
      return refused("Path traversal detected: resolved path escapes base directory");
    }
    if (allowedExtensions && !allowedExtensions.includes(extname(candidate))) {
      return refused(
        `Invalid file extension: ${extname(candidate)}. Allowed: ${allowedExtensions.join(", ")}`,
      );
    }
    if (candidate.length > maxPathLength)
      return refused(`Path exceeds maximum length of ${maxPathLength}`);
    return { isValid: true, sanitizedPath: candidate };
  } catch (error) {
    return refused(`Path validation failed: ${(error as Error).message}`);
  }
}

function decodedTwice(path: string): string {
  try {
    return decodeURIComponent(decodeURIComponent(path));
  } catch {
    return path;
  }
}
