/** What the user can see on BigQuery: their projects, and the columns of one project's datasets. */
import { errorMessage } from "../../../base/error-cause.ts";
import type {
  BigQueryProjectList,
  BigQuerySchemaScanParams,
  SchemaScanResult,
} from "../../../contract/desktop-contract/warehouse.ts";
import { cellText, scanInBatches, type ScannedColumn, schemaScanResult } from "../driver.ts";
import { apiPath, bigQueryJson } from "./api.ts";
import { executeBigQueryStatement } from "./queries.ts";

const DATASETS_AT_ONCE = 5;

type ScanParams = typeof BigQuerySchemaScanParams.Type;

interface ListedProject {
  readonly id?: string;
  readonly projectReference?: { readonly projectId?: string };
  readonly friendlyName?: string;
  readonly numericId?: string;
}

interface ListedDataset {
  readonly datasetReference?: { readonly datasetId?: string };
}

export async function listBigQueryProjects(
  token: string,
): Promise<typeof BigQueryProjectList.Type> {
  console.log("[bigquery-oauth] Listing accessible projects");
  const listed = await listAll<ListedProject>(token, "/projects?maxResults=200", "projects");
  const projects = listed.flatMap(({ projectReference, id, friendlyName, numericId }) => {
    const projectId = projectReference?.projectId || id;
    return projectId
      ? [{ projectId, ...(friendlyName && { friendlyName }), ...(numericId && { numericId }) }]
      : [];
  });
  console.log(`[bigquery-oauth] Found ${projects.length} accessible projects`);
  return { projects };
}

export async function scanBigQuerySchema(
  token: string,
  params: ScanParams,
): Promise<typeof SchemaScanResult.Type> {
  console.log("[bigquery-oauth] Starting schema scan", params);
  const path = apiPath`/projects/${params.projectId}/datasets?maxResults=1000`;
  const listed = await listAll<ListedDataset>(token, path, "datasets");
  const datasets = listed.flatMap(({ datasetReference }) => datasetReference?.datasetId || []);
  console.log(`[bigquery-oauth] Found ${datasets.length} datasets:`, datasets);
  const columns = await scanInBatches(
    datasets,
    DATASETS_AT_ONCE,
    (dataset) => scanDataset(token, params, dataset),
    (done) => console.log(`[bigquery-oauth] Scanned ${done}/${datasets.length} datasets`),
  );
  const result = schemaScanResult(columns);
  console.log(`[bigquery-oauth] Schema scan complete: ${result.tables.length} tables found`);
  return result;
}

/** One that cannot be read, such as one in another location, is left out. */
async function scanDataset(
  token: string,
  params: ScanParams,
  dataset: string,
): Promise<ScannedColumn[]> {
  const view = `${params.projectId}.${dataset}.INFORMATION_SCHEMA.COLUMNS`.replace(
    /[`\\]/g,
    "\\$&",
  );
  const sql = `SELECT table_schema, table_name, column_name, data_type FROM \`${view}\` ORDER BY table_schema, table_name, ordinal_position`;
  try {
    const { rows } = await executeBigQueryStatement(token, { ...params, sql });
    return rows.map(([schema, table, name, type]) => ({
      table: `${cellText(schema)}.${cellText(table)}`,
      name: cellText(name),
      type: cellText(type),
    }));
  } catch (error) {
    console.warn(`[bigquery-oauth] Failed to scan dataset ${dataset}:`, errorMessage(error));
    return [];
  }
}

async function listAll<Entry>(
  token: string,
  path: string,
  member: "projects" | "datasets",
): Promise<Entry[]> {
  const entries: Entry[] = [];
  for (let next = ""; ;) {
    const page = await bigQueryJson<
      { [key in typeof member]?: Entry[] } & { nextPageToken?: string }
    >(token, path + next);
    entries.push(...(page[member] ?? []));
    if (!page.nextPageToken) return entries;
    next = apiPath`&pageToken=${page.nextPageToken}`;
  }
}
