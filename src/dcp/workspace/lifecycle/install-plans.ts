/**
 * Computes how an installation changes the workspace's index and the plugin's history, before
 * anything is written.
 */
import { Effect } from "effect";
import type { OrgPluginBundleEnvelope } from "../../contract/org-plugin-bundle.ts";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
  DcpWorkspaceMetadata,
} from "../../contract/workspace-records.ts";
import { PluginNotFoundError } from "./errors.ts";
import type { InstalledPluginChange } from "./plugin-change.ts";
import type { DcpPluginUpdateOptions } from "./update-gates.ts";
import { installedHistory, rollbackRecord } from "./version-history.ts";

export interface InstallPlan extends InstalledPluginChange {
  readonly nextHistory: DcpVersionHistory;
}

/** The installed version is not pinned, and comes last in the index. */
export function planLocalInstall(
  metadata: DcpWorkspaceMetadata,
  history: DcpVersionHistory | undefined,
  plugin: {
    readonly pluginId: string;
    readonly label: string;
    readonly version: string;
    readonly installedAt: string;
    readonly enabled: boolean;
    /** The digest that the history stores with this version. */
    readonly bundleSha256: string;
  },
): InstallPlan {
  const { pluginId, label, version, installedAt, enabled } = plugin;
  const path = `registry/${pluginId}`;
  const installedEntry = { pluginId, label, currentVersion: version, installedAt, enabled, path };
  const others = removeInstalledEntry(metadata, installedAt, pluginId);
  return {
    installedEntry,
    updatedMetadata: withInstalled(others, installedAt, [
      ...others.plugins.installed,
      installedEntry,
    ]),
    nextHistory: installedHistory(history, plugin),
  };
}

export function planOrgInstall(
  metadata: DcpWorkspaceMetadata,
  history: DcpVersionHistory | undefined,
  plugin: {
    readonly pluginId: string;
    readonly bundle: OrgPluginBundleEnvelope;
    readonly installedAt: string;
  },
  options: DcpPluginUpdateOptions = {},
): InstallPlan {
  const { pluginId, bundle, installedAt } = plugin;
  const previous = metadata.plugins.installed.find((entry) => entry.pluginId === pluginId);
  const version = bundle.manifest.pluginVersion;
  const plan = planLocalInstall(metadata, history, {
    pluginId,
    label: bundle.manifest.label,
    version,
    installedAt,
    enabled: previous?.enabled ?? true,
    bundleSha256: bundle.metadata.sha256,
  });
  const { rollbackFromVersion, rollbackReason } = options;
  if (rollbackFromVersion === undefined) return plan;
  const rollback = rollbackRecord({
    fromVersion: rollbackFromVersion,
    toVersion: version,
    rolledBackAt: installedAt,
    reason: rollbackReason,
  });
  const rollbacks = [...plan.nextHistory.rollbacks, rollback];
  return { ...plan, nextHistory: { ...plan.nextHistory, rollbacks } };
}

export function findInstalledEntry(
  { plugins }: DcpWorkspaceMetadata,
  pluginId: string,
): Effect.Effect<DcpWorkspaceInstalledPlugin, PluginNotFoundError> {
  const entry = plugins.installed.find((installed) => installed.pluginId === pluginId);
  const message = `Installed plugin with ID "${pluginId}" not found`;
  return entry ? Effect.succeed(entry) : new PluginNotFoundError({ message, pluginId });
}

/** Keeps the order of the entries. */
export function replaceInstalledEntry(
  metadata: DcpWorkspaceMetadata,
  updatedAt: string,
  entry: DcpWorkspaceInstalledPlugin,
): DcpWorkspaceMetadata {
  const installed = metadata.plugins.installed.map((other) =>
    other.pluginId === entry.pluginId ? entry : other,
  );
  return withInstalled(metadata, updatedAt, installed);
}

export function removeInstalledEntry(
  metadata: DcpWorkspaceMetadata,
  updatedAt: string,
  pluginId: string,
): DcpWorkspaceMetadata {
  const installed = metadata.plugins.installed.filter((other) => other.pluginId !== pluginId);
  return withInstalled(metadata, updatedAt, installed);
}

export function pinnedEntry(
  entry: DcpWorkspaceInstalledPlugin,
  pinned: boolean,
): DcpWorkspaceInstalledPlugin {
  const { pinnedVersion: _, ...unpinned } = entry;
  return pinned ? { ...unpinned, pinnedVersion: entry.currentVersion } : unpinned;
}

function withInstalled(
  metadata: DcpWorkspaceMetadata,
  updatedAt: string,
  installed: readonly DcpWorkspaceInstalledPlugin[],
): DcpWorkspaceMetadata {
  return { ...metadata, updatedAt, plugins: { ...metadata.plugins, installed } };
}
