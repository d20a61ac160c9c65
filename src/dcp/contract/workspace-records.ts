/** The files that store the state of a plugin workspace, and the summary of it for agents. */
import { Schema } from "effect";
import { IsoTimestamp, optional } from "./fields.ts";
import { DcpPluginManifest, DcpPluginProvenance } from "./plugin-manifest.ts";
import { DcpValidationReport } from "./validation-report.ts";
import { DcpLifecycleStatus, DcpPluginOrigin, DcpProvenanceClass } from "./vocabularies.ts";

/**
 * `status` accepts the whole lifecycle, not just `draft`. What makes a plugin a draft in the
 * workspace is its place in the `drafts` list, so code must not infer that from the status.
 */
export const DcpWorkspaceDraft = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  status: DcpLifecycleStatus,
  currentVersion: Schema.NonEmptyString,
  updatedAt: IsoTimestamp,
  path: Schema.NonEmptyString,
}).annotations({ identifier: "DcpWorkspaceDraft" });
export type DcpWorkspaceDraft = typeof DcpWorkspaceDraft.Type;

/**
 * Has a plain `enabled` flag in place of a lifecycle status. `pinnedVersion` is separate from
 * `currentVersion`, and decoding accepts a pin that differs from the current version.
 */
export const DcpWorkspaceInstalledPlugin = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  currentVersion: Schema.NonEmptyString,
  installedAt: IsoTimestamp,
  enabled: Schema.Boolean,
  pinnedVersion: optional(Schema.NonEmptyString),
  path: Schema.NonEmptyString,
}).annotations({ identifier: "DcpWorkspaceInstalledPlugin" });
export type DcpWorkspaceInstalledPlugin = typeof DcpWorkspaceInstalledPlugin.Type;

/** The content of `workspace.json`. */
export const DcpWorkspaceMetadata = Schema.Struct({
  version: Schema.Literal("2.0.0"),
  createdAt: IsoTimestamp,
  updatedAt: IsoTimestamp,
  /** The root of the workspace. */
  path: Schema.NonEmptyString,
  type: Schema.Literal("user", "project", "org"),
  plugins: Schema.Struct({
    drafts: Schema.Array(DcpWorkspaceDraft),
    installed: Schema.Array(DcpWorkspaceInstalledPlugin),
  }),
}).annotations({ identifier: "DcpWorkspaceMetadata" });
/**
 * Any `version` other than the exact text `2.0.0` fails decoding, so a new format needs a change
 * to the schema before such files can be read. Plugin IDs are not checked for duplicates, neither
 * within a list nor between `drafts` and `installed`.
 */
export type DcpWorkspaceMetadata = typeof DcpWorkspaceMetadata.Type;

/** The content of `plugin.json` in a plugin's folder. */
export const DcpPluginMetadata = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  currentVersion: Schema.NonEmptyString,
  status: DcpLifecycleStatus,
  origin: DcpPluginOrigin,
  createdAt: IsoTimestamp,
  updatedAt: IsoTimestamp,
  provenance: DcpPluginProvenance,
  sourceControl: optional(
    Schema.Struct({
      type: Schema.Literal("git", "none"),
      remote: optional(Schema.NonEmptyString),
      branch: optional(Schema.NonEmptyString),
      commit: optional(Schema.NonEmptyString),
    }),
  ),
  development: optional(
    Schema.Struct({
      lastTestRun: optional(IsoTimestamp),
      lastValidation: optional(IsoTimestamp),
      featureFlags: optional(Schema.Record({ key: Schema.String, value: Schema.Boolean })),
    }),
  ),
  versions: Schema.Array(
    Schema.Struct({
      version: Schema.NonEmptyString,
      createdAt: IsoTimestamp,
      changes: Schema.NonEmptyString,
      sha256: Schema.NonEmptyString,
    }),
  ),
}).annotations({ identifier: "DcpPluginMetadata" });
/**
 * The details of `sourceControl` are optional whatever its `type` is, so `git` does not guarantee
 * a commit. `versions` can be empty, and decoding does not check that it has an entry for
 * `currentVersion`; a lookup must handle a miss.
 */
export type DcpPluginMetadata = typeof DcpPluginMetadata.Type;

/** The content of a plugin's `history.json`. */
export const DcpVersionHistory = Schema.Struct({
  pluginId: Schema.NonEmptyString,
  currentVersion: Schema.NonEmptyString,
  pinnedVersion: optional(Schema.NonEmptyString),
  versions: Schema.Array(
    Schema.Struct({
      version: Schema.NonEmptyString,
      installedAt: IsoTimestamp,
      bundleSha256: Schema.NonEmptyString,
      status: Schema.Literal("installed", "enabled", "disabled", "rolled_back"),
      rollbackTarget: Schema.Boolean,
    }),
  ),
  rollbacks: Schema.Array(
    Schema.Struct({
      fromVersion: Schema.NonEmptyString,
      toVersion: Schema.NonEmptyString,
      rolledBackAt: IsoTimestamp,
      reason: optional(Schema.NonEmptyString),
    }),
  ),
}).annotations({ identifier: "DcpVersionHistory" });
/**
 * A version's status is one of only four lifecycle values, so passing on a plugin's status such as
 * `draft` or `published` fails here. In a rollback, `fromVersion` is the version that was left:
 * going back from 1.2.0 to 1.1.0 has `fromVersion` 1.2.0 and `toVersion` 1.1.0. Several versions
 * can have `rollbackTarget` set, since the schema does not limit it to one.
 */
export type DcpVersionHistory = typeof DcpVersionHistory.Type;

/**
 * Carries the full manifest and metadata for at most one plugin, and just enough to identify the
 * others. `provenanceClass` uses other words than the origin: `resolveProvenanceClass` turns
 * `org_shared` into `org_published`, and `customer_local` into `locally_generated`. A missing
 * `validation` means that no report is included, which differs from a report of a failure.
 */
export const DcpAgentContext = Schema.Struct({
  workspacePath: Schema.NonEmptyString,
  currentPlugin: optional(
    Schema.Struct({
      pluginId: Schema.NonEmptyString,
      path: Schema.NonEmptyString,
      manifest: DcpPluginManifest,
      metadata: DcpPluginMetadata,
      provenanceClass: DcpProvenanceClass,
      validation: optional(DcpValidationReport),
    }),
  ),
  availablePlugins: Schema.Array(
    Schema.Struct({
      pluginId: Schema.NonEmptyString,
      label: Schema.NonEmptyString,
      status: DcpLifecycleStatus,
    }),
  ),
}).annotations({ identifier: "DcpAgentContext" });
export type DcpAgentContext = typeof DcpAgentContext.Type;

/** An index of installed plugins, for hosts that store it outside the workspace. */
export const DcpRegistryIndex = Schema.Struct({
  version: Schema.Literal("2.0.0"),
  updatedAt: IsoTimestamp,
  plugins: Schema.Array(
    Schema.Struct({
      pluginId: Schema.NonEmptyString,
      label: Schema.NonEmptyString,
      currentVersion: Schema.NonEmptyString,
      installedAt: IsoTimestamp,
      enabled: Schema.Boolean,
      origin: DcpPluginOrigin,
      path: Schema.NonEmptyString,
    }),
  ),
}).annotations({ identifier: "DcpRegistryIndex" });
/**
 * Entries have an `origin`, which the installed plugins in `workspace.json` lack, but no
 * `pinnedVersion`. A host that needs the pin has to get it from the workspace's own records.
 */
export type DcpRegistryIndex = typeof DcpRegistryIndex.Type;
