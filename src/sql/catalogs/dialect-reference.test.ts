/*
 * Tests when catalogs are loaded, shared and retried, and which one serves an unknown dialect.
 * Each test imports the modules afresh, and the first two replace the Trino catalog to count or
 * break its loading.
 */
import { afterEach, describe, expect, it, vi } from "vitest";

/** Imports the modules as in a new process, in which no catalog is loaded yet. */
async function freshModules() {
  // Both imports follow the same reset, so they share one new module state; without it, catalogs
  // loaded by an earlier test would still be cached.
  vi.resetModules();
  return { ...(await import("./dialect-reference.ts")), ...(await import("./dialect-words.ts")) };
}

afterEach(() => {
  vi.doUnmock("./trino.ts");
});

describe("loading a catalog", () => {
  it("loads a catalog when it is first needed, and only once for concurrent callers", async () => {
    const read = vi.fn<() => object>(() => ({ FUNCTIONDOCS: [], KEYWORDS: [], TYPES: [] }));
    vi.doMock("./trino.ts", read);
    const { getSqlDialectReference, cachedSqlDialectReference } = await freshModules();
    await getSqlDialectReference("mssql");
    expect(read).not.toHaveBeenCalled();
    expect(cachedSqlDialectReference("trino")).toBeUndefined();

    // Both requests start before either has finished, so a cache filled only after loading would
    // not be enough.
    const [first, second] = await Promise.all(["trino", "trino"].map(getSqlDialectReference));
    expect(second).toBe(first);
    expect(cachedSqlDialectReference("trino")).toBe(first);
    expect(read).toHaveBeenCalledOnce();
  });

  it("keeps the built-in aggregates if a catalog cannot be loaded, and tries again at the next request", async () => {
    vi.doMock("./trino.ts", () => Promise.reject(new Error("unreadable")));
    const sql = await freshModules();
    await expect(sql.getSqlDialectReference("trino")).rejects.toBeInstanceOf(Error);
    expect(sql.isReservedKeyword("select", "trino")).toBe(false);
    expect(sql.isAggregateName("sum", sql.aggregateNamesForDialect("trino"))).toBe(true);
    expect(sql.isAggregateName("map_agg", sql.aggregateNamesForDialect("trino"))).toBe(false);

    // The modules are not reset here, so the same instance must recover, which proves that the
    // failed load was not kept.
    vi.doUnmock("./trino.ts");
    await sql.getSqlDialectReference("trino");
    expect(sql.isReservedKeyword("select", "trino")).toBe(true);
    expect(sql.isAggregateName("map_agg", sql.aggregateNamesForDialect("trino"))).toBe(true);
  });

  it("uses the catalog of PostgreSQL for every dialect without a catalog of its own", async () => {
    const { getSqlDialectReference } = await freshModules();
    const postgres = await getSqlDialectReference("postgres");
    expect(postgres.dialectLabel).toBe("PostgreSQL");
    // "BigQuery" shows that names are case-sensitive, and "constructor" that a property inherited
    // by every plain object is not taken for a catalog.
    for (const dialect of ["databricks", "local", "BigQuery", "constructor", "", undefined]) {
      expect(await getSqlDialectReference(dialect)).toBe(postgres);
    }
  });
});
