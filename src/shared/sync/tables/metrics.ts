/** Metrics and their versions. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * The configuration is not in this row: follow `currentVersionId` to `content` in
 * `metricVersions`, and allow for a null at either step.
 */
export const metrics = syncedTable("metrics", {
  id: string(),
  name: string().optional(),
  description: string().optional(),
  tier: string().optional(),
  isOutput: boolean().optional(),
  archived: boolean().optional(),
  analyticalDatabaseConfigId: string().optional(),
  currentVersionId: string().optional(),
  managedFlowId: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Versions carry no ordinal, so their order can come from `createdAt`, which may be null. The two
 * creator columns are both optional, so do not count on either being set.
 */
export const metricVersions = syncedTable("metricVersions", {
  id: string(),
  metricId: string().optional(),
  /** The metric's configuration. */
  content: json().optional(),
  createdByUserId: string().optional(),
  createdByAgentId: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
