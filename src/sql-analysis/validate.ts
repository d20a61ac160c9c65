/** Checks a query against the datasets that it may read and the system views of its warehouse. */
import { Effect } from "effect";
import type { DatasetCatalog, DatasetCatalogEntry } from "../sql/dataset-catalog.ts";
import { systemCatalogForDialect } from "../sql/system-catalogs/system-catalog.ts";
import { failureOfAnalysis, SqlAnalysis } from "./analysis.ts";
import { type SqlAnalysisOptions, summarizeSqlDiagnostics } from "./diagnostics.ts";
import { findPhysicalColumn, physicalColumnsOf } from "./scopes/catalog-tables.ts";

export const validateSql = Effect.fn("sql.validate")(function* (
  sql: string,
  catalog: DatasetCatalog,
  dialect: string,
  options?: SqlAnalysisOptions,
) {
  const analysis = yield* SqlAnalysis;
  const diagnostics = yield* Effect.try(() => mergeSystemCatalog(catalog, dialect)).pipe(
    Effect.flatMap((merged) => analysis.analyzeTableSql(sql, merged, dialect, options)),
    Effect.catchAll(({ error }) => Effect.succeed([failureOfAnalysis(sql, error)])),
  );
  return summarizeSqlDiagnostics(diagnostics);
});

/**
 * Adds the warehouse's system views to the catalogue. A dataset that already documents such a view
 * is kept, and gets only the columns that it lacks.
 */
export function mergeSystemCatalog(catalog: DatasetCatalog, dialect: string): DatasetCatalog {
  const merged = new Map(catalog);
  const keys = [...catalog.keys()];
  const lowerCaseKeys = keys.map((key) => key.toLowerCase());
  for (const [name, view] of systemCatalogForDialect(dialect)) {
    const key = keys[lowerCaseKeys.indexOf(name.toLowerCase())] ?? name;
    const documented = catalog.get(key);
    merged.set(key, documented ? mergeDatasetColumnSchema(documented, view) : view);
  }
  return merged;
}

function mergeDatasetColumnSchema(
  entry: DatasetCatalogEntry,
  additional: DatasetCatalogEntry,
): DatasetCatalogEntry {
  const added = additional.columnSchema.filter(({ name }) => !findPhysicalColumn(entry, name));
  const dimensions = added.map(
    ({ name, type, description }) =>
      [name, { name, type: type.toLowerCase(), description }] as const,
  );
  return {
    ...entry,
    databaseId: additional.databaseId,
    columnSchema: [...physicalColumnsOf(entry), ...added],
    dimensions: { ...entry.dimensions, ...Object.fromEntries(dimensions) },
  };
}
