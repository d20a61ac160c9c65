/** Artifacts: versions, shown items, element documents with their comments, and captured data. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * `currentVersionId` may be null, so code that goes on to `artifactVersions` must cope with an
 * artifact that has no current version.
 */
export const artifacts = syncedTable("artifacts", {
  id: string(),
  createdBy: string(),
  privateOwnerUserId: string().optional(),
  isPrivate: boolean().optional(),
  title: string(),
  description: string().optional(),
  status: string().optional(),
  systemPurpose: string().optional(),
  automationTriggerRuleId: string().optional(),
  currentVersionId: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * `versionNumber` is required but not part of the key, so this schema does not itself make it
 * unique within an artifact. Each capital gets its own underscore, which turns `kAppDefinition`
 * into `k_app_definition` on the server.
 */
export const artifactVersions = syncedTable("artifactVersions", {
  id: string(),
  artifactId: string(),
  versionNumber: number(),
  createdBy: string(),
  privateOwnerUserId: string().optional(),
  isPrivate: boolean().optional(),
  privateRuntimeKind: string().optional(),
  changeDescription: string().optional(),
  reactConfig: json(),
  lockfile: json().optional(),
  dataSnapshotId: string().optional(),
  kAppDefinition: json().optional(),
  kAppMaterialization: json().optional(),
  elementDocId: string().optional(),
  automationRunAgentId: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Rows hang on a version, not on the artifact, so the items of an artifact are reached through
 * `artifactVersions`. No column gives a position or a time; a reader that needs a fixed order must
 * take it from elsewhere.
 */
export const artifactItems = syncedTable("artifactItems", {
  id: string(),
  artifactVersionId: string(),
  visualizationId: string(),
  vizVersionId: string().optional(),
  alias: string().optional(),
  metadata: json().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * The key is the pair of `docId` and `id`, so the same `id` may occur in two documents.
 * `parentElementId` alone therefore does not identify a row: look the parent up together with a
 * `docId`. `sortOrder` may be null, which sorting has to allow for.
 */
export const artifactElements = syncedTable("artifactElements", {
  id: string(),
  docId: string(),
  parentElementId: string().optional(),
  sortOrder: number().optional(),
  kind: string(),
  tag: string().optional(),
  attrs: json().optional(),
  text: string().optional(),
  origin: string().optional(),
  authorId: string().optional(),
  privateOwnerUserId: string().optional(),
  isPrivate: boolean().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("docId", "id");

/**
 * A comment has a key of its own, but its element is found by `docId` and `elementId` together,
 * matching the two-part key of `artifactElements`.
 */
export const artifactElementComments = syncedTable("artifactElementComments", {
  id: string(),
  docId: string(),
  elementId: string(),
  target: json().optional(),
  body: string(),
  authorId: string(),
  status: string().optional(),
  resolvedAt: number().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * The key is `id`, so the schema does not rule out two rows with the same `dataSnapshotId` and
 * `parameterValuesHash`.
 */
export const dataSnapshotBindings = syncedTable("dataSnapshotBindings", {
  id: string(),
  dataSnapshotId: string(),
  parameterValuesHash: string(),
  parameterValuesJson: json(),
  isDefault: boolean().optional(),
  status: string(),
  error: string().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  lastUsedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
