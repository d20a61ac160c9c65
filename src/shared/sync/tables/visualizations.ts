/** Visualizations, their versions and the flows that show them. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

export const dagVisualizations = syncedTable("dagVisualizations", {
  id: string(),
  name: string(),
  description: string().optional(),
  archived: boolean().optional(),
  generationStatus: string().optional(),
  createdAt: number().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

export const dagVisualizationVersions = syncedTable("dagVisualizationVersions", {
  id: string(),
  visualizationId: string(),
  versionOrdinal: number(),
  state: string().optional(),
  vizSpec: json(),
  dataBindings: json(),
  requirements: json().optional(),
  contentHash: string(),
  createdAt: number().optional(),
  createdBy: string().optional(),
  organizationId: string(),
}).primaryKey("id");

export const flowVisualizations = syncedTable("flowVisualizations", {
  id: string(),
  flowId: string().optional(),
  visualizationId: string().optional(),
  createdAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");
