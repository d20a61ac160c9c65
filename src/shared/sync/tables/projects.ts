/** Projects with their context and access rows. */
import { number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * `sortOrder` is a number here, so 20 comes before 100, unlike the text column of the same name in
 * `agentPresets`. It may be null, so sorting needs a place for projects without one.
 */
export const projects = syncedTable("projects", {
  id: string(),
  name: string().optional(),
  description: string().optional(),
  /** "organization" or null: shared with the whole organisation; "private": not. */
  shareScope: string().optional(),
  createdBy: string().optional(),
  sortOrder: number().optional(),
  homeArtifactId: string().optional(),
  archivedAt: number().optional(),
  archivedBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/** `reportId` is set exactly when `contextItemType` is "report". */
export const projectContextLinks = syncedTable("projectContextLinks", {
  id: string(),
  projectId: string().optional(),
  contextItemType: string().optional(),
  contextItemId: string().optional(),
  contextItemTitle: string().optional(),
  reportId: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * There is no `access` column as in `agentUserAccess`, so a row names a user and a project without
 * giving a level. Both ids may be null, and the key does not prevent two rows for the same pair.
 */
export const projectUserAccess = syncedTable("projectUserAccess", {
  id: string(),
  projectId: string().optional(),
  userId: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
