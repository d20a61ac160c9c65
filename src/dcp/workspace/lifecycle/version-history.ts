/** Keeps a list of the versions of a plugin that were installed on this machine. */
import { Effect } from "effect";
import {
  DcpVersionHistory,
  type DcpWorkspaceInstalledPlugin,
} from "../../contract/workspace-records.ts";
import { withCause } from "../error-text.ts";
import { readOptionalWorkspaceRecord, writeWorkspaceJson } from "../workspace-json.ts";
import { DcpPluginPinnedError, WorkspaceFileWriteError } from "./errors.ts";

/**
 * The history lies beside the version folders of the cache, so each plugin has one history file
 * for all its versions.
 */
const historyFile = (pluginId: string) => ["versions", pluginId, "history.json"];

/** Returns undefined if the plugin was never installed here. */
export function readVersionHistory(root: string, pluginId: string) {
  return readOptionalWorkspaceRecord(DcpVersionHistory, root, historyFile(pluginId), {
    read: "Failed to read plugin version history",
    parse: "Invalid plugin version history",
    decode: "Invalid plugin version history",
  });
}

export function writeVersionHistory(root: string, history: DcpVersionHistory) {
  return Effect.mapError(
    writeWorkspaceJson(root, historyFile(history.pluginId), history),
    withCause(WorkspaceFileWriteError, "Failed to write plugin version history"),
  );
}

/** Returns the version to which the plugin is pinned, even if only its history says so. */
export function effectivePinnedVersion(
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
): string | undefined {
  // The pin in the index entry wins: with 1.2.0 in the entry and 1.1.0 in the history, the result
  // is 1.2.0.
  return entry.pinnedVersion ?? history?.pinnedVersion;
}

/** Fails if the plugin is pinned. Updates and rollbacks must call this first. */
export function assertNotPinned(
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  targetVersion: string,
): Effect.Effect<void, DcpPluginPinnedError> {
  const pinnedVersion = effectivePinnedVersion(entry, history);
  if (!pinnedVersion) return Effect.void;
  const { pluginId } = entry;
  // The error object is itself an effect that fails, so it is returned without `Effect.fail`.
  return new DcpPluginPinnedError({
    message: `Plugin ${pluginId} is pinned to immutable version ${pinnedVersion}`,
    pluginId,
    pinnedVersion,
    targetVersion,
  });
}

/**
 * A requested version is returned without a look at the history, so the caller must still find out
 * whether it can be loaded. Without a request, the last suitable version in the list is chosen:
 * for 1.0.0, 1.1.0 and the installed 1.2.0 that is 1.1.0. Returns undefined if there is no
 * candidate.
 */
export function selectRollbackTarget(
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  requested: string | undefined,
): string | undefined {
  // The comparison with the index entry keeps the installed version from being chosen even if the
  // history still marks it as a target.
  const isTarget = ({ version, rollbackTarget }: DcpVersionHistory["versions"][number]) =>
    rollbackTarget && version !== entry.currentVersion;
  return requested ?? history?.versions.findLast(isTarget)?.version;
}

/** Puts the installed version last. All other versions can then be targets of a rollback. */
export function installedHistory(
  history: DcpVersionHistory | undefined,
  installed: {
    readonly pluginId: string;
    readonly version: string;
    readonly installedAt: string;
    readonly bundleSha256: string;
  },
): DcpVersionHistory {
  const { pluginId, version, installedAt, bundleSha256 } = installed;
  // Removes an older record of the same version, so that a version is not listed twice after it is
  // installed again. Installing 1.1.0 over 1.0.0, 1.1.0, 1.2.0 gives the order 1.0.0, 1.2.0,
  // 1.1.0. Without a history, the list starts with this one version.
  const others = (history?.versions ?? []).filter((other) => other.version !== version);
  // The fields are listed instead of spreading the old history, so a pin in it is not carried
  // over. Past rollbacks are kept.
  return {
    pluginId,
    currentVersion: version,
    versions: [
      ...others.map((other) => ({ ...other, status: "installed" as const, rollbackTarget: true })),
      { version, installedAt, bundleSha256, status: "enabled", rollbackTarget: false },
    ],
    rollbacks: history?.rollbacks ?? [],
  };
}

/** Keeps the order of the versions. */
export function rolledBackHistory(
  history: DcpVersionHistory | undefined,
  rollback: {
    readonly pluginId: string;
    readonly fromVersion: string;
    readonly toVersion: string;
    readonly rolledBackAt: string;
    readonly reason?: string | undefined;
  },
): DcpVersionHistory {
  const { pluginId, toVersion } = rollback;
  // Rolling back 1.0.0, 1.1.0, 1.2.0 to 1.1.0 enables 1.1.0 and marks the other two as installed
  // and as targets. `toVersion` is not added if the list lacks it. As in `installedHistory`, a pin
  // is not carried over.
  return {
    pluginId,
    currentVersion: toVersion,
    versions: (history?.versions ?? []).map((entry) => ({
      ...entry,
      status: entry.version === toVersion ? "enabled" : "installed",
      rollbackTarget: entry.version !== toVersion,
    })),
    rollbacks: [...(history?.rollbacks ?? []), rollbackRecord(rollback)],
  };
}

export function rollbackRecord(rollback: {
  readonly fromVersion: string;
  readonly toVersion: string;
  readonly rolledBackAt: string;
  readonly reason?: string | undefined;
}): DcpVersionHistory["rollbacks"][number] {
  const { fromVersion, toVersion, rolledBackAt, reason } = rollback;
  // Picks the fields because `rolledBackHistory` passes an object that also holds the plugin ID.
  // An empty or undefined reason leaves the key out altogether.
  return { fromVersion, toVersion, rolledBackAt, ...(reason ? { reason } : {}) };
}

export function pinnedHistory(
  history: DcpVersionHistory | undefined,
  pinnedVersion: string | undefined,
): DcpVersionHistory | undefined {
  // No history is created just to hold a pin, so the caller has nothing to write in this case.
  if (!history) return undefined;
  // Takes the old pin out first, so that undefined removes the key instead of storing it with the
  // value undefined.
  const { pinnedVersion: _, ...unpinned } = history;
  return pinnedVersion === undefined ? unpinned : { ...unpinned, pinnedVersion };
}

/**
 * Changes only the record of the current version. The other versions keep their status, and
 * without a history there is nothing to change.
 */
export function enabledHistory(
  history: DcpVersionHistory | undefined,
  enabled: boolean,
): DcpVersionHistory | undefined {
  if (!history) return undefined;
  const status = enabled ? "enabled" : "disabled";
  return {
    ...history,
    versions: history.versions.map((entry) =>
      entry.version === history.currentVersion ? { ...entry, status } : entry,
    ),
  };
}
