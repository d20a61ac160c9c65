/** Code repositories and the scans that look for uses of a warehouse in them. */
import { json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

export const repositories = syncedTable("repositories", {
  id: string(),
  sourceType: string().optional(),
  installationId: string().optional(),
  providerConnectionId: string().optional(),
  repositoryId: string().optional(),
  repositoryName: string(),
  repositoryFullName: string(),
  commitHash: string().optional(),
  s3Key: string().optional(),
  folderPath: string().optional(),
  uploadedBy: string().optional(),
  uploadedAt: number().optional(),
  metadata: json().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const repositoryScanConfigs = syncedTable("repositoryScanConfigs", {
  id: string(),
  repositoryId: string(),
  databaseConfigId: string(),
  status: string().optional(),
  pathPatterns: json().optional(),
  lastScanAt: number().optional(),
  matchCount: number().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
