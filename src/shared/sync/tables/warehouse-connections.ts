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
 * Each row is a request for warehouse work to the organisation's desktops. Desktops only read this
 * table: they report claims, results and failures through the product's API.
 */
export const desktopQueryRequests = syncedTable("desktopQueryRequests", {
  id: string(),
  databaseConfigId: string().optional(),
  /** "schema_scan", "query_execution", "connection_test" or "catalog_preview" */
  requestType: string(),
  /** "pending": waiting for a desktop; "canceled": withdrawn by the requester. */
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
