/** Pins, switches and removes installed plugins. */
import { Effect } from "effect";
import { becauseOf } from "./error-text.ts";
import { appendLifecycleEvent, nowIso } from "./lifecycle/audit-file.ts";
import { WorkspaceFileWriteError } from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import {
  findInstalledEntry,
  pinnedEntry,
  removeInstalledEntry,
  replaceInstalledEntry,
} from "./lifecycle/install-plans.ts";
import { readInstalledManifest, removePluginDirectory } from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import {
  enabledHistory,
  pinnedHistory,
  readVersionHistory,
  restoreVersionHistory,
  writeVersionHistory,
} from "./lifecycle/version-history.ts";
import {
  type OpenWorkspace,
  reloadMetadata,
  saveMetadata,
  withCurrentIndex,
} from "./open-workspace.ts";
import { writeWorkspaceJson } from "./workspace-json.ts";

/** A pinned plugin is neither updated nor rolled back, but can be switched off and removed. */
export function setInstalledPluginPinned(
  workspace: OpenWorkspace,
  pluginId: string,
  pinned: boolean,
) {
  const { root } = workspace;
  const change = Effect.gen(function* () {
    const existing = yield* findInstalledEntry(workspace.metadata, pluginId);
    const now = yield* nowIso;
    const entry = pinnedEntry(existing, pinned);
    const history = yield* readVersionHistory(root, pluginId);
    const nextHistory = pinnedHistory(history, entry.pinnedVersion);
    const metadata = replaceInstalledEntry(workspace.metadata, now, entry);
    if (nextHistory) yield* writeVersionHistory(root, nextHistory);
    yield* Effect.tapError(saveMetadata(root, metadata), () =>
      Effect.ignore(restoreVersionHistory(root, pluginId, history)),
    );
    workspace.metadata = metadata;
    return { entry, now };
  });
  const pin = Effect.gen(function* () {
    const { entry, now } = yield* Effect.uninterruptible(withCurrentIndex(workspace, change));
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

/** The sandbox refuses a plugin whose manifest says that it is disabled. */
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
    const writeManifest = Effect.gen(function* () {
      const lifecycleStatus = enabled ? "published" : "disabled";
      yield* Effect.mapError(
        writeWorkspaceJson(root, ["registry", pluginId, "manifest.json"], {
          ...manifest,
          lifecycleStatus,
        }),
        becauseOf(WorkspaceFileWriteError, `Failed to ${enabled ? "enable" : "disable"} plugin`),
      );
      const installedEntry = { ...existing, enabled };
      return {
        installedEntry,
        updatedMetadata: replaceInstalledEntry(workspace.metadata, now, installedEntry),
        nextHistory: enabledHistory(history, enabled),
      };
    });
    const entry = yield* changeInstalledPlugin(workspace, pluginId, history, writeManifest);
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

/** The draft, the history and the kept versions stay. */
export function uninstallPlugin(workspace: OpenWorkspace, pluginId: string) {
  const { root } = workspace;
  const uninstall = Effect.gen(function* () {
    const existing = yield* findInstalledEntry(workspace.metadata, pluginId);
    yield* removePluginDirectory(root, "registry", pluginId, "Failed to uninstall plugin");
    const metadata = removeInstalledEntry(workspace.metadata, yield* nowIso, pluginId);
    yield* saveMetadata(root, metadata);
    workspace.metadata = metadata;
    return existing;
  });
  return withPluginLifecycleLock(
    root,
    pluginId,
    Effect.uninterruptible(withCurrentIndex(workspace, uninstall)),
  );
}
