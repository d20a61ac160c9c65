/**
 * Tells the model which managed datasets are tables in its database, and how fresh their data is.
 */
import type { FreshReceipt } from "./load-rules.ts";
import type { PreloadedManagedDataset } from "./managed-loader.ts";
import { quoteSqlIdentifier } from "./sql-identifiers.ts";

const USAGE =
  "These managed/DCP datasets are already materialized as flow nodes and loaded into the agent DuckDB. In `kelto node duckdb`, prefer the quoted qualified address where one is listed; the node-id form stays valid. They do not exist in the warehouse, so warehouse queries with these names fail. Do not select them by display name, and do not recreate them as new external sources.";

const FRESHNESS =
  'An attached freshness receipt is the server\'s on-read evidence for the exact preloaded snapshot, not a lasting guarantee: `observationAt` and `freshnessMaxAgeSeconds` describe the verified observation and the allowed age. Do not infer freshness from row counts, cache hits, publication times or the settings shown by `kelto dataset get`. When a later read depends on freshness, revalidate through `kelto node duckdb` with the quoted relation `"dataset:<datasetId>"`. Without a receipt, a loaded table proves no freshness.';

export function buildPreloadedDatasetsBlock(datasets: readonly PreloadedManagedDataset[]): string {
  if (datasets.length === 0) return "";
  const lines = [USAGE, FRESHNESS, ...datasets.map(datasetLine)];
  return `\n\n<preloaded-datasets>\n${lines.join("\n")}\n</preloaded-datasets>`;
}

function datasetLine(dataset: PreloadedManagedDataset): string {
  const { datasetName, sqlAddress, nodeId, tableName, rowCount, freshness } = dataset;
  const { materializationId, materializationVersion = "unknown", nodeRunId } = dataset;
  const address = sqlAddress
    ? `\`${quoteSqlIdentifier(sqlAddress.connection)}.${quoteSqlIdentifier(sqlAddress.dataset)}\` or `
    : "";
  return [
    `- "${datasetName}" → ${address}\`{outputTableName:${nodeId}}\` (DuckDB table \`${tableName}\`, ${rowCount} rows)`,
    `datasetId=${dataset.datasetId}`,
    materializationId &&
      `preloadedSnapshot=(id=${materializationId}, version=${materializationVersion}, nodeRunId=${nodeRunId})`,
    freshness ? receiptText(freshness) : "freshness not verified (no on-read receipt)",
  ]
    .filter(Boolean)
    .join("; ");
}

function receiptText(receipt: FreshReceipt): string {
  const { status, observationAt, freshnessMaxAgeSeconds, snapshot, jobId, notBeforeAt } = receipt;
  const fields = [
    `status=${status}`,
    `observationAt=${observationAt}`,
    `freshnessMaxAgeSeconds=${freshnessMaxAgeSeconds}`,
    `snapshot.id=${snapshot.id}`,
    `snapshot.version=${snapshot.version}`,
    jobId && `jobId=${jobId}`,
    notBeforeAt && `notBeforeAt=${notBeforeAt}`,
  ];
  return `freshnessReceipt=(${fields.filter(Boolean).join(", ")})`;
}
