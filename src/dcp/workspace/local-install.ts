/**
 * Installs a draft that was built and validated on this machine, as a new plugin or as an update.
 */
import { join } from "node:path";
import { Effect } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { sha256Hex } from "../../base/hashing.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import type { DcpAuditEvent } from "../contract/audit-event.ts";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
} from "../contract/workspace-records.ts";
import { findDraft } from "./drafts.ts";
import { withCause } from "./error-text.ts";
import { DcpPluginInstallPolicyError, inspectInstallPolicy } from "./install-policy.ts";
import { appendLifecycleEvent, appendPreviewEvent } from "./lifecycle/audit-file.ts";
import {
  DcpPluginStaleOperationError,
  DcpPluginUpdateBlockedError,
  lifecycleErrorClass,
  PluginAlreadyExistsError,
  PluginBuildArtifactError,
  PluginNotFoundError,
  WorkspaceFileReadError,
} from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import { findInstalledEntry, planLocalInstall } from "./lifecycle/install-plans.ts";
import {
  installDraftFiles,
  readInstalledManifest,
  writeInstallRecord,
} from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import {
  assertLocalUpdateGate,
  type DcpPluginUpdateOptions,
  UPDATE_REFUSALS,
} from "./lifecycle/update-gates.ts";
import { cacheLocalPluginSnapshot } from "./lifecycle/version-cache.ts";
import {
  assertNotPinned,
  effectivePinnedVersion,
  readVersionHistory,
} from "./lifecycle/version-history.ts";
import { nowIso } from "./now.ts";
import { type OpenWorkspace, reloadMetadata } from "./open-workspace.ts";
import {
  canonicalPluginRoot,
  orIfMissing,
  readPluginFile,
  readPluginTextFile,
  resolveExistingPluginPath,
} from "./plugin-files.ts";
import {
  draftPath,
  readPluginManifest,
  readPluginMetadata,
  readValidationReport,
} from "./plugin-folders.ts";
import { ENTRYPOINT } from "./plugin-layout.ts";
import { refusedWith } from "./refusals.ts";
import { buildUpdatePreview, DcpPluginIdentityMismatchError } from "./update-preview.ts";

/**
 * Runs the whole installation under the plugin's lock. With `allowUpdate`, a failure is also
 * written to the audit file. That handler is outside the lock, so it also covers a failure to
 * obtain the lock. An error while writing the event is ignored, and the caller receives the
 * original error.
 */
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

/**
 * Must run under the plugin's lock. All checks come before `changeInstalledPlugin`: first the
 * state of the workspace, then the expected version and the pin, then the preview gate, the
 * install policy and the hash of the build.
 */
const installUnderLock = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
  options: DcpPluginUpdateOptions,
) {
  const { root } = workspace;
  // The metadata in memory can be older than the lock. Without reading it again, the checks below
  // could judge an entry that another operation has since replaced.
  yield* reloadMetadata(workspace);
  const { existing } = yield* preparePluginInstall(workspace, pluginId, options.allowUpdate);
  const history = yield* readVersionHistory(root, pluginId);
  // For a new plugin, or one whose installed manifest is missing or damaged, `existing` is
  // undefined. The checks for updates are then skipped, even if `allowUpdate` is set.
  if (existing) yield* assertUpdateExpected(existing, history, options);
  const candidate = yield* readCandidate(root, pluginId);
  if (existing) yield* passUpdateGate(root, existing, history, candidate, options);
  const authorization = yield* authorizePluginInstall(root, pluginId, candidate);
  const { manifest, entrypoint } = candidate;
  const { validation, entrypointSha256 } = authorization;
  // Compares the bytes in memory with the hash in the validation report. If the draft was built
  // again after its validation, the two differ. Without this check, a module could be installed
  // that the report does not describe.
  if (sha256Hex(entrypoint) !== entrypointSha256) {
    return yield* new PluginBuildArtifactError({
      message: "The build artifact changed while it was being installed",
    });
  }

  const installedAt = yield* nowIso;
  // An update leaves a disabled plugin disabled. A plugin without a usable installation starts
  // enabled.
  const enabled = existing?.enabled ?? true;
  const { label } = authorization.metadata;
  // Fills the folder that `changeInstalledPlugin` hands over and returns the plan for the new
  // records. The install record, the snapshot and the plan share the same manifest version and
  // hash, so they describe the same build.
  const installFiles = Effect.fnUntraced(function* (prepared: string) {
    yield* installDraftFiles(root, prepared, pluginId, candidate);
    yield* writeInstallRecord(prepared, pluginId, {
      manifest,
      installedAt,
      enabled,
      entrypointSha256,
    });
    // Stores the manifest as it was read from the draft. The snapshot also goes into `prepared`,
    // next to the files that it can later restore.
    yield* cacheLocalPluginSnapshot(prepared, {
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
  const installed = yield* changeInstalledPlugin(workspace, pluginId, "folder", installFiles);
  // The plugin is already installed at this point, so a failed audit write must not make the
  // operation look failed. The earlier events for permission and for the start of an update are
  // not ignored: if they cannot be written, the installation stops.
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

/** Returns how the draft differs from the installed version. Installs nothing. */
export const previewPluginUpdate = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  pluginId: string,
) {
  const { root } = workspace;
  const entry = yield* findInstalledEntry(workspace.metadata, pluginId);
  // Passes true because the plugin is expected to be installed, which would otherwise be an error.
  // The returned entry is not needed, only the check that the draft exists and was built.
  yield* preparePluginInstall(workspace, pluginId, true);
  const history = yield* readVersionHistory(root, pluginId);
  // The token in this preview is the one to hand to `installPlugin`. The installation builds its
  // own preview from the draft as it is then and refuses a token that differs.
  return yield* previewCandidate(root, entry, history, yield* readCandidate(root, pluginId));
});

type Candidate = Effect.Effect.Success<ReturnType<typeof readCandidate>>;

/**
 * Reads a draft once. Its author takes no lock and can write at any moment, so exactly the
 * manifest, build and report that were read here are compared, authorised and installed.
 */
const readCandidate = Effect.fnUntraced(function* (root: string, pluginId: string) {
  const draft = ["drafts", pluginId];
  const manifest = yield* readPluginManifest(root, draft);
  const validation = yield* readValidationReport(root, draft);
  const [pluginPath, entrypoint] = yield* Effect.mapError(
    Effect.all([
      canonicalPluginRoot(root, ...draft),
      readPluginFile(root, ...draft, ...ENTRYPOINT),
    ]),
    withCause(PluginBuildArtifactError, "Failed to read immutable build artifact"),
  );
  // The decision is made once, for the manifest and report read above, and travels with them. The
  // preview and the authorisation therefore use the same decision. The report can be missing, so
  // both users of the candidate handle that case.
  const policy = yield* inspectInstallPolicy({ pluginPath, manifest, report: validation });
  return { manifest, validation, entrypoint, policy };
});

/**
 * Used both for a preview on request and inside an update, so both get their token in the same
 * way.
 */
const previewCandidate = Effect.fnUntraced(function* (
  root: string,
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  { manifest: to, validation, entrypoint, policy }: Candidate,
) {
  const { pluginId } = entry;
  const from = yield* readInstalledManifest(root, pluginId);
  // A comparison needs a report, so its absence is refused here with a reason that can be shown. A
  // new installation does not come through here; `authorizePluginInstall` refuses it instead.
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
  const comparedAt = yield* nowIso;
  // The comparison is passed as a function so that a mismatch of plugin identities, which is
  // thrown, becomes a failure of this effect.
  const compared = yield* refusedWith(
    () =>
      buildUpdatePreview({
        from,
        to,
        validation,
        comparedAt,
        candidateSha256: sha256Hex(entrypoint),
        pinnedVersion: effectivePinnedVersion(entry, history),
        provenanceVerified: true,
      }),
    DcpPluginIdentityMismatchError,
  );
  // The policy fields must come after the spread so that they replace the compared ones. Either
  // side can block: if the comparison passes but the policy refuses, `blocked` is true and
  // `assertLocalUpdateGate` throws with these reasons.
  const preview = {
    ...compared,
    policyAllowed: policy.allowed,
    policyReasons: policy.reasons,
    blocked: compared.blocked || !policy.allowed,
  };
  // Written before any gate looks at the preview, so blocked previews are recorded too. An update
  // adds its own preview event in addition to that of an earlier request.
  yield* appendPreviewEvent(root, preview, entry.currentVersion);
  return preview;
});

/**
 * Fails if the plugin is pinned, or if another version is installed than the caller expects. The
 * caller must hold the plugin's lock.
 */
const assertUpdateExpected = Effect.fnUntraced(function* (
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  options: DcpPluginUpdateOptions,
) {
  const { pluginId, currentVersion } = entry;
  // If the caller saw 1.1.0 and 1.2.0 has been installed since, this fails with both versions in
  // the error. Leaving out the expected version also fails, with "missing" in its place, so an
  // update cannot skip this check.
  if (options.expectedCurrentVersion !== currentVersion) {
    return yield* new DcpPluginStaleOperationError({
      message: `Plugin ${pluginId} changed after update discovery`,
      pluginId,
      expectedVersion: options.expectedCurrentVersion ?? "missing",
      actualVersion: currentVersion,
    });
  }
  // The draft has not been read yet, so its version is unknown here, and a fixed label takes the
  // place of the target version.
  yield* assertNotPinned(entry, history, "local-update");
});

/**
 * Builds a fresh preview from the candidate that will be installed and checks the caller's token
 * and confirmation against it. If the draft has changed so that the token differs, the caller must
 * show a new preview first.
 */
const passUpdateGate = Effect.fnUntraced(function* (
  root: string,
  entry: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  candidate: Candidate,
  options: DcpPluginUpdateOptions,
) {
  const { pluginId } = entry;
  const preview = yield* previewCandidate(root, entry, history, candidate);
  yield* refusedWith(() => assertLocalUpdateGate(pluginId, preview, options), ...UPDATE_REFUSALS);
  const { fromVersion, toVersion, previewToken } = preview;
  // Reached only after the gate has passed, so a refused update leaves no start event. The event
  // is written before any installed file changes.
  yield* appendLifecycleEvent(root, {
    eventType: "update_started",
    pluginId,
    pluginVersion: toVersion,
    details: { fromVersion, previewToken },
  });
});

/**
 * Fails if the draft was not built. Returns the index entry of the installed version that the draft
 * replaces. An entry counts as not installed if its manifest is missing or damaged.
 */
const preparePluginInstall = Effect.fnUntraced(function* (
  { root, metadata }: OpenWorkspace,
  pluginId: string,
  allowUpdate = false,
) {
  const entry = metadata.plugins.installed.find((installed) => installed.pluginId === pluginId);
  // The manifest is read only if the index has an entry. A damaged installation can thus be
  // replaced without `allowUpdate`.
  const isInstalled = entry !== undefined && (yield* hasInstalledManifest(root, pluginId));
  if (entry && isInstalled && !allowUpdate) {
    return yield* new PluginAlreadyExistsError({
      message: `Plugin with ID "${pluginId}" is already installed at ${entry.path}`,
      pluginId,
    });
  }
  // The draft must be listed in the workspace metadata; a folder below "drafts" is not enough.
  if (!findDraft(metadata, pluginId)) {
    return yield* new PluginNotFoundError({
      message: `Draft plugin with ID "${pluginId}" not found in workspace`,
      pluginId,
    });
  }
  const pluginPath = draftPath(root, pluginId);
  // Checks only that the build can be found, and does so early to give a clear message. A missing
  // file gets the advice to build first, and other errors keep a general message. `readCandidate`
  // reads the bytes later and handles its own failures.
  yield* resolveExistingPluginPath(root, "drafts", pluginId, ...ENTRYPOINT).pipe(
    Effect.mapError((cause) =>
      hasErrorCode(cause, "ENOENT")
        ? new PluginBuildArtifactError({
            message: `Build artifact not found at ${join(pluginPath, ...ENTRYPOINT)}. Build the plugin before installing.`,
            cause,
          })
        : withCause(PluginBuildArtifactError, "Failed to check build artifact")(cause),
    ),
  );
  return { existing: isInstalled ? entry : undefined };
});

/**
 * Fails if the install policy refuses the draft. Its decision is written to the audit file first.
 */
const authorizePluginInstall = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  { manifest, validation, policy: { allowed, reasons } }: Candidate,
) {
  const metadata = yield* readPluginMetadata(root, ["drafts", pluginId]);
  // The actor follows from who created the plugin according to its manifest, not from who started
  // the installation. A draft made by an agent is logged as "agent" even if a user installs it.
  const isAgentsWork = manifest.provenance.createdBy === "agent";
  const actorType: DcpAuditEvent["actorType"] = isAgentsWork ? "agent" : "user";
  const decision = {
    pluginId: manifest.pluginId,
    pluginVersion: manifest.pluginVersion,
    actorType,
  } as const;
  const artifact = validation?.artifact;
  // A report without an artifact is refused even if the policy allows the draft, because there
  // would be no hash to compare the build with.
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
  // Permission is recorded before any file is installed, so this event alone does not prove an
  // installation. The hash comparison in `installUnderLock` can still fail afterwards.
  yield* appendLifecycleEvent(root, {
    ...decision,
    eventType: "permission_granted",
    details: { decision: "install_allowed", artifactVersion: artifact.artifactVersion },
  });
  const { artifactVersion, entrypointSha256 } = artifact;
  return { metadata, validation, actorType, artifactVersion, entrypointSha256 };
});

/** Returns false if the installed plugin's manifest is missing or not a JSON object. */
function hasInstalledManifest(root: string, pluginId: string) {
  // Only a missing file or unusable content counts as not installed. Other read errors must fail:
  // if they gave false, a working installation could be replaced without the checks for updates.
  return readPluginTextFile(root, "registry", pluginId, "manifest.json").pipe(
    Effect.map(holdsJsonObject),
    orIfMissing(false),
    Effect.mapError(withCause(WorkspaceFileReadError, "Failed to read installed plugin manifest")),
  );
}

function holdsJsonObject(text: string): boolean {
  try {
    return isPlainRecord(JSON.parse(text));
  } catch {
    // `JSON.parse` throws on text such as a file that was cut off, and that counts as damaged.
    // Only the outer shape is tested here, not the fields of a manifest.
    return false;
  }
}
