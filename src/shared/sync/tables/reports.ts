/** Reports: versions, the items they pin, and who may use them. */
import { json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

export const reports = syncedTable("reports", {
  id: string(),
  title: string().optional(),
  description: string().optional(),
  /** "published", "archived" or another state */
  status: string().optional(),
  preArchiveStatus: string().optional(),
  refreshStatus: string().optional(),
  /** "organization" or null: shared with the whole organisation. */
  shareScope: string().optional(),
  /** "edit": members may edit a report that is shared with the organisation. */
  orgAccess: string().optional(),
  createdBy: string().optional(),
  projectId: string().optional(),
  currentVersionId: string().optional(),
  archivedAt: number().optional(),
  archivedBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const reportVersions = syncedTable("reportVersions", {
  id: string(),
  reportId: string().optional(),
  versionNumber: number().optional(),
  content: json().optional(),
  discussions: json().optional(),
  changeDescription: string().optional(),
  lockfile: json().optional(),
  createdBy: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const reportItems = syncedTable("reportItems", {
  id: string(),
  reportVersionId: string().optional(),
  visualizationId: string().optional(),
  vizVersionId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

export const reportNodeItems = syncedTable("reportNodeItems", {
  id: string(),
  reportVersionId: string().optional(),
  nodeId: string().optional(),
  nodeVersionId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

export const reportAgents = syncedTable("reportAgents", {
  reportId: string(),
  agentId: string(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("reportId", "agentId");

export const reportUserAccess = syncedTable("reportUserAccess", {
  reportId: string(),
  userId: string(),
  access: string().optional(),
  organizationId: string(),
}).primaryKey("reportId", "userId");
