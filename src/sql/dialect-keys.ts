/**
 * The keys of the SQL dialects. They have a file of their own, so that checking a key does not load
 * the dialects' profiles.
 */

export const WAREHOUSE_DIALECTS = [
  "postgres",
  "bigquery",
  "snowflake",
  "redshift",
  "databricks",
  "starrocks",
  "trino",
  "mssql",
] as const;

/** The dialects for which we can tell an agent how to write SQL. */
export const SQL_DIALECTS = [...WAREHOUSE_DIALECTS, "local"] as const;
export type SqlDialect = (typeof SQL_DIALECTS)[number];

export function isSupportedSqlDialect(key: string): key is SqlDialect {
  return (SQL_DIALECTS as readonly string[]).includes(key);
}
