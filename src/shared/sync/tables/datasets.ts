/** Datasets of the warehouse connections and what is known about them. */
import { boolean, json, number, string } from "@rocicorp/zero";
import { syncedTable } from "../synced-table.ts";

/**
 * `name` is read from the server column `dataset_name`. `withServerName` leaves a column alone
 * once it has a server name; without the `from`, the column would be looked up as plain `name`.
 */
export const datasets = syncedTable("datasets", {
  id: string(),
  databaseConfigId: string(),
  connectionUserId: string().optional(),
  name: string().from("dataset_name"),
  description: string().optional(),
  descriptionMeta: json().optional(),
  deprecated: boolean().optional(),
  missing: boolean().optional(),
  access: string().optional(),
  accessOverride: string().optional(),
  lastUpdated: number().optional(),
  tableMetadata: json().optional(),
  sourceReferences: json().optional(),
  documentationSourceId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Unlike in `datasets`, `name` has the same name on the server here. `ordinal` is required, so
 * columns can be sorted by it without a null case.
 */
export const datasetColumns = syncedTable("datasetColumns", {
  id: string(),
  datasetId: string(),
  connectionUserId: string().optional(),
  name: string(),
  ordinal: number(),
  type: string(),
  description: string().optional(),
  descriptionMeta: json().optional(),
  judgeVerdict: json().optional(),
  displayFormat: string().optional(),
  highlighted: boolean().optional(),
  deprecated: boolean().optional(),
  experimental: boolean().optional(),
  statistics: json().optional(),
  jsonSchema: json().optional(),
  updatedAt: number().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * A link row without an `id`: the three columns together are the key, so a tag is attached to a
 * dataset at most once within an organisation.
 */
export const datasetTags = syncedTable("datasetTags", {
  datasetId: string(),
  tagId: string(),
  organizationId: string(),
}).primaryKey("organizationId", "datasetId", "tagId");

/**
 * `name` is not part of the key, so two tags may share a name; refer to a tag by `id`.
 */
export const tags = syncedTable("tags", {
  id: string(),
  name: string(),
  description: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * With just these columns, clients can find or count the dimensions of a dataset but not show
 * their details. Rows with a null `datasetId` match no dataset.
 */
export const dimensions = syncedTable("dimensions", {
  id: string(),
  datasetId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Has the same three columns as `dimensions`, and the same limits.
 */
export const measures = syncedTable("measures", {
  id: string(),
  datasetId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * A join names two datasets, so finding the joins that touch one dataset means testing both
 * `datasetId` and `foreignDatasetId`.
 */
export const joins = syncedTable("joins", {
  id: string(),
  datasetId: string().optional(),
  foreignDatasetId: string().optional(),
  organizationId: string(),
}).primaryKey("id");

/**
 * Tells that a snapshot exists for a dataset; its text is not among the columns and cannot be
 * queried here.
 */
export const documentationSnapshots = syncedTable("documentationSnapshots", {
  id: string(),
  datasetId: string().optional(),
  organizationId: string(),
}).primaryKey("id");
