/** Reads and writes the files of installed plugins, in a workspace's folder `registry`. */
import { Effect } from "effect";
import { type DcpInstallRecord, INSTALL_RECORD_FILE } from "../../contract/install-record.ts";
import type { OrgPluginBundleEnvelope } from "../../contract/org-plugin-bundle.ts";
import { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import type { DcpValidationReport } from "../../contract/validation-report.ts";
import { copyFolder } from "../copy-folder.ts";
import { withCause } from "../error-text.ts";
import { bundleFileContent, DcpOrgPluginBundleInvalidError } from "../org-bundle.ts";
import {
  callFileSystem,
  ensurePluginDirectory,
  resolveExistingPluginPath,
  writePluginFileAtomically,
} from "../plugin-files.ts";
import { ENTRYPOINT, ENTRYPOINT_PATH, REPORT } from "../plugin-layout.ts";
import { refusedWith } from "../refusals.ts";
import { readWorkspaceRecord, writeWorkspaceJson } from "../workspace-json.ts";
import { PluginBuildArtifactError, PluginCopyError, WorkspaceFileWriteError } from "./errors.ts";

export function readInstalledManifest(root: string, pluginId: string) {
  return readWorkspaceRecord(DcpPluginManifest, root, ["registry", pluginId, "manifest.json"], {
    read: "Failed to read installed plugin manifest",
    parse: "Invalid installed plugin manifest",
    decode: "Invalid installed plugin manifest",
  });
}

/**
 * Writes the manifest with the digest of the installed module, and a record of the plugin's
 * permissions.
 */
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
  Effect.mapError(withCause(WorkspaceFileWriteError, "Failed to write plugin install record")),
);

/**
 * Copies the draft's files. The author can have changed them since they were checked, so the
 * approved module and report replace those of the draft.
 */
export const installDraftFiles = Effect.fnUntraced(
  function* (
    root: string,
    prepared: string,
    pluginId: string,
    approved: {
      readonly entrypoint: Uint8Array;
      readonly validation: DcpValidationReport | undefined;
    },
  ) {
    const draft = yield* resolveExistingPluginPath(root, "drafts", pluginId);
    const folder = ["registry", pluginId];
    const target = yield* ensurePluginDirectory(prepared, ...folder);
    const isWanted = (path: string) => !path.includes("node_modules") && !path.includes(".git");
    yield* callFileSystem(() => copyFolder(draft, target, isWanted));
    const relativeSegments = [...folder, ...ENTRYPOINT];
    const data = approved.entrypoint;
    yield* writePluginFileAtomically({ pluginRoot: prepared, relativeSegments, data });
    yield* writeWorkspaceJson(prepared, [...folder, ...REPORT], approved.validation);
  },
  Effect.mapError(withCause(PluginCopyError, "Failed to copy plugin to registry")),
);

/** Writes the files of a verified bundle. */
export const installOrgBundleFiles = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  bundle: OrgPluginBundleEnvelope,
  installation: { readonly installedAt: string; readonly enabled: boolean },
) {
  const { manifest, files } = bundle;
  const entrypoint = files.find(({ path }) => path === ENTRYPOINT_PATH);
  if (!entrypoint) {
    return yield* new PluginBuildArtifactError({
      message: "Verified org plugin bundle has no entrypoint",
    });
  }
  const folder = ["registry", pluginId];
  const write = Effect.gen(function* () {
    for (const file of files) {
      const data = yield* refusedWith(
        () => bundleFileContent(file),
        DcpOrgPluginBundleInvalidError,
      );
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
    withCause(WorkspaceFileWriteError, "Failed to install verified org plugin bundle"),
  );
});

/** A disabled plugin stays disabled when it gets another version. */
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
    entrypoint: { path: ENTRYPOINT_PATH, sha256: entrypointSha256 },
    permissions: manifest.trust.permissions,
  };
}
