/** Tells the model which local CSV datasets are tables in its database, and which are not. */
import type { PreloadedCsvDataset, UnmaterializedCsvDataset } from "../records.ts";

export function buildLocalCsvDatasetsNotice(
  preloaded: readonly PreloadedCsvDataset[],
  unmaterialized: readonly UnmaterializedCsvDataset[] = [],
): string | undefined {
  const paragraphs = [
    ...(preloaded.length > 0 ? loadedParagraphs(preloaded) : []),
    ...(unmaterialized.length > 0 ? missingParagraphs(unmaterialized) : []),
  ];
  if (paragraphs.length === 0) return undefined;
  return `<local-csv-datasets-in-duckdb>\n${paragraphs.join("\n\n")}\n</local-csv-datasets-in-duckdb>`;
}

const loadedParagraphs = (datasets: readonly PreloadedCsvDataset[]) => [
  "The following local CSV datasets were preloaded into DuckDB before this turn.",
  datasets
    .map(
      ({ datasetName, tableName, nodeId, rowCount }) =>
        `- ${datasetName}: table \`${tableName}\`, nodeId \`${nodeId}\`, rows: ${rowCount}`,
    )
    .join("\n"),
  "Use `kelto node duckdb` for these datasets: query the listed table, or reference the source node as `{outputTableName:<nodeId>}`. Do not use warehouse queries for them.",
];

const missingParagraphs = (datasets: readonly UnmaterializedCsvDataset[]) => [
  "The following desktop CSV datasets exist in the organization but could not be materialized locally. Their metadata may still appear in the results of `kelto discover`. Do not select from them: their DuckDB tables do not exist. Ask the user to re-attach the CSV, or investigate the listed reason.",
  datasets.map(({ datasetName, reason }) => `- ${datasetName} (${reason})`).join("\n"),
];
