/** Finds the plugin workspaces on this machine, and a plugin's folder in them. */
import { existsSync, realpathSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { Data } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { isInsideOrSameDirectory } from "../../base/inside-directory.ts";
import { dcpHostApplication } from "../application.ts";

export class DcpPluginPathValidationError extends Data.TaggedError("DcpPluginPathValidationError")<{
  readonly message: string;
}> {}

export class DcpPluginPathNotFoundError extends Data.TaggedError("DcpPluginPathNotFoundError")<{
  readonly message: string;
  readonly pluginId: string;
}> {}

/** Returns the workspace folders in search order. They need not exist. */
export function listDcpWorkspaceRoots(platform: NodeJS.Platform = process.platform): string[] {
  const chosen = process.env["HALVEX_DCP_PLUGIN_WORKSPACE"];
  const home = homedir();
  const dataHome = process.env["XDG_DATA_HOME"]?.trim() || join(home, ".local/share");
  const roots = [
    ...(chosen ? [resolve(chosen)] : []),
    ...(platform === "darwin"
      ? [join(dcpHostApplication().desktop.app.folders.userData, "plugins")]
      : []),
    join(dataHome, "halvex/plugins"),
    join(home, ".kelto/plugins"),
    join(home, ".halvex/plugins"),
  ];
  return [...new Set(roots)];
}

/** Returns each root in two forms: as configured, and with its symlinks resolved. */
export function listDcpWorkspaceRootVariants(): string[] {
  return listDcpWorkspaceRoots().flatMap(variantsOfRoot);
}

/**
 * `pluginPath` must be inside a workspace, but need not exist. Without it, finds the plugin by id,
 * and prefers a draft to the installed plugin.
 */
export function resolveDcpPluginPath(pluginId: string, pluginPath?: string): string {
  return pluginPath
    ? locateInWorkspaces(pluginPath).absolute
    : findPlugin("DCP plugin", pluginId, ["drafts", "registry"]);
}

export function resolveInstalledDcpPluginPath(pluginId: string): string {
  return findPlugin("Installed DCP plugin", pluginId, ["registry"]);
}

/** Throws for a path outside every workspace. */
export function isDcpWorkspaceRoot(path: string): boolean {
  const { absolute, canonical, rootVariants } = locateInWorkspaces(path);
  return rootVariants.includes(absolute) && rootVariants.includes(canonical);
}

const invalid = (text: string) =>
  new DcpPluginPathValidationError({ message: `[dcp-plugin-paths] ${text}` });

function findPlugin(kind: string, pluginId: string, folders: readonly string[]): string {
  if (pluginId !== basename(pluginId) || ["", ".", ".."].includes(pluginId)) {
    throw invalid(`Invalid DCP pluginId: ${pluginId}`);
  }
  const candidates = listDcpWorkspaceRoots().flatMap((root) =>
    folders.map((folder) => resolve(root, folder, pluginId)),
  );
  const found = candidates.find((candidate) => existsSync(candidate));
  if (found !== undefined) return found;
  const message = `[dcp-plugin-paths] ${kind} ${pluginId} not found. Checked: ${candidates.join(", ")}`;
  throw new DcpPluginPathNotFoundError({ message, pluginId });
}

function locateInWorkspaces(path: string) {
  const rootVariants = listDcpWorkspaceRootVariants();
  const assertInside = (form: string) => {
    if (rootVariants.some((root) => isInsideOrSameDirectory(form, root))) return form;
    throw invalid("DCP pluginPath security violation");
  };
  const absolute = assertInside(resolve(path));
  return { absolute, canonical: assertInside(canonicalize(absolute)), rootVariants };
}

function variantsOfRoot(root: string): string[] {
  try {
    return [resolve(root), canonicalize(resolve(root))];
  } catch {
    return []; // the root cannot be read, so no path may lead into it
  }
}

/** Resolves symlinks in the part of the path that exists, and appends the rest. */
function canonicalize(path: string): string {
  try {
    return realpathSync(path);
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT")) throw invalid("Unable to canonicalize DCP plugin path");
    if (dirname(path) === path) throw invalid("DCP plugin path could not be canonicalized");
    return join(canonicalize(dirname(path)), basename(path));
  }
}
