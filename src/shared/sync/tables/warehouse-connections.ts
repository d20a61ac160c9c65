/** Warehouse connections, and the work on them that the cloud asks a desktop to do. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

export const analyticalDatabaseConfigs = syncedTable("analyticalDatabaseConfigs", {
  id: string(),
  name: string(),
  description: string().optional(),
  type: string(),
  typeConfig: json(),
  isDefault: boolean().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  createdBy: string(),
  userId: string().optional(),
  archivedAt: number().optional(),
  visibilityPolicy: json().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * One row is one piece of warehouse work for the desktops of the organisation. They only read this
 * table: claims, results and failures go through the product's API.
 */
export const desktopQueryRequests = syncedTable("desktopQueryRequests", {
  id: string(),
  databaseConfigId: string().optional(),
  /** "schema_scan", "query_execution", "connection_test" or "catalog_preview" */
  requestType: string(),
  /** "pending": waiting for a desktop; "canceled": withdrawn by who asked for it. */
  status: string().optional(),
  requestParams: json().optional(),
  resultMetadata: json().optional(),
  errorMessage: string().optional(),
  requestedBy: string().optional(),
  taskToken: string().optional(),
  pickedUpBy: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  /** Set once a desktop has claimed the row. */
  pickedUpAt: number().optional(),
  completedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
