/**
 * The views that a warehouse keeps about itself, in the form of datasets, so that queries on them
 * are checked like any other.
 */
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

/** The schemas, databases and prefixes that each engine keeps for its own tables. */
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
 * Whether the warehouse itself keeps a table of this name. The views listed here are a selection,
 * of each view's columns too, so nothing that is missing from them counts as unknown. Ask only about
 * names without a dataset: people call tables of their own `pg_orders` too.
 */
export function isSystemTable(name: string, dialect: string | undefined): boolean {
  const written = name.toLowerCase();
  return INFORMATION_SCHEMA.test(written) || !!SYSTEM_NAMES[dialect ?? ""]?.test(written);
}

/** Empty for a dialect without system views: PostgreSQL's do not stand in. */
export function systemCatalogForDialect(dialect: string): Map<string, DatasetCatalogEntry> {
  return toSystemDatasetCatalog(tables.get(dialect) ?? {});
}

/** Every record is new and belongs to the caller. */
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
 * The key of the system view that a query means by `name`. People write such names in any case,
 * with a database or project before them, and in PostgreSQL and Redshift with or without `pg_catalog`.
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
