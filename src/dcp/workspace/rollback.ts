/** Replaces an installed plugin by another version of it that is stored on this machine. */
import { Effect } from "effect";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
} from "../contract/workspace-records.ts";
import { withCause } from "./error-text.ts";
import { appendLifecycleEvent } from "./lifecycle/audit-file.ts";
import {
  DcpPluginRollbackUnavailableError,
  DcpPluginStaleOperationError,
  WorkspaceFileWriteError,
} from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import { findInstalledEntry, replaceInstalledEntry } from "./lifecycle/install-plans.ts";
import { writeInstallRecord } from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import {
  type DcpLocalPluginSnapshot,
  loadCachedOrgPluginBundle,
  loadLocalPluginSnapshot,
} from "./lifecycle/version-cache.ts";
import {
  assertNotPinned,
  readVersionHistory,
  rolledBackHistory,
  selectRollbackTarget,
} from "./lifecycle/version-history.ts";
import { nowIso } from "./now.ts";
import { type OpenWorkspace, reloadMetadata } from "./open-workspace.ts";
import { installOrgPluginBundle, previewOrgPluginUpdate } from "./org-install.ts";
import { writePluginFileAtomically } from "./plugin-files.ts";
import { REPORT, ENTRYPOINT } from "./plugin-layout.ts";
import { writeWorkspaceJson } from "./workspace-json.ts";

/** Goes back to the requested version, or to the newest other version that was installed here. */
export const rollbackOrgPlugin = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
  requestedVersion?: string,
  reason?: string,
) {
  const { root } = workspace;
  const entry = yield* findInstalledEntry(workspace.metadata, pluginId);
  const fromVersion = entry.currentVersion;
  const history = yield* readVersionHistory(root, pluginId);
  yield* assertNotPinned(entry, history, requestedVersion ?? "previous");
  const toVersion = selectRollbackTarget(entry, history, requestedVersion);
  if (toVersion === undefined) {
    return yield* new DcpPluginRollbackUnavailableError({
      message: `No rollback target is available for plugin "${pluginId}"`,
      pluginId,
    });
  }
  const bundle = yield* Effect.option(loadCachedOrgPluginBundle(root, pluginId, toVersion));
  const started = appendLifecycleEvent(root, {
    eventType: "rollback_started",
    pluginId,
    pluginVersion: fromVersion,
    details: { toVersion },
  });
  if (bundle._tag === "Some") {
    yield* started;
    const { previewToken } = yield* previewOrgPluginUpdate(workspace, bundle.value);
    return yield* installOrgPluginBundle(workspace, bundle.value, {
      allowUpdate: true,
      expectedCurrentVersion: fromVersion,
      previewToken,
      confirmRiskyChanges: true,
      rollbackFromVersion: fromVersion,
      rollbackReason: reason,
    });
  }
  const snapshot = yield* Effect.mapError(
    loadLocalPluginSnapshot(root, pluginId, toVersion),
    () =>
      new DcpPluginRollbackUnavailableError({
        message: `Rollback target ${pluginId}@${toVersion} is not available as a verified immutable cache entry`,
        pluginId,
        targetVersion: toVersion,
      }),
  );
  yield* started;
  const restore = Effect.gen(function* () {
    yield* reloadMetadata(workspace);
    const current = yield* findInstalledEntry(workspace.metadata, pluginId);
    if (current.currentVersion !== fromVersion) {
      return yield* new DcpPluginStaleOperationError({
        message: `Plugin ${pluginId} changed after rollback discovery`,
        pluginId,
        expectedVersion: fromVersion,
        actualVersion: current.currentVersion,
      });
    }
    const currentHistory = yield* readVersionHistory(root, pluginId);
    yield* assertNotPinned(current, currentHistory, toVersion);
    return yield* restoreLocalPluginSnapshot(workspace, snapshot, current, currentHistory, reason);
  });
  return yield* withPluginLifecycleLock(root, pluginId, restore);
});

/**
 * Replaces the installed plugin's folder by the files of the snapshot. The caller must hold the
 * plugin's lock.
 */
const restoreLocalPluginSnapshot = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  snapshot: DcpLocalPluginSnapshot,
  existing: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  reason: string | undefined,
) {
  const { pluginId, currentVersion: fromVersion, enabled } = existing;
  const { manifest, entrypointSha256, pluginVersion: toVersion, validation } = snapshot;
  const restoredAt = yield* nowIso;
  const folder = ["registry", pluginId];
  const restoreFiles = Effect.fnUntraced(function* (prepared: string) {
    yield* Effect.mapError(
      Effect.gen(function* () {
        yield* writePluginFileAtomically({
          pluginRoot: prepared,
          relativeSegments: [...folder, ...ENTRYPOINT],
          data: Buffer.from(snapshot.entrypointBase64, "base64"),
        });
        yield* writeWorkspaceJson(prepared, [...folder, ...REPORT], validation);
      }),
      withCause(WorkspaceFileWriteError, "Failed to restore local plugin snapshot"),
    );
    yield* writeInstallRecord(prepared, pluginId, {
      manifest,
      installedAt: restoredAt,
      enabled,
      entrypointSha256,
    });
    const installedEntry = { ...existing, currentVersion: toVersion, installedAt: restoredAt };
    return {
      installedEntry,
      updatedMetadata: replaceInstalledEntry(workspace.metadata, restoredAt, installedEntry),
      nextHistory: rolledBackHistory(history, {
        pluginId,
        fromVersion,
        toVersion,
        rolledBackAt: restoredAt,
        reason,
      }),
    };
  });
  return yield* changeInstalledPlugin(workspace, pluginId, "folder", restoreFiles);
});
