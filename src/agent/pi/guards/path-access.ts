/**
 * Decides which files the agent's file tools may read and write. The checks use real paths, in
 * which symlinks are resolved.
 */
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { realPath } from "../../../base/real-path.ts";
import type { PermissionRule } from "../../work-dir/permission-rules.ts";
import { isReadOnlyPlace } from "./read-only-places.ts";

export interface GuardedWorkspace {
  /** The real path that the folder had when Pi started. */
  readonly cwd: string;
  readonly rules: readonly PermissionRule[];
  readonly readOnly: readonly string[];
  readonly workDirs: WorkDirs;
  /** The agent's skills are symlinks into this folder, so the agent may read it. */
  readonly skillsSource?: string | undefined;
}

/**
 * The permission rules allow the whole temporary folder, which holds the work directories of all
 * chats. A chat may only use its own.
 */
export interface WorkDirs {
  readonly all: string;
  readonly own: string | undefined;
}

export type FileAccess =
  | { readonly allowed: true; readonly realPath: string }
  | { readonly allowed: false; readonly reason: string };

/**
 * Decides whether a tool may use a file. If so, the tool must open `realPath`, because only that
 * path was checked.
 */
export function judgeFileAccess(
  { cwd, rules, readOnly, workDirs, skillsSource }: GuardedWorkspace,
  target: string,
  use: "read" | "write",
): FileAccess {
  const real = realPath(target);
  if (real === undefined) return outsideWorkspace(target);
  const isIn = (folder: string | undefined) =>
    folder !== undefined && isInsideOrSameDirectory(real, realPath(folder) ?? folder);
  if (isIn(workDirs.all) && !isIn(workDirs.own)) return outsideWorkspace(target);
  const isOfSkill = use === "read" && isIn(skillsSource);
  if (!isOfSkill && decideExternalDirectoryAccess(rules, cwd, real) === "deny") {
    return outsideWorkspace(target);
  }
  return use === "write" && [target, real].some((path) => isReadOnlyPlace(path, readOnly))
    ? denied(target, "it decides what runs outside the sandbox")
    : { allowed: true, realPath: real };
}

export function outsideWorkspace(target: string): FileAccess {
  return denied(target, "outside the allowed workspace directories");
}

export function decideExternalDirectoryAccess(
  rules: readonly PermissionRule[],
  cwd: string,
  target: string,
): "allow" | "deny" {
  const path = realPath(target);
  if (path === undefined) return "deny";
  if (isInsideOrSameDirectory(path, cwd)) return "allow";
  const rule = rules.findLast(
    ({ permission, pattern }) => permission === "external_directory" && matches(pattern, path),
  );
  return rule?.action === "allow" ? "allow" : "deny";
}

/**
 * "**" matches any text, and "*" any text without "/". A pattern that is only "*" matches every
 * path.
 */
function matches(pattern: string, path: string): boolean {
  if (pattern === "*") return true;
  const source = pattern.replace(/\*\*?|[\\^$.+?()[\]{}|]/g, (sign) =>
    sign === "**" ? ".*" : sign === "*" ? "[^/]*" : `\\${sign}`,
  );
  return new RegExp(`^${source}$`, "s").test(path);
}

const denied = (target: string, why: string): FileAccess => ({
  allowed: false,
  reason: `Access to ${target} is denied: ${why}`,
});
