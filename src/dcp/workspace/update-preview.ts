/**
 * Finds out what an update would change before it is installed: sources, schemas and permissions,
 * and whether the update is blocked. The preview's token is a digest of everything that was
 * compared. An update must bring this token, which proves that nothing has changed since the
 * preview.
 */
import { Schema } from "effect";
import { sha256Hex } from "../../base/hashing.ts";
import { canonicalPreviewJson } from "../contract/canonical-json.ts";
import type { DcpPluginManifest } from "../contract/plugin-manifest.ts";
import type { DcpSecretBinding } from "../contract/secret-bindings.ts";
import type { DcpSourceDefinition } from "../contract/source-definition.ts";
import type {
  DcpPermissionDiff,
  DcpSchemaDiff,
  DcpUpdatePreview,
} from "../contract/update-preview.ts";
import type { DcpValidationReport } from "../contract/validation-report.ts";
import { resolveProvenanceClass, trustTierRank } from "../contract/vocabularies.ts";
import { checkLocalInstallCeiling } from "./install-policy.ts";

export class DcpPluginIdentityMismatchError extends Schema.TaggedError<DcpPluginIdentityMismatchError>()(
  "DcpPluginIdentityMismatchError",
  { message: Schema.String, pluginId: Schema.String },
) {}

interface Versions {
  /** The manifest of the installed version. */
  readonly from: DcpPluginManifest;
  /** The manifest of the new version. */
  readonly to: DcpPluginManifest;
  readonly comparedAt: string;
}

export interface UpdatePreviewInput extends Versions {
  readonly validation: DcpValidationReport;
  readonly candidateSha256: string;
  readonly pinnedVersion?: string | undefined;
  readonly deprecated?: boolean | undefined;
  readonly provenanceVerified: boolean;
}

/** Throws if the two manifests belong to different plugins. */
export function buildUpdatePreview(input: UpdatePreviewInput): DcpUpdatePreview {
  const { from, to, validation, comparedAt, candidateSha256, provenanceVerified } = input;
  const { pluginId } = from;
  if (to.pluginId !== pluginId) {
    throw new DcpPluginIdentityMismatchError({
      message: `Update identity mismatch: installed ${pluginId}, candidate ${to.pluginId}`,
      pluginId,
    });
  }
  const pinnedVersion = input.pinnedVersion || undefined;
  const deprecated = input.deprecated === true;
  const schemaDiff = diffPluginSchemas(input);
  const permissionDiff = diffPluginPermissions(input);
  const policy = checkLocalInstallCeiling({ manifest: to, report: validation });
  const fromVersion = from.pluginVersion;
  const toVersion = to.pluginVersion;
  const compared = {
    pluginId,
    fromVersion,
    toVersion,
    candidateSha256,
    pinnedVersion: pinnedVersion ?? null,
    deprecated,
    fromManifest: from,
    toManifest: to,
  };
  return {
    pluginId,
    fromVersion,
    toVersion,
    previewToken: sha256Hex(canonicalPreviewJson(compared)),
    comparedAt,
    provenanceClass: resolveProvenanceClass(to),
    validationStatus: validation.status,
    provenanceVerified,
    deprecated,
    ...(pinnedVersion === undefined ? {} : { pinnedVersion }),
    policyAllowed: policy.allowed,
    policyReasons: policy.reasons,
    schemaDiff,
    permissionDiff,
    requiresConfirmation: schemaDiff.breakingChanges || permissionDiff.requiresApproval,
    blocked:
      !provenanceVerified ||
      validation.status !== "passed" ||
      !policy.allowed ||
      deprecated ||
      pinnedVersion !== undefined,
  };
}

/** Only two kinds of changes count as breaking: removed sources, and changed inputs or schemas. */
export function diffPluginSchemas({ from, to, comparedAt }: Versions): DcpSchemaDiff {
  const before = new Map(from.sources.map((source) => [source.sourceKey, source]));
  const after = new Map(to.sources.map((source) => [source.sourceKey, source]));
  const sources = compareLists([...before.keys()], [...after.keys()]);
  const modified = sources.unchanged
    .map((sourceKey) => ({
      sourceKey,
      changes: changedFields(before.get(sourceKey)!, after.get(sourceKey)!, COMPARED_IN_SOURCE),
    }))
    .filter(({ changes }) => changes.length > 0);
  const contracts = modified
    .map(({ sourceKey, changes }) => ({
      inputSchemaKey: after.get(sourceKey)!.inputSchemaKey,
      breaking: true,
      changes: changes
        .filter(({ field }) => field === "inputSchemaKey" || field === "schemaStrategy")
        .map((change) => ({ ...change, changeType: "modified" as const, breaking: true })),
    }))
    .filter(({ changes }) => changes.length > 0);
  const breakingChangeDetails = [
    ...sources.removed.map((sourceKey) => `Source "${sourceKey}" was removed.`),
    ...contracts.map((changed) => `Input/schema contract "${changed.inputSchemaKey}" changed.`),
  ].toSorted();
  return {
    fromVersion: from.pluginVersion,
    toVersion: to.pluginVersion,
    comparedAt,
    manifestChanges: {
      added: [],
      removed: [],
      modified: changedFields(from, to, COMPARED_IN_MANIFEST).map(({ field, ...change }) => ({
        path: field,
        ...change,
      })),
    },
    sourceChanges: { added: sources.added, removed: sources.removed, modified },
    inputSchemaChanges: { added: [], removed: [], modified: contracts },
    breakingChanges: breakingChangeDetails.length > 0,
    breakingChangeDetails,
  };
}

/**
 * Compares trust, hosts and secrets. Does not compare `trust.permissions`, because the install
 * policy checks these in the new version.
 */
export function diffPluginPermissions({ from, to, comparedAt }: Versions): DcpPermissionDiff {
  const tiers = { from: from.trust.tier, to: to.trust.tier };
  const sandbox = { from: from.trust.sandboxRequired, to: to.trust.sandboxRequired };
  const elevated = trustTierRank(tiers.to) > trustTierRank(tiers.from);
  const relaxed = sandbox.from && !sandbox.to;
  const secretScopes = compareLists(from.trust.allowedSecretScopes, to.trust.allowedSecretScopes);
  const networkHosts = compareLists(from.trust.allowedNetworkHosts, to.trust.allowedNetworkHosts);
  const secretBindings = compareBindings(from, to);
  const requiresApproval =
    elevated ||
    relaxed ||
    secretScopes.added.length > 0 ||
    networkHosts.added.length > 0 ||
    secretBindings.added.length > 0 ||
    secretBindings.modified.length > 0;
  return {
    fromVersion: from.pluginVersion,
    toVersion: to.pluginVersion,
    comparedAt,
    trustTier: { ...tiers, elevated },
    sandboxRequired: { ...sandbox, relaxed },
    secretScopes,
    networkHosts,
    secretBindings,
    requiresApproval,
    ...(requiresApproval
      ? {
          approvalReason:
            "The update changes declared permissions or relaxes its trust/sandbox contract.",
        }
      : {}),
  };
}

const COMPARED_IN_MANIFEST = ["label", "description", "origin", "runner", "auth"] as const;

const COMPARED_IN_SOURCE = [
  "label",
  "inputSchemaKey",
  "schemaStrategy",
  "cachePolicy",
  "capabilities",
] as const satisfies readonly (keyof DcpSourceDefinition)[];

function compareBindings(from: DcpPluginManifest, to: DcpPluginManifest) {
  const byKey = ({ trust }: DcpPluginManifest) =>
    new Map((trust.secretBindings ?? []).map((binding) => [binding.key, binding]));
  const before = byKey(from);
  const after = byKey(to);
  const keys = compareLists([...before.keys()], [...after.keys()]);
  const membersOf = (a: DcpSecretBinding, b: DcpSecretBinding) =>
    [...new Set([...Object.keys(a), ...Object.keys(b)])].toSorted() as (keyof DcpSecretBinding)[];
  return {
    added: keys.added.map((key) => after.get(key)!),
    removed: keys.removed.map((key) => before.get(key)!),
    modified: keys.unchanged
      .map((key) => {
        const [a, b] = [before.get(key)!, after.get(key)!];
        return { key, changes: changedFields(a, b, membersOf(a, b)) };
      })
      .filter(({ changes }) => changes.length > 0),
  };
}

function changedFields<Record, Field extends keyof Record & string>(
  from: Record,
  to: Record,
  fields: readonly Field[],
) {
  return fields
    .filter((field) => canonicalPreviewJson(from[field]) !== canonicalPreviewJson(to[field]))
    .map((field) => ({ field, from: from[field], to: to[field] }));
}

function compareLists(from: readonly string[], to: readonly string[]) {
  const before = new Set(from);
  const after = new Set(to);
  return {
    added: [...after.difference(before)].toSorted(),
    removed: [...before.difference(after)].toSorted(),
    unchanged: [...before.intersection(after)].toSorted(),
  };
}
