/**
 * Installs plugin versions that the organisation has published, after verifying their bundles. An
 * installation can be a new plugin, an update or a rollback.
 */
import { Effect } from "effect";
import type { OrgPluginBundleEnvelope } from "../contract/org-plugin-bundle.ts";
import type { DcpPluginManifest } from "../contract/plugin-manifest.ts";
import type {
  DcpVersionHistory,
  DcpWorkspaceInstalledPlugin,
} from "../contract/workspace-records.ts";
import { withCause } from "./error-text.ts";
import { appendLifecycleEvent, appendPreviewEvent } from "./lifecycle/audit-file.ts";
import {
  DcpPluginDeprecatedTargetError,
  DcpPluginStaleOperationError,
  lifecycleErrorClass,
  PluginAlreadyExistsError,
  WorkspaceFileParseError,
} from "./lifecycle/errors.ts";
import { withPluginLifecycleLock } from "./lifecycle/folder-lock.ts";
import { findInstalledEntry, planOrgInstall } from "./lifecycle/install-plans.ts";
import { installOrgBundleFiles, readInstalledManifest } from "./lifecycle/installed-files.ts";
import { changeInstalledPlugin } from "./lifecycle/plugin-change.ts";
import {
  assertOrgUpdateGate,
  type DcpPluginUpdateOptions,
  UPDATE_REFUSALS,
} from "./lifecycle/update-gates.ts";
import { cacheOrgPluginBundle } from "./lifecycle/version-cache.ts";
import {
  assertNotPinned,
  effectivePinnedVersion,
  readVersionHistory,
} from "./lifecycle/version-history.ts";
import { nowIso } from "./now.ts";
import { type OpenWorkspace, reloadMetadata } from "./open-workspace.ts";
import { verifyOrgPluginBundle } from "./org-bundle.ts";
import { checkPluginId } from "./plugin-id.ts";
import { refusedWith } from "./refusals.ts";
import { buildUpdatePreview, DcpPluginIdentityMismatchError } from "./update-preview.ts";

/** Returns how a bundle differs from the installed version. Installs nothing. */
export const previewOrgPluginUpdate = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  received: OrgPluginBundleEnvelope,
  options: DcpPluginUpdateOptions = {},
) {
  const { root } = workspace;
  const bundle = yield* verifyOrgBundleForInstall(root, received);
  const { pluginVersion } = bundle.manifest;
  const pluginId = yield* checkPluginId(bundle.manifest.pluginId);
  const entry = yield* findInstalledEntry(workspace.metadata, pluginId);
  const installed = yield* readInstalledManifest(root, pluginId);
  const history = yield* readVersionHistory(root, pluginId);
  const comparedAt = yield* nowIso;
  const preview = yield* buildOrgUpdatePreview(installed, bundle, comparedAt, {
    pinnedVersion: effectivePinnedVersion(entry, history),
    deprecated: options.deprecatedTarget,
  });
  if (options.deprecatedTarget) yield* warnOfDeprecation(root, pluginId, pluginVersion);
  yield* appendPreviewEvent(root, preview, entry.currentVersion);
  return preview;
});

export const installOrgPluginBundle = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  received: OrgPluginBundleEnvelope,
  options: DcpPluginUpdateOptions = {},
) {
  const { root } = workspace;
  const bundle = yield* verifyOrgBundleForInstall(root, received);
  const { pluginVersion } = bundle.manifest;
  const pluginId = yield* checkPluginId(bundle.manifest.pluginId);
  const install = Effect.gen(function* () {
    yield* reloadMetadata(workspace);
    const { installed } = workspace.metadata.plugins;
    const existing = installed.find((entry) => entry.pluginId === pluginId);
    if (options.deprecatedTarget) {
      yield* warnOfDeprecation(root, pluginId, pluginVersion);
      return yield* new DcpPluginDeprecatedTargetError({
        message: `Deprecated version ${pluginVersion} cannot be selected for a new install or update`,
        pluginId,
        targetVersion: pluginVersion,
      });
    }
    if (existing?.currentVersion === pluginVersion) return existing;
    if (existing && options.allowUpdate !== true) {
      return yield* new PluginAlreadyExistsError({
        message: `Plugin with ID "${pluginId}" is already installed at ${existing.path}. Use update to replace it with a verified org version.`,
        pluginId,
      });
    }
    const history = yield* readVersionHistory(root, pluginId);
    if (existing) yield* assertOrgUpdateAllowed(root, bundle, existing, history, options);
    return yield* commitOrgPluginInstall(workspace, bundle, existing, history, options);
  });
  return yield* withPluginLifecycleLock(root, pluginId, install);
});

const assertOrgUpdateAllowed = Effect.fnUntraced(function* (
  root: string,
  bundle: OrgPluginBundleEnvelope,
  existing: DcpWorkspaceInstalledPlugin,
  history: DcpVersionHistory | undefined,
  options: DcpPluginUpdateOptions,
) {
  const { pluginId, currentVersion } = existing;
  const { pluginVersion } = bundle.manifest;
  const expected = options.expectedCurrentVersion;
  if (expected !== currentVersion) {
    return yield* new DcpPluginStaleOperationError({
      message: `Plugin ${pluginId} changed after update discovery; expected ${expected ?? "no version"}, found ${currentVersion}`,
      pluginId,
      expectedVersion: expected ?? "missing",
      actualVersion: currentVersion,
    });
  }
  yield* assertNotPinned(existing, history, pluginVersion);
  const installed = yield* readInstalledManifest(root, pluginId);
  const preview = yield* buildOrgUpdatePreview(installed, bundle, yield* nowIso);
  yield* refusedWith(() => assertOrgUpdateGate(pluginId, preview, options), ...UPDATE_REFUSALS);
  yield* appendLifecycleEvent(root, {
    eventType: "update_started",
    pluginId,
    pluginVersion,
    details: { fromVersion: currentVersion, previewToken: preview.previewToken },
  });
});

const commitOrgPluginInstall = Effect.fnUntraced(function* (
  workspace: OpenWorkspace,
  bundle: OrgPluginBundleEnvelope,
  existing: DcpWorkspaceInstalledPlugin | undefined,
  history: DcpVersionHistory | undefined,
  options: DcpPluginUpdateOptions,
) {
  const { root } = workspace;
  const { pluginVersion } = bundle.manifest;
  const pluginId = yield* checkPluginId(bundle.manifest.pluginId);
  const installedAt = yield* nowIso;
  const installFiles = Effect.fnUntraced(function* (prepared: string) {
    const plugin = { pluginId, bundle, installedAt };
    const plan = planOrgInstall(workspace.metadata, history, plugin, options);
    const { enabled } = plan.installedEntry;
    yield* cacheOrgPluginBundle(prepared, pluginId, bundle);
    yield* installOrgBundleFiles(prepared, pluginId, bundle, { installedAt, enabled });
    return plan;
  });
  const fromVersion = options.rollbackFromVersion;
  const event = { pluginId, pluginVersion };
  const installed = yield* Effect.tapError(
    changeInstalledPlugin(workspace, pluginId, "folder", installFiles),
    (error) =>
      Effect.ignore(
        appendLifecycleEvent(root, {
          ...event,
          eventType: fromVersion === undefined ? "update_failed" : "rollback_failed",
          details: { errorClass: lifecycleErrorClass(error) },
        }),
      ),
  );
  const completed = existing ? "updated" : "installed";
  yield* Effect.ignore(
    appendLifecycleEvent(root, {
      ...event,
      eventType: fromVersion === undefined ? completed : "rollback_completed",
      occurredAt: installedAt,
      runner: "desktop_sandbox",
      details: {
        bundleSha256: bundle.metadata.sha256,
        provenanceVerified: true,
        ...(fromVersion === undefined ? {} : { fromVersion }),
      },
    }),
  );
  if (existing && fromVersion === undefined) {
    yield* Effect.ignore(
      appendLifecycleEvent(root, {
        ...event,
        eventType: "update_succeeded",
        occurredAt: installedAt,
        details: { fromVersion: existing.currentVersion },
      }),
    );
  }
  return installed;
});

/** Verifies a bundle. If it is invalid, the audit file gets an event. */
function verifyOrgBundleForInstall(root: string, received: OrgPluginBundleEnvelope) {
  return Effect.try({
    try: () => verifyOrgPluginBundle(received),
    catch: withCause(WorkspaceFileParseError, "Org plugin bundle failed provenance verification"),
  }).pipe(
    Effect.tapError((error) =>
      Effect.ignore(
        // An invalid bundle can lack the plugin's id and version, which every event needs.
        Effect.flatMap(
          Effect.try(() => ({
            pluginId: received.manifest.pluginId,
            pluginVersion: received.manifest.pluginVersion,
          })),
          (named) =>
            appendLifecycleEvent(root, {
              eventType: "validation_failed",
              ...named,
              details: { errorClass: lifecycleErrorClass(error) },
            }),
        ),
      ),
    ),
  );
}

function buildOrgUpdatePreview(
  from: DcpPluginManifest,
  bundle: OrgPluginBundleEnvelope,
  comparedAt: string,
  state: {
    readonly pinnedVersion?: string | undefined;
    readonly deprecated?: boolean | undefined;
  } = {},
) {
  return refusedWith(
    () =>
      buildUpdatePreview({
        from,
        to: bundle.manifest,
        validation: bundle.validation,
        comparedAt,
        candidateSha256: bundle.metadata.sha256,
        provenanceVerified: true,
        ...state,
      }),
    DcpPluginIdentityMismatchError,
  );
}

function warnOfDeprecation(root: string, pluginId: string, pluginVersion: string) {
  return appendLifecycleEvent(root, {
    eventType: "deprecation_warning",
    pluginId,
    pluginVersion,
    details: { deprecated: true },
  });
}
