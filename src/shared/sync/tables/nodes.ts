/** Flows and their nodes: versions, runs, and what versions refer to. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * `name` and `isEphemeral` may be null, so a filter for lasting flows has to decide what null
 * means instead of comparing with false alone.
 */
export const flows = syncedTable("flows", {
  id: string(),
  name: string().optional(),
  isEphemeral: boolean().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * `flowId` may be null, so a node need not belong to a flow, and a query that starts from `flows`
 * misses such nodes.
 */
export const nodes = syncedTable("nodes", {
  id: string(),
  type: string().optional(),
  name: string().optional(),
  description: string().optional(),
  flowId: string().optional(),
  latestVersionId: string().optional(),
  archived: boolean().optional(),
  isEphemeral: boolean().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * The `latestRun` columns hold facts about a run beside the version, so a list can show status,
 * row count and error without reading `nodeRuns`. They are separate values from the run's own row,
 * and all may be null.
 */
export const nodeVersions = syncedTable("nodeVersions", {
  id: string(),
  nodeId: string().optional(),
  versionOrdinal: number().optional(),
  /** "draft" or "published" */
  state: string().optional(),
  isPrivate: boolean().optional(),
  spec: json().optional(),
  contentHash: string().optional(),
  latestRunId: string().optional(),
  latestRunStatus: string().optional(),
  latestRunRowCount: number().optional(),
  latestRunError: string().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * A run points to a version, not to a node: from a node, go through `nodeVersions` to `versionId`.
 * Because `deletedAt` is a column, a row can still be present after it is set, so a reader that
 * wants live runs has to test it.
 */
export const nodeRuns = syncedTable("nodeRuns", {
  id: string(),
  versionId: string().optional(),
  /** "queued", "running", "canceling", "succeeded" or "failed" */
  status: string().optional(),
  format: string().optional(),
  storageUri: string().optional(),
  cacheKey: string().optional(),
  dedupeKey: string().optional(),
  upstreamInputs: json().optional(),
  deletedAt: number().optional(),
  createdBy: string().optional(),
  createdByAgentId: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Keyed by `nodeId`, so there is at most one row per node. With no further details declared, a
 * reader can learn just whether a node has a row.
 */
export const nodeProvenance = syncedTable("nodeProvenance", {
  nodeId: string(),
  organizationId: string(),
}).primaryKey("nodeId");

/** `reportId` is set exactly when `contextItemType` is "report". */
export const nodeVersionContextLinks = syncedTable("nodeVersionContextLinks", {
  nodeVersionId: string(),
  contextItemType: string(),
  contextItemId: string(),
  reportId: string().optional(),
  organizationId: string(),
}).primaryKey("nodeVersionId", "contextItemType", "contextItemId");

/**
 * Declares no column that names a node or version, so a reader has nothing but `id` to match on.
 */
export const nodeVersionPreviewIndex = syncedTable("nodeVersionPreviewIndex", {
  id: string(),
  organizationId: string(),
}).primaryKey("id");
