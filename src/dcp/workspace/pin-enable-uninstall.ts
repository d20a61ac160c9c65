/** Pins, enables, disables and uninstalls installed plugins. */
import { Effect } from "effect";
import { withCause } from "./error-text.ts";
import { appendLifecycleEvent } from "./lifecycle/audit-file.ts";
import { PluginRemoveError, WorkspaceFileWriteError } from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import {
  findInstalledEntry,
  pinnedEntry,
  removeInstalledEntry,
  replaceInstalledEntry,
} from "./lifecycle/install-plans.ts";
import { readInstalledManifest } from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import { enabledHistory, pinnedHistory, readVersionHistory } from "./lifecycle/version-history.ts";
import { nowIso } from "./now.ts";
import { type OpenWorkspace, reloadMetadata } from "./open-workspace.ts";
import { writeWorkspaceJson } from "./workspace-json.ts";

/** A pinned plugin cannot be updated or rolled back, but it can be disabled and uninstalled. */
export function setInstalledPluginPinned(
  workspace: OpenWorkspace,
  pluginId: string,
  pinned: boolean,
) {
  const { root } = workspace;
  const pin = Effect.gen(function* () {
    const now = yield* nowIso;
    const prepare = Effect.fnUntraced(function* () {
      const existing = yield* findInstalledEntry(workspace.metadata, pluginId);
      const installedEntry = pinnedEntry(existing, pinned);
      const history = yield* readVersionHistory(root, pluginId);
      return {
        installedEntry,
        updatedMetadata: replaceInstalledEntry(workspace.metadata, now, installedEntry),
        nextHistory: pinnedHistory(history, installedEntry.pinnedVersion),
      };
    });
    const entry = yield* changeInstalledPlugin(workspace, pluginId, "file", prepare);
    yield* appendLifecycleEvent(root, {
      eventType: pinned ? "pinned" : "unpinned",
      pluginId,
      pluginVersion: entry.currentVersion,
      occurredAt: now,
    });
    return entry;
  });
  return withPluginLifecycleLock(root, pluginId, pin);
}

/**
 * Also changes the manifest, because the sandbox refuses a plugin whose manifest says "disabled".
 */
export function setInstalledPluginEnabled(
  workspace: OpenWorkspace,
  pluginId: string,
  enabled: boolean,
) {
  const { root } = workspace;
  const switchPlugin = Effect.gen(function* () {
    yield* reloadMetadata(workspace);
    const existing = yield* findInstalledEntry(workspace.metadata, pluginId);
    const now = yield* nowIso;
    const manifest = yield* readInstalledManifest(root, pluginId);
    const history = yield* readVersionHistory(root, pluginId);
    const writeManifest = Effect.fnUntraced(function* (prepared: string) {
      const lifecycleStatus = enabled ? "published" : "disabled";
      yield* Effect.mapError(
        writeWorkspaceJson(prepared, ["registry", pluginId, "manifest.json"], {
          ...manifest,
          lifecycleStatus,
        }),
        withCause(WorkspaceFileWriteError, `Failed to ${enabled ? "enable" : "disable"} plugin`),
      );
      const installedEntry = { ...existing, enabled };
      return {
        installedEntry,
        updatedMetadata: replaceInstalledEntry(workspace.metadata, now, installedEntry),
        nextHistory: enabledHistory(history, enabled),
      };
    });
    const entry = yield* changeInstalledPlugin(workspace, pluginId, "file", writeManifest);
    yield* Effect.ignore(
      appendLifecycleEvent(root, {
        eventType: enabled ? "enabled" : "disabled",
        pluginId,
        pluginVersion: entry.currentVersion,
        occurredAt: now,
      }),
    );
    return entry;
  });
  return withPluginLifecycleLock(root, pluginId, switchPlugin);
}

/** Keeps the plugin's draft, its history, and the versions that are stored for a rollback. */
export function uninstallPlugin(workspace: OpenWorkspace, pluginId: string) {
  const prepare = Effect.fnUntraced(function* () {
    return {
      installedEntry: yield* findInstalledEntry(workspace.metadata, pluginId),
      updatedMetadata: removeInstalledEntry(workspace.metadata, yield* nowIso, pluginId),
    };
  });
  const uninstall = changeInstalledPlugin(workspace, pluginId, "removal", prepare).pipe(
    Effect.catchTag("WorkspaceFileWriteError", (cause) =>
      withCause(PluginRemoveError, "Failed to uninstall plugin")(cause),
    ),
  );
  return withPluginLifecycleLock(workspace.root, pluginId, uninstall);
}
