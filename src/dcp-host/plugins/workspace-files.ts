/** Safe access to the plugin workspaces, in which users and agents can write anything. */
import { relative, resolve, sep } from "node:path";
import { Effect } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { isInsideOrSameDirectory } from "../../base/inside-directory.ts";
import { runPromise } from "../../base/run-promise.ts";
import { recoverWorkspace } from "../../dcp/workspace/open-workspace.ts";
import { canonicalPluginRoot, readPluginTextFile } from "../../dcp/workspace/plugin-files.ts";
import { listDcpWorkspaceRoots, listDcpWorkspaceRootVariants } from "./plugin-paths.ts";

/**
 * Finishes or undoes installs that were interrupted when a process died. One broken workspace does
 * not affect the others.
 */
export async function recoverDcpWorkspaces(): Promise<void> {
  for (const root of listDcpWorkspaceRoots()) {
    await runPromise(recoverWorkspace(root)).catch((error: unknown) => {
      console.warn("[main] Failed to recover a DCP plugin workspace:", errorMessage(error));
    });
  }
}

/** Returns the folder's real path. Fails if there is a symlink below the workspace's root. */
export async function resolveUnlinkedPluginFolder(pluginPath: string): Promise<string> {
  const folder = resolve(pluginPath);
  const root = listDcpWorkspaceRootVariants().find((path) => isInsideOrSameDirectory(folder, path));
  if (root === undefined) throw new Error(`${folder} lies in no plugin workspace`);
  const way = relative(root, folder).split(sep).filter(Boolean);
  return await runPromise(canonicalPluginRoot(root, ...way));
}

/** Returns undefined for a file that is missing, behind a symlink, unreadable or not JSON. */
export function readJsonIfAny(root: string, ...segments: readonly string[]): Promise<unknown> {
  return readPluginTextFile(root, ...segments).pipe(
    Effect.flatMap((text) => Effect.try((): unknown => JSON.parse(text) ?? undefined)),
    Effect.orElseSucceed(() => undefined),
    runPromise,
  );
}
