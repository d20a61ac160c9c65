/**
 * Changes of an installed plugin touch several files. When one of the steps fails, all that was
 * there before is put back, and where even that fails, the last good copy is kept.
 */
import { existsSync } from "node:fs";
import { cp, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Cause, Effect, Exit } from "effect";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
  DcpWorkspaceMetadata,
} from "../../contract/workspace-records.ts";
import { becauseOf } from "../error-text.ts";
import { type OpenWorkspace, saveMetadata, withCurrentIndex } from "../open-workspace.ts";
import { callFileSystem, resolvePluginTargetPath } from "../plugin-files.ts";
import {
  DcpPluginAtomicRecoveryError,
  PluginCopyError,
  WorkspaceFileWriteError,
} from "./errors.ts";
import { restoreVersionHistory, writeVersionHistory } from "./version-history.ts";

/**
 * Changes an installed plugin: its files, then its history, then the index. All of it succeeds, or all
 * stays as it was. The caller holds the plugin's lifecycle lock and has read the history under it.
 */
export const changeInstalledPlugin = Effect.fnUntraced(function* <E, R>(
  workspace: OpenWorkspace,
  pluginId: string,
  history: DcpVersionHistory | undefined,
  /** Writes the files, and says what is to become of history and index. */
  changeFiles: Effect.Effect<InstalledPluginChange, E, R>,
) {
  const { root } = workspace;
  const change = Effect.gen(function* () {
    const { installedEntry, updatedMetadata, nextHistory } = yield* changeFiles;
    if (nextHistory) yield* writeVersionHistory(root, nextHistory);
    yield* saveMetadata(root, updatedMetadata);
    workspace.metadata = updatedMetadata;
    return installedEntry;
  });
  const recoverable = Effect.suspend(() =>
    runWithLifecycleRecovery(change, {
      root,
      pluginId,
      previousHistory: history,
      restoreMetadata: saveMetadata(root, workspace.metadata),
    }),
  );
  return yield* withCurrentIndex(workspace, recoverable);
});

export interface InstalledPluginChange {
  readonly installedEntry: DcpWorkspaceInstalledPlugin;
  readonly updatedMetadata: DcpWorkspaceMetadata;
  /** Absent when the plugin has no history and gets none. */
  readonly nextHistory?: DcpVersionHistory | undefined;
}

export interface RecoveryContext {
  readonly root: string;
  readonly pluginId: string;
  readonly previousHistory: DcpVersionHistory | undefined;
  /** Writes `workspace.json` as it was before the change. */
  readonly restoreMetadata: Effect.Effect<void, WorkspaceFileWriteError>;
}

/**
 * Runs a change of the plugin's registry folder, its history and `workspace.json`. The change is not
 * interrupted half-way.
 */
export const runWithLifecycleRecovery = <A, E, R>(
  change: Effect.Effect<A, E, R>,
  context: RecoveryContext,
): Effect.Effect<A, E | PluginCopyError | DcpPluginAtomicRecoveryError, R> =>
  Effect.uninterruptible(
    Effect.gen(function* () {
      const { root, pluginId } = context;
      const backup = yield* backupRegistryPlugin(root, pluginId);
      const outcome = yield* Effect.exit(change);
      if (Exit.isSuccess(outcome)) {
        yield* removeBackup(backup);
        return outcome.value;
      }
      const failed = (recoveryCause: unknown, keptBackup: string | undefined) =>
        new DcpPluginAtomicRecoveryError({
          message: `Plugin ${pluginId} lifecycle write failed and automatic recovery did not complete${
            keptBackup === undefined ? "" : `. The last good copy lies in ${keptBackup}`
          }`,
          pluginId,
          operationCause: Cause.squash(outcome.cause),
          recoveryCause,
        });
      yield* Effect.mapError(restoreRegistryPlugin(root, pluginId, backup), (cause) =>
        failed(cause, backup?.pluginPath),
      );
      yield* removeBackup(backup);
      yield* restoreVersionHistory(root, pluginId, context.previousHistory).pipe(
        Effect.zipRight(context.restoreMetadata),
        Effect.mapError((cause) => failed(cause, undefined)),
      );
      return yield* Effect.failCause(outcome.cause);
    }),
  );

interface RegistryBackup {
  readonly root: string;
  readonly pluginPath: string;
}

/** Copies the plugin's folder out of the workspace. Undefined when there is none. */
function backupRegistryPlugin(root: string, pluginId: string) {
  const backUp = Effect.gen(function* () {
    const registryPath = yield* resolvePluginTargetPath(root, "registry", pluginId);
    if (!existsSync(registryPath)) return undefined;
    const folder = yield* callFileSystem(() => mkdtemp(join(tmpdir(), "dcp-registry-backup-")));
    const backup: RegistryBackup = { root: folder, pluginPath: join(folder, "plugin") };
    yield* Effect.tapError(copyFolder(registryPath, backup.pluginPath), () => removeBackup(backup));
    return backup;
  });
  return Effect.mapError(
    backUp,
    becauseOf(PluginCopyError, "Failed to backup existing registry plugin"),
  );
}

function restoreRegistryPlugin(
  root: string,
  pluginId: string,
  backup: RegistryBackup | undefined,
): Effect.Effect<void, WorkspaceFileWriteError> {
  return resolvePluginTargetPath(root, "registry", pluginId).pipe(
    Effect.tap((path) => callFileSystem(() => rm(path, { recursive: true, force: true }))),
    Effect.flatMap((path) => (backup ? copyFolder(backup.pluginPath, path) : Effect.void)),
    Effect.mapError(becauseOf(WorkspaceFileWriteError, "Failed to restore plugin registry")),
  );
}

function copyFolder(from: string, to: string) {
  return callFileSystem(() => cp(from, to, { recursive: true, verbatimSymlinks: true }));
}

/** What cannot be removed from the system's temporary folder is no failure of the change. */
function removeBackup(backup: RegistryBackup | undefined) {
  return backup
    ? Effect.ignore(callFileSystem(() => rm(backup.root, { recursive: true, force: true })))
    : Effect.void;
}
