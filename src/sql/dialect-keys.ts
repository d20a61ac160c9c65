/** The keys of the SQL dialects. Whoever only checks a key loads no profile with it. */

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

/** The dialects that an agent can be guided in. */
export const SQL_DIALECTS = [...WAREHOUSE_DIALECTS, "local"] as const;
export type SqlDialect = (typeof SQL_DIALECTS)[number];

export function isSupportedSqlDialect(key: string): key is SqlDialect {
  return (SQL_DIALECTS as readonly string[]).includes(key);
}
