/** Writes and removes the files of an installed plugin, below `registry/`. */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { Effect } from "effect";
import { type DcpInstallRecord, INSTALL_RECORD_FILE } from "../../contract/install-record.ts";
import type { OrgPluginBundleEnvelope } from "../../contract/org-plugin-bundle.ts";
import { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import { becauseOf } from "../error-text.ts";
import {
  BUNDLE_ENTRYPOINT,
  bundleFileContent,
  type DcpOrgPluginBundleInvalidError,
} from "../org-bundle.ts";
import {
  callFileSystem,
  ensurePluginDirectory,
  removePluginPath,
  resolvePluginTargetPath,
  writePluginFileAtomically,
} from "../plugin-files.ts";
import { readWorkspaceRecord, writeWorkspaceJson } from "../workspace-json.ts";
import { PluginBuildArtifactError, PluginRemoveError, WorkspaceFileWriteError } from "./errors.ts";

export function readInstalledManifest(root: string, pluginId: string) {
  return readWorkspaceRecord(DcpPluginManifest, root, ["registry", pluginId, "manifest.json"], {
    read: "Failed to read installed plugin manifest",
    parse: "Invalid installed plugin manifest",
    decode: "Invalid installed plugin manifest",
  });
}

/** Writes the manifest, which names the module it was installed with, and what was granted to it. */
export const writeInstallRecord = Effect.fnUntraced(
  function* (
    root: string,
    pluginId: string,
    plugin: {
      readonly manifest: DcpPluginManifest;
      readonly installedAt: string;
      readonly enabled: boolean;
      readonly entrypointSha256: string;
    },
  ) {
    const { installedAt, enabled, entrypointSha256 } = plugin;
    const manifest = installedManifest(plugin.manifest, enabled);
    const provenance = { ...manifest.provenance, sourceArtifactSha256: entrypointSha256 };
    const record = installRecordOf(manifest, installedAt, entrypointSha256);
    const folder = ["registry", pluginId];
    yield* writeWorkspaceJson(root, [...folder, "manifest.json"], { ...manifest, provenance });
    yield* writeWorkspaceJson(root, [...folder, INSTALL_RECORD_FILE], record);
  },
  Effect.mapError(becauseOf(WorkspaceFileWriteError, "Failed to write plugin install record")),
);

/** Replaces the whole folder by the files of a verified bundle. */
export const installOrgBundleFiles = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  bundle: OrgPluginBundleEnvelope,
  installation: { readonly installedAt: string; readonly enabled: boolean },
) {
  const { manifest, files } = bundle;
  const entrypoint = files.find(({ path }) => path === BUNDLE_ENTRYPOINT);
  if (!entrypoint) {
    return yield* new PluginBuildArtifactError({
      message: "Verified org plugin bundle has no entrypoint",
    });
  }
  const folder = ["registry", pluginId];
  const write = Effect.gen(function* () {
    yield* removePluginPath(root, ...folder);
    yield* ensurePluginDirectory(root, ...folder);
    for (const file of files) {
      const data = yield* Effect.try({
        try: () => bundleFileContent(file),
        catch: (error) => error as DcpOrgPluginBundleInvalidError,
      });
      const relativeSegments = [...folder, ...file.path.split("/")];
      yield* writePluginFileAtomically({ pluginRoot: root, relativeSegments, data });
    }
    if (!installation.enabled) {
      const disabled = installedManifest(manifest, false);
      yield* writeWorkspaceJson(root, [...folder, "manifest.json"], disabled);
    }
    const record = installRecordOf(manifest, installation.installedAt, entrypoint.sha256);
    yield* writeWorkspaceJson(root, [...folder, INSTALL_RECORD_FILE], record);
  });
  yield* Effect.mapError(
    write,
    becauseOf(WorkspaceFileWriteError, "Failed to install verified org plugin bundle"),
  );
});

/** A folder that is a link goes as a link; what it points to stays. */
export function removePluginDirectory(
  root: string,
  area: "drafts" | "registry",
  pluginId: string,
  failure: string,
): Effect.Effect<void, PluginRemoveError> {
  return resolvePluginTargetPath(root, area).pipe(
    Effect.flatMap((folder) =>
      callFileSystem(() => rm(join(folder, pluginId), { recursive: true, force: true })),
    ),
    Effect.mapError(becauseOf(PluginRemoveError, failure)),
  );
}

/** A plugin that was switched off stays so in every version. */
function installedManifest(manifest: DcpPluginManifest, enabled: boolean): DcpPluginManifest {
  return enabled ? manifest : { ...manifest, lifecycleStatus: "disabled" };
}

function installRecordOf(
  manifest: DcpPluginManifest,
  installedAt: string,
  entrypointSha256: string,
): DcpInstallRecord {
  return {
    version: "1.0.0",
    pluginId: manifest.pluginId,
    pluginVersion: manifest.pluginVersion,
    installedAt,
    entrypoint: { path: BUNDLE_ENTRYPOINT, sha256: entrypointSha256 },
    permissions: manifest.trust.permissions,
  };
}
