/**
 * Builds a plugin's entry for the plugin list. Unfinished drafts are listed too, so a value of the
 * wrong type in their files counts as absent.
 */
import { access, constants, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Schema } from "effect";
import { runPromise } from "../../base/run-promise.ts";
import {
  isNonEmptyString,
  isPlainRecord,
  listOrEmpty,
  recordOrEmpty,
} from "../../base/untyped-values.ts";
import type { DcpPluginSummarySchema } from "../../contract/desktop-contract/plugins.ts";
import type { FreeRecord } from "../../dcp/contract/fields.ts";
import { dcpPluginSecretBindings } from "../../dcp/contract/needed-secrets.ts";
import {
  DcpPluginOrigin,
  DcpTrustTier,
  resolveProvenanceClass,
} from "../../dcp/contract/vocabularies.ts";
import {
  canonicalPluginRoot,
  resolveExistingPluginPath,
} from "../../dcp/workspace/plugin-files.ts";
import { ENTRYPOINT_PATH, REPORT } from "../../dcp/workspace/plugin-layout.ts";
import { dcpSourceEntrypointCandidates } from "./plugin-trust.ts";
import { readJsonIfAny } from "./workspace-files.ts";

export type PluginSummary = typeof DcpPluginSummarySchema.Type;
export type PluginBucket = "drafts" | "registry";

/** Returns undefined for a folder without a manifest of this plugin, and for an invalid id. */
export async function readDcpPluginSummary(
  root: string,
  bucket: PluginBucket,
  pluginId: string,
  indexEntry: FreeRecord | undefined,
): Promise<PluginSummary | undefined> {
  const path = await runPromise(canonicalPluginRoot(root, bucket, pluginId)).catch(() => undefined);
  if (path === undefined) return undefined;
  const manifest = await readJsonIfAny(path, "manifest.json");
  if (!isPlainRecord(manifest) || (manifest["pluginId"] || pluginId) !== pluginId) return undefined;

  const [report, history, source, output] = await Promise.all([
    readJsonIfAny(path, ...REPORT),
    readJsonIfAny(root, "versions", pluginId, "history.json"),
    findReadableFile(path, dcpSourceEntrypointCandidates),
    findReadableFile(path, [ENTRYPOINT_PATH]),
  ]);
  const { label, currentVersion, status, enabled, installedAt, pinnedVersion, updatedAt } =
    indexEntry ?? {};
  const version = firstText(currentVersion, manifest["pluginVersion"]) ?? "unknown";
  return {
    pluginId,
    label: firstText(label, manifest["label"]) ?? pluginId,
    currentVersion: version,
    visibilityStatus: bucket === "drafts" ? "draft" : "installed",
    indexed: indexEntry !== undefined,
    workspaceRoot: dirname(dirname(path)),
    path,
    relativePath: join(bucket, pluginId),
    manifestPath: join(path, "manifest.json"),
    built: output !== undefined,
    hasSourceEntrypoint: source !== undefined,
    rollbackTargets: rollbackTargets(history).filter((target) => target !== version),
    ...(typeof enabled === "boolean" && { enabled }),
    ...summarizeDcpPluginTrust(manifest),
    ...onlyTexts({
      lifecycleStatus: firstText(status, manifest["lifecycleStatus"]),
      validationStatus: recordOrEmpty(report)["status"],
      origin: manifest["origin"],
      installedAt,
      pinnedVersion,
      updatedAt,
      buildOutputPath: output?.path,
      sourceEntrypointPath: source?.path,
    }),
  };
}

/** Returns the first candidate that is a readable file. Skips symlinks. */
export async function findReadableFile(folder: string, candidates: readonly string[]) {
  for (const candidate of candidates) {
    try {
      const segments = candidate.split("/");
      const path = await runPromise(resolveExistingPluginPath(folder, ...segments));
      const [status] = await Promise.all([stat(path), access(path, constants.R_OK)]);
      if (status.isFile())
        return { path: join(folder, candidate), segments, sizeBytes: status.size };
    } catch {
      // Not readable, so the next candidate is tried.
    }
  }
  return undefined;
}

function rollbackTargets(history: unknown): string[] {
  return listOrEmpty(recordOrEmpty(history)["versions"])
    .map(recordOrEmpty)
    .flatMap(({ version, rollbackTarget }) => (rollbackTarget === true ? [version] : []))
    .filter(isNonEmptyString);
}

/** Summarizes what the manifest claims, not what the plugin is really allowed to do. */
function summarizeDcpPluginTrust(manifest: FreeRecord) {
  const { trust, origin, sources } = manifest;
  const { tier, permissions, allowedNetworkHosts, allowedSecretScopes } = recordOrEmpty(trust);
  const { allowedHosts } = recordOrEmpty(recordOrEmpty(permissions)["network"]);
  const secretBindings = dcpPluginSecretBindings(manifest);
  return {
    networkHosts: distinctTexts(allowedHosts, allowedNetworkHosts).sort(),
    secretBindings,
    secretScopes: distinctTexts(
      allowedSecretScopes,
      secretBindings.map(({ key }) => key),
    ),
    sourceCount: listOrEmpty(sources).length,
    provenanceClass: isOrigin(origin) ? resolveProvenanceClass({ origin }) : "locally_generated",
    ...(isTrustTier(tier) && { trustTier: tier }),
  } satisfies Partial<PluginSummary>;
}

const isOrigin = Schema.is(DcpPluginOrigin);
const isTrustTier = Schema.is(DcpTrustTier);

const firstText = (...values: unknown[]) => values.find(isNonEmptyString);

const distinctTexts = (...lists: unknown[]) => [
  ...new Set(lists.flatMap(listOrEmpty).filter(isNonEmptyString)),
];

function onlyTexts<Key extends keyof PluginSummary>(values: Record<Key, unknown>) {
  const texts = Object.entries(values).filter(([, value]) => isNonEmptyString(value));
  return Object.fromEntries(texts) as Partial<Record<Key, string>>;
}
