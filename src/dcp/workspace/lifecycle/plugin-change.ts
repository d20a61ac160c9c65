/**
 * Changes an installed plugin. Its files, its history and the index all change, or none of them
 * does.
 */
import { Effect } from "effect";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
  DcpWorkspaceMetadata,
} from "../../contract/workspace-records.ts";
import { withCause } from "../error-text.ts";
import { INDEX, type OpenWorkspace, saveMetadata, withCurrentIndex } from "../open-workspace.ts";
import { listPluginFiles } from "../plugin-files.ts";
import { WorkspaceFileWriteError } from "./errors.ts";
import { swapPaths, type SwapStep } from "./swap.ts";
import { writeVersionHistory } from "./version-history.ts";

export interface InstalledPluginChange {
  readonly installedEntry: DcpWorkspaceInstalledPlugin;
  readonly updatedMetadata: DcpWorkspaceMetadata;
  /** Absent if the history stays as it is. */
  readonly nextHistory?: DcpVersionHistory | undefined;
}

/**
 * "folder" replaces the plugin's whole folder in the registry, "removal" deletes it, and "file"
 * replaces only the files that were prepared.
 */
export type RegistryChange = SwapStep["kind"];

/**
 * The caller must hold the plugin's lifecycle lock. `prepare` writes the new files into the folder
 * that it is given, at the same relative paths as in a workspace. When `prepare` runs,
 * `workspace.metadata` is the current index of the installed plugins.
 */
export function changeInstalledPlugin<E, R>(
  workspace: OpenWorkspace,
  pluginId: string,
  registry: RegistryChange,
  prepare: (prepared: string) => Effect.Effect<InstalledPluginChange, E, R>,
) {
  const change = Effect.gen(function* () {
    let made!: InstalledPluginChange;
    const prepareAll = Effect.fnUntraced(function* (prepared: string) {
      made = yield* prepare(prepared);
      if (made.nextHistory) yield* writeVersionHistory(prepared, made.nextHistory);
      yield* saveMetadata(prepared, made.updatedMetadata);
      const path = ["registry", pluginId] as const;
      return [
        ...(yield* preparedFiles(prepared, "versions")),
        ...(registry === "file"
          ? yield* preparedFiles(prepared, "registry")
          : [{ kind: registry, path }]),
        { kind: "file", path: INDEX },
      ] satisfies SwapStep[];
    });
    yield* swapPaths(workspace.root, pluginId, prepareAll);
    workspace.metadata = made.updatedMetadata;
    return made.installedEntry;
  });
  return withCurrentIndex(workspace, Effect.uninterruptible(change));
}

function preparedFiles(prepared: string, area: string) {
  return Effect.mapBoth(listPluginFiles(prepared, [area], { optional: true }), {
    onSuccess: (files) =>
      files.map(({ relativeSegments }): SwapStep => ({
        kind: "file",
        path: [area, ...relativeSegments.slice(1)],
      })),
    onFailure: withCause(WorkspaceFileWriteError, "Failed to list the prepared files"),
  });
}
