/** Lists the plugins of all workspaces. Leaves out broken plugins and workspaces. */
import { Effect } from "effect";
import { readFolderLinkFree } from "../../base/link-free-files.ts";
import { runPromise } from "../../base/run-promise.ts";
import { isNonEmptyString, listOrEmpty, recordOrEmpty } from "../../base/untyped-values.ts";
import type { DcpPluginListSchema } from "../../contract/desktop-contract/plugins.ts";
import { INDEX } from "../../dcp/workspace/open-workspace.ts";
import { resolveExistingPluginPath } from "../../dcp/workspace/plugin-files.ts";
import { installBuiltInCsvPluginInFirstRoot } from "./install-csv-plugin.ts";
import { listDcpWorkspaceRoots } from "./plugin-paths.ts";
import { type PluginBucket, type PluginSummary, readDcpPluginSummary } from "./plugin-summary.ts";
import { readJsonIfAny } from "./workspace-files.ts";

const PLUGINS_AT_ONCE = 8;

/**
 * Leaves out a draft if the same version is installed. If another version is installed, the draft
 * is also shown as an available update.
 */
export async function listDcpPlugins(): Promise<typeof DcpPluginListSchema.Type> {
  await installBuiltInCsvPluginInFirstRoot();
  const workspaceRoots = listDcpWorkspaceRoots();
  // Keyed by folder, since two roots can be the same folder through a symlink.
  const found = new Map<string, PluginSummary>();
  for (const root of workspaceRoots) {
    for (const summary of await readWorkspace(root)) found.set(summary.path, summary);
  }
  const all = Object.groupBy(found.values(), (summary) => summary.visibilityStatus);

  const installedVersions = versionsById(all.installed ?? []);
  const drafts = (all.draft ?? []).filter(
    ({ pluginId, currentVersion }) => installedVersions.get(pluginId) !== currentVersion,
  );
  const draftVersions = versionsById(drafts);
  const installed = (all.installed ?? []).map((summary) => {
    const availableUpdateVersion = draftVersions.get(summary.pluginId);
    return availableUpdateVersion ? { ...summary, availableUpdateVersion } : summary;
  });
  return { workspaceRoots, drafts: drafts.sort(byLabel), installed: installed.sort(byLabel) };
}

async function readWorkspace(root: string): Promise<PluginSummary[]> {
  const index = recordOrEmpty(recordOrEmpty(await readJsonIfAny(root, ...INDEX))["plugins"]);
  return [
    ...(await readBucket(root, "drafts", index["drafts"])),
    ...(await readBucket(root, "registry", index["installed"])),
  ];
}

/** Reads the plugins that the index lists, then the folders that it does not list. */
async function readBucket(
  root: string,
  bucket: PluginBucket,
  index: unknown,
): Promise<PluginSummary[]> {
  const entries = new Map(
    listOrEmpty(index)
      .map(recordOrEmpty)
      .map((entry) => [entry["pluginId"], entry]),
  );
  const ids = new Set(
    [...entries.keys(), ...(await listFolders(root, bucket))].filter(isNonEmptyString),
  );
  const read = (id: string) =>
    Effect.promise(() => readDcpPluginSummary(root, bucket, id, entries.get(id)));
  const summaries = await runPromise(Effect.forEach(ids, read, { concurrency: PLUGINS_AT_ONCE }));
  return summaries.filter((summary) => summary !== undefined);
}

async function listFolders(root: string, bucket: PluginBucket): Promise<string[]> {
  const entries = await runPromise(resolveExistingPluginPath(root, bucket))
    .then((path) => readFolderLinkFree(path))
    .catch(() => []);
  return entries.flatMap((entry) => (entry.isDirectory() ? [entry.name] : [])).sort();
}

function versionsById(summaries: readonly PluginSummary[]): Map<string, string> {
  return new Map(summaries.map(({ pluginId, currentVersion }) => [pluginId, currentVersion]));
}

function byLabel(a: PluginSummary, b: PluginSummary): number {
  return a.label.localeCompare(b.label) || a.pluginId.localeCompare(b.pluginId);
}
