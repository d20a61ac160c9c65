/** Offers a warehouse's system views as datasets, so that queries on them can be checked too. */
import type { DatasetCatalog, DatasetCatalogEntry } from "../dataset-catalog.ts";
import { bigquerySystemCatalog } from "./bigquery.ts";
import type { SystemCatalogTable } from "./format.ts";
import { mssqlSystemCatalog } from "./mssql.ts";
import { postgresSystemCatalog } from "./postgres.ts";
import { redshiftSystemCatalog } from "./redshift.ts";
import { snowflakeSystemCatalog } from "./snowflake.ts";
import { starrocksSystemCatalog } from "./starrocks.ts";
import { trinoSystemCatalog } from "./trino.ts";

export const SYSTEM_DATABASE_ID = "system";

const tables = new Map([
  ["bigquery", bigquerySystemCatalog],
  ["mssql", mssqlSystemCatalog],
  ["postgres", postgresSystemCatalog],
  ["redshift", redshiftSystemCatalog],
  ["snowflake", snowflakeSystemCatalog],
  ["starrocks", starrocksSystemCatalog],
  ["trino", trinoSystemCatalog],
]);

/** Patterns for the tables that belong to an engine itself, by schema, database or prefix. */
const SYSTEM_NAMES: Readonly<Record<string, RegExp>> = {
  bigquery: /(?:^|\.)__\w+__$/,
  databricks: /^system\./,
  duckdb: /(?:^|\.)(?:pg_catalog\.\w+|(?:pg|duckdb|sqlite)_\w+)$/,
  mssql:
    /^msdb\.|(?:^|\.)sys(?:\.\w+|columns|comments|databases|indexes|logins|objects|processes|types|users)$/,
  postgres: /(?:^|\.)(?:pg_catalog\.\w+|pg_\w+)$/,
  redshift: /(?:^|\.)(?:pg_catalog\.\w+|(?:pg|stl|stv|svv|svl|svcs|sys)_\w+)$/,
  snowflake: /^snowflake\./,
  starrocks: /(?:^|\.)(?:_statistics_|sys)\.\w+$/,
  trino: /^system\.|\$\w+$/,
};
const INFORMATION_SCHEMA = /(?:^|\.)information_schema\./;

/**
 * Whether a name is that of a system table. Our catalogs list only a selection of the system views
 * and of their columns, so a table or column that is missing there may still exist. Must be called
 * only for names without a dataset, because users have tables such as `pg_orders` too.
 */
export function isSystemTable(name: string, dialect: string | undefined): boolean {
  const written = name.toLowerCase();
  return INFORMATION_SCHEMA.test(written) || !!SYSTEM_NAMES[dialect ?? ""]?.test(written);
}

/**
 * Returns an empty map for a dialect whose system views are not listed here. Does not use the
 * system views of PostgreSQL instead.
 */
export function systemCatalogForDialect(dialect: string): Map<string, DatasetCatalogEntry> {
  return toSystemDatasetCatalog(tables.get(dialect) ?? {});
}

/** Makes new records at each call, so the caller may change them. */
export function toSystemDatasetCatalog(
  table: SystemCatalogTable,
): Map<string, DatasetCatalogEntry> {
  return new Map(
    Object.entries(table).map(([name, { description, columns }]) => [
      name,
      {
        id: name,
        databaseId: SYSTEM_DATABASE_ID,
        name,
        description,
        columnSchema: columns.map((column) => ({ ...column })),
        dimensions: Object.fromEntries(
          columns.map((column) => [column.name, { ...column, type: column.type.toLowerCase() }]),
        ),
        measures: {},
      },
    ]),
  );
}

/**
 * The key of the system view that `name` refers to. Upper and lower case are the same, a database
 * or project may come first, and in PostgreSQL and Redshift `pg_catalog` can be left out.
 */
export function findSystemView(name: string, catalog: DatasetCatalog): string | undefined {
  const written = viewName(name);
  for (const [key, entry] of catalog) {
    if (entry.databaseId === SYSTEM_DATABASE_ID && viewName(key) === written) return key;
  }
  return undefined;
}

const viewName = (name: string) =>
  name
    .toLowerCase()
    .split(".")
    .slice(-2)
    .join(".")
    .replace(/^pg_catalog\./, "");
