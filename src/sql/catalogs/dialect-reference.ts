/**
 * Loads the reference catalog of a dialect when it is first needed, and keeps it. No other module
 * may import a catalog, because that would make every start slower.
 */
import type { SqlFunctionDoc, SqlKeywordEntry } from "./format.ts";

export interface SqlDialectReference {
  readonly functions: readonly SqlFunctionDoc[];
  readonly keywords: readonly SqlKeywordEntry[];
  readonly types: readonly string[];
  /** The dialect's name in messages. */
  readonly dialectLabel: string;
}

const catalogs = {
  bigquery: { dialectLabel: "BigQuery", read: () => import("./bigquery.ts") },
  mssql: { dialectLabel: "Microsoft SQL Server", read: () => import("./mssql.ts") },
  starrocks: { dialectLabel: "StarRocks", read: () => import("./starrocks.ts") },
  redshift: { dialectLabel: "Amazon Redshift", read: () => import("./redshift.ts") },
  snowflake: { dialectLabel: "Snowflake", read: () => import("./snowflake.ts") },
  duckdb: { dialectLabel: "DuckDB", read: () => import("./duckdb.ts") },
  trino: { dialectLabel: "Trino", read: () => import("./trino.ts") },
  postgres: { dialectLabel: "PostgreSQL", read: () => import("./postgres.ts") },
};
export type SqlDialectKey = keyof typeof catalogs;

const loaded = new Map<SqlDialectKey, SqlDialectReference>();
const loading = new Map<SqlDialectKey, Promise<SqlDialectReference>>();

/** A dialect without a catalog of its own uses the one of PostgreSQL. */
export function normalizeSqlDialectKey(dialect?: string): SqlDialectKey {
  return dialect !== undefined && hasCatalog(dialect) ? dialect : "postgres";
}

/** Concurrent callers share one load. If it fails, the next call tries again. */
export async function getSqlDialectReference(dialect?: string): Promise<SqlDialectReference> {
  const key = normalizeSqlDialectKey(dialect);
  const known = loaded.get(key) ?? loading.get(key);
  if (known) return known;
  const load = loadSqlDialectReference(key);
  loading.set(key, load);
  return load;
}

/** For callers that cannot wait. Undefined until `getSqlDialectReference` has read the catalog. */
export function cachedSqlDialectReference(dialect?: string): SqlDialectReference | undefined {
  return loaded.get(normalizeSqlDialectKey(dialect));
}

const hasCatalog = (dialect: string): dialect is SqlDialectKey => Object.hasOwn(catalogs, dialect);

async function loadSqlDialectReference(key: SqlDialectKey): Promise<SqlDialectReference> {
  const { dialectLabel, read } = catalogs[key];
  try {
    const { FUNCTIONDOCS, KEYWORDS, TYPES } = await read();
    const reference = { functions: FUNCTIONDOCS, keywords: KEYWORDS, types: TYPES, dialectLabel };
    loaded.set(key, reference);
    return reference;
  } finally {
    loading.delete(key);
  }
}
