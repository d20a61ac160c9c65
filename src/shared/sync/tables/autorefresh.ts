/**
 * Automatic refresh: subscriptions that keep a target up to date, their jobs, and the stale nodes.
 */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * A subscription names its target in one of two forms. The current form uses `targetKind` and
 * `targetId`, and for a report, flow or artifact also `reportId`, `flowId` or `artifactId`. The
 * older form uses only one of these three.
 */
export const autorefreshSubscriptions = syncedTable("autorefreshSubscriptions", {
  id: string(),
  targetKind: string().optional(),
  targetId: string().optional(),
  reportId: string().optional(),
  flowId: string().optional(),
  artifactId: string().optional(),
  triggerMode: string().optional(),
  artifactRefreshMode: string().optional(),
  depTimeoutSeconds: number().optional(),
  minIntervalSeconds: number().optional(),
  freshnessMaxAgeSeconds: number().optional(),
  agentRefreshEnabled: boolean().optional(),
  agentRefreshMode: string().optional(),
  intervalSeconds: number().optional(),
  scheduleConfig: json().optional(),
  nextDueAt: number().optional(),
  pausedAt: number().optional(),
  batchGroupKey: string().optional(),
  failureBaselineAt: number().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const autorefreshJobs = syncedTable("autorefreshJobs", {
  id: string(),
  subscriptionId: string(),
  status: string().optional(),
  triggerSource: string().optional(),
  requiredTables: json().optional(),
  satisfiedTables: json().optional(),
  error: string().optional(),
  failureClass: string().optional(),
  managedDatasetPublicationOutcome: string().optional(),
  managedDatasetCandidateMaterializationId: string().optional(),
  notBeforeAt: number().optional(),
  createdAt: number().optional(),
  startedAt: number().optional(),
  completedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const autorefreshNodeState = syncedTable("autorefreshNodeState", {
  nodeId: string(),
  /** Text, not a boolean. */
  isStale: string().optional(),
  staleSince: number().optional(),
  staleReason: string().optional(),
  staleGeneration: number().optional(),
  lastRefreshedAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("nodeId");
