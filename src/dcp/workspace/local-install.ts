/** Installs a draft that was built and validated here, as a new plugin or over an installed version. */
import { cp, lstat } from "node:fs/promises";
import { join } from "node:path";
import { Effect } from "effect";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { hasErrorCode } from "../../base/error-cause.ts";
import type { DcpAuditEvent } from "../contract/audit-event.ts";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
} from "../contract/workspace-records.ts";
import { ENTRYPOINT } from "./build/artifact.ts";
import { findDraft } from "./drafts.ts";
import { becauseOf } from "./error-text.ts";
import { DcpPluginInstallPolicyError, inspectInstallPolicy } from "./install-policy.ts";
import { appendLifecycleEvent, appendPreviewEvent, nowIso } from "./lifecycle/audit-file.ts";
import {
  DcpPluginStaleOperationError,
  DcpPluginUpdateBlockedError,
  lifecycleErrorClass,
  PluginAlreadyExistsError,
  PluginBuildArtifactError,
  PluginCopyError,
  PluginNotFoundError,
  WorkspaceFileReadError,
} from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import { findInstalledEntry, planLocalInstall } from "./lifecycle/install-plans.ts";
import { readInstalledManifest, writeInstallRecord } from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import {
  assertLocalUpdateGate,
  type DcpPluginUpdateOptions,
  type UpdateRefusal,
} from "./lifecycle/update-gates.ts";
import { cacheLocalPluginSnapshot } from "./lifecycle/version-cache.ts";
import {
  assertNotPinned,
  effectivePinnedVersion,
  readVersionHistory,
} from "./lifecycle/version-history.ts";
import { type OpenWorkspace, reloadMetadata } from "./open-workspace.ts";
import {
  callFileSystem,
  canonicalPluginRoot,
  orIfMissing,
  readPluginFile,
  readPluginTextFile,
  resolveExistingPluginPath,
  resolvePluginTargetPath,
  writePluginFileAtomically,
} from "./plugin-files.ts";
import {
  draftPath,
  readPluginManifest,
  readPluginMetadata,
  readValidationReport,
  registryPath,
} from "./plugin-folders.ts";
import { buildUpdatePreview, type DcpPluginIdentityMismatchError } from "./update-preview.ts";
import { hashWorkspaceFile, sha256 } from "./workspace-json.ts";

export const installPlugin = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
  options: DcpPluginUpdateOptions = {},
) {
  const { root } = workspace;
  const install = withPluginLifecycleLock(
    root,
    pluginId,
    installUnderLock(workspace, pluginId, options),
  );
  if (options.allowUpdate !== true) return yield* install;
  return yield* Effect.tapError(install, (error) =>
    Effect.ignore(
      appendLifecycleEvent(root, {
        eventType: "update_failed",
        pluginId,
        pluginVersion: options.expectedCurrentVersion || "unknown",
        details: { errorClass: lifecycleErrorClass(error) },
      }),
    ),
  );
});

const installUnderLock = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
  options: DcpPluginUpdateOptions,
) {
  const { root } = workspace;
  yield* reloadMetadata(workspace);
  const { existing } = yield* preparePluginInstall(workspace, pluginId, options.allowUpdate);
  const history = yield* readVersionHistory(root, pluginId);
  if (existing) yield* assertLocalUpdateAllowed(workspace, pluginId, existing, history, options);
  const authorization = yield* authorizePluginInstall(root, pluginId);
  const { manifest, validation, entrypointSha256 } = authorization;
  // Builds take no lock. These bytes are installed, whatever a build writes from now on.
  const entrypoint = yield* Effect.mapError(
    readPluginFile(draftPath(root, pluginId), ...ENTRYPOINT),
    becauseOf(PluginBuildArtifactError, "Failed to read immutable build artifact"),
  );
  if (sha256(entrypoint) !== entrypointSha256) {
    return yield* new PluginBuildArtifactError({
      message: "The build artifact changed while it was being installed",
    });
  }

  const installedAt = yield* nowIso;
  const enabled = existing?.enabled ?? true;
  const { label } = authorization.metadata;
  const installFiles = Effect.gen(function* () {
    yield* copyDraft(root, pluginId, entrypoint);
    yield* writeInstallRecord(root, pluginId, {
      manifest,
      installedAt,
      enabled,
      entrypointSha256,
    });
    yield* cacheLocalPluginSnapshot(root, {
      pluginId,
      label,
      manifest,
      validation,
      entrypoint,
      entrypointSha256,
    });
    return planLocalInstall(workspace.metadata, history, {
      pluginId,
      label,
      version: manifest.pluginVersion,
      installedAt,
      enabled,
      bundleSha256: entrypointSha256,
    });
  });
  const installed = yield* changeInstalledPlugin(workspace, pluginId, history, installFiles);
  yield* Effect.ignore(
    appendLifecycleEvent(root, {
      eventType: existing ? "update_succeeded" : "installed",
      pluginId: manifest.pluginId,
      pluginVersion: manifest.pluginVersion,
      actorType: authorization.actorType,
      occurredAt: installedAt,
      runner: "desktop_sandbox",
      details: { artifactVersion: authorization.artifactVersion },
    }),
  );
  return installed;
});

/** Compares the draft with the installed version. Nothing is replaced. */
export const previewPluginUpdate = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
) {
  const { root } = workspace;
  const entry = yield* findInstalledEntry(workspace.metadata, pluginId);
  yield* preparePluginInstall(workspace, pluginId, true);
  const pluginPath = draftPath(root, pluginId);
  const from = yield* readInstalledManifest(root, pluginId);
  const history = yield* readVersionHistory(root, pluginId);
  const to = yield* readPluginManifest(pluginPath);
  const validation = yield* readValidationReport(pluginPath);
  if (!validation) {
    return yield* new DcpPluginUpdateBlockedError({
      message: "A passing validation report is required before update preview",
      pluginId,
      reasons: [
        {
          code: "ValidationMissing",
          message: "A passing validation report is required before update.",
        },
      ],
    });
  }
  const policy = yield* inspectInstallPolicy({ pluginPath, manifest: to, report: validation });
  const candidateSha256 = yield* Effect.mapError(
    hashWorkspaceFile(pluginPath, ...ENTRYPOINT),
    becauseOf(PluginBuildArtifactError, "Failed to fingerprint update candidate"),
  );
  const comparedAt = yield* nowIso;
  const compared = yield* Effect.try({
    try: () =>
      buildUpdatePreview({
        from,
        to,
        validation,
        comparedAt,
        candidateSha256,
        pinnedVersion: effectivePinnedVersion(entry, history),
        provenanceVerified: true,
      }),
    catch: (error) => error as DcpPluginIdentityMismatchError,
  });
  const preview = {
    ...compared,
    policyAllowed: policy.allowed,
    policyReasons: policy.reasons,
    blocked: compared.blocked || !policy.allowed,
  };
  yield* appendPreviewEvent(root, preview, entry.currentVersion);
  return preview;
});

/** Refuses an update that the caller did not prepare for the present state. It holds the lock. */
const assertLocalUpdateAllowed = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  options: DcpPluginUpdateOptions,
) {
  const { currentVersion } = entry;
  if (options.expectedCurrentVersion !== currentVersion) {
    return yield* new DcpPluginStaleOperationError({
      message: `Plugin ${pluginId} changed after update discovery`,
      pluginId,
      expectedVersion: options.expectedCurrentVersion ?? "missing",
      actualVersion: currentVersion,
    });
  }
  yield* assertNotPinned(entry, history, "local-update");
  const preview = yield* previewPluginUpdate(workspace, pluginId);
  yield* Effect.try({
    try: () => assertLocalUpdateGate(pluginId, preview, options),
    catch: (refusal) => refusal as UpdateRefusal,
  });
  const { fromVersion, toVersion, previewToken } = preview;
  yield* appendLifecycleEvent(workspace.root, {
    eventType: "update_started",
    pluginId,
    pluginVersion: toVersion,
    details: { fromVersion, previewToken },
  });
});

/**
 * Makes sure that there is a built draft, and gives the installed version that it would replace. An
 * entry whose files are gone is replaced like nothing.
 */
const preparePluginInstall = Effect.fnUntraced(function* (
  { root, metadata }: OpenWorkspace,
  pluginId: string,
  allowUpdate = false,
) {
  const entry = metadata.plugins.installed.find((installed) => installed.pluginId === pluginId);
  const isReal = entry !== undefined && (yield* isRegistryInstallReal(root, pluginId));
  if (entry && isReal && !allowUpdate) {
    return yield* new PluginAlreadyExistsError({
      message: `Plugin with ID "${pluginId}" is already installed at ${entry.path}`,
      pluginId,
    });
  }
  if (!findDraft(metadata, pluginId)) {
    return yield* new PluginNotFoundError({
      message: `Draft plugin with ID "${pluginId}" not found in workspace`,
      pluginId,
    });
  }
  const pluginPath = draftPath(root, pluginId);
  yield* resolveExistingPluginPath(pluginPath, ...ENTRYPOINT).pipe(
    Effect.mapError((cause) =>
      hasErrorCode(cause, "ENOENT")
        ? new PluginBuildArtifactError({
            message: `Build artifact not found at ${join(pluginPath, ...ENTRYPOINT)}. Build the plugin before installing.`,
            cause,
          })
        : becauseOf(PluginBuildArtifactError, "Failed to check build artifact")(cause),
    ),
  );
  return { existing: isReal ? entry : undefined };
});

/** Asks the install policy, and writes its answer to the audit file before anything is installed. */
const authorizePluginInstall = Effect.fnUntraced(function* (root: string, pluginId: string) {
  const pluginPath = draftPath(root, pluginId);
  const metadata = yield* readPluginMetadata(pluginPath);
  const manifest = yield* readPluginManifest(pluginPath);
  const validation = yield* readValidationReport(pluginPath);
  const { allowed, reasons } = yield* inspectInstallPolicy({
    pluginPath,
    manifest,
    report: validation,
  });
  const isAgentsWork = manifest.provenance.createdBy === "agent";
  const actorType: DcpAuditEvent["actorType"] = isAgentsWork ? "agent" : "user";
  const decision = {
    pluginId: manifest.pluginId,
    pluginVersion: manifest.pluginVersion,
    actorType,
  } as const;
  const artifact = validation?.artifact;
  if (!allowed || !artifact) {
    yield* appendLifecycleEvent(root, {
      ...decision,
      eventType: "permission_denied",
      details: { decision: "install_denied", policyReasons: reasons },
    });
    return yield* new DcpPluginInstallPolicyError({
      message: `Plugin installation denied: ${reasons.map(({ message }) => message).join(" ")}`,
      pluginId: manifest.pluginId,
      reasons,
    });
  }
  yield* appendLifecycleEvent(root, {
    ...decision,
    eventType: "permission_granted",
    details: { decision: "install_allowed", artifactVersion: artifact.artifactVersion },
  });
  const { artifactVersion, entrypointSha256 } = artifact;
  return { metadata, manifest, validation, actorType, artifactVersion, entrypointSha256 };
});

/** False when the registry holds no manifest, or one that is no JSON object. */
function isRegistryInstallReal(root: string, pluginId: string) {
  return readPluginTextFile(registryPath(root, pluginId), "manifest.json").pipe(
    Effect.map(holdsJsonObject),
    orIfMissing(false),
    Effect.mapError(becauseOf(WorkspaceFileReadError, "Failed to read installed plugin manifest")),
  );
}

function holdsJsonObject(text: string): boolean {
  try {
    return isPlainRecord(JSON.parse(text));
  } catch {
    return false;
  }
}

/**
 * Copies the draft over what the registry holds of the plugin. Links stay behind: nothing reads
 * through them, and they would only lead out of the registry.
 */
const copyDraft = Effect.fnUntraced(
  function* (root: string, pluginId: string, entrypoint: Uint8Array) {
    const from = yield* canonicalPluginRoot(draftPath(root, pluginId));
    const to = yield* resolvePluginTargetPath(root, "registry", pluginId);
    const isWanted = async (path: string) => {
      const inDraft = path.slice(from.length);
      const isLeftOut = inDraft.includes("node_modules") || inDraft.includes(".git");
      return !isLeftOut && !(await lstat(path)).isSymbolicLink();
    };
    yield* callFileSystem(() => cp(from, to, { recursive: true, filter: isWanted }));
    const relativeSegments = ["registry", pluginId, ...ENTRYPOINT];
    yield* writePluginFileAtomically({ pluginRoot: root, relativeSegments, data: entrypoint });
  },
  Effect.mapError(becauseOf(PluginCopyError, "Failed to copy plugin to registry")),
);
