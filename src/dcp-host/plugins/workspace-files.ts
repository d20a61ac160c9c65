/** Careful looks into the plugin workspaces, where people and agents write whatever they like. */
import { Effect } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { runPromise } from "../../base/run-promise.ts";
import { recoverWorkspace } from "../../dcp/workspace/open-workspace.ts";
import { readPluginTextFile } from "../../dcp/workspace/plugin-files.ts";
import { listDcpWorkspaceRoots, listDcpWorkspaceRootVariants } from "./plugin-paths.ts";
import { resolveSafeDcpPluginPath } from "./safe-read.ts";

/** Settles the installs that a killed process left half done. One broken workspace stops no other. */
export async function recoverDcpWorkspaces(): Promise<void> {
  for (const root of listDcpWorkspaceRoots()) {
    await runPromise(recoverWorkspace(root)).catch((error: unknown) => {
      console.warn("[main] Failed to recover a DCP plugin workspace:", errorMessage(error));
    });
  }
}

/** The toolkit trusts the folder that it is given, so the way from the workspace to it must hold no link. */
export function assertUnlinkedPluginFolder(pluginPath: string): void {
  resolveSafeDcpPluginPath({ pluginPath, allowedRoots: listDcpWorkspaceRootVariants() });
}

/** Undefined for a file that is missing, linked, unreadable or no JSON. */
export function readJsonIfAny(root: string, ...segments: readonly string[]): Promise<unknown> {
  return readPluginTextFile(root, ...segments).pipe(
    Effect.flatMap((text) => Effect.try((): unknown => JSON.parse(text) ?? undefined)),
    Effect.orElseSucceed(() => undefined),
    runPromise,
  );
}
