/*
 * Checks the lists of system views for each dialect, their conversion to datasets, and the lookup
 * of a written name in them. The conversion gives each column a dimension, so the number of
 * dimensions is the number of columns. The lookup takes a map from names to datasets, such as
 * systemCatalogForDialect returns, and gives back one of its keys or undefined.
 */
import { describe, expect, it } from "vitest";
import { view } from "./format.ts";
import {
  findSystemView,
  systemCatalogForDialect,
  toSystemDatasetCatalog,
} from "./system-catalog.ts";

describe("systemCatalogForDialect", () => {
  // The counts are exact, so adding a view or a column to a list means changing its row. The last
  // two rows show that the dialect must match exactly: BigQuery differs in case, and constructor
  // is a member of every object.
  it.each([
    { dialect: "bigquery", views: 8, columns: 96 },
    { dialect: "mssql", views: 12, columns: 78 },
    { dialect: "postgres", views: 18, columns: 216 },
    { dialect: "redshift", views: 13, columns: 158 },
    { dialect: "snowflake", views: 4, columns: 100 },
    { dialect: "starrocks", views: 15, columns: 237 },
    { dialect: "trino", views: 5, columns: 28 },
    { dialect: "duckdb", views: 0, columns: 0 },
    { dialect: "BigQuery", views: 0, columns: 0 },
    { dialect: "constructor", views: 0, columns: 0 },
  ])("lists $views views with $columns columns for $dialect", ({ dialect, views, columns }) => {
    const entries = [...systemCatalogForDialect(dialect).values()];
    const dimensions = entries.flatMap((entry) => Object.values(entry.dimensions ?? {}));
    expect([entries.length, dimensions.length]).toEqual([views, columns]);
    for (const { description } of [...entries, ...dimensions]) {
      expect(description).toMatch(/^\S.+\.$/);
    }
  });

  it("returns new records to each caller, who may change them", () => {
    // This must be a deep copy. If the calls shared a map or records, a plain reference would
    // change along with them, and the comparison could still pass.
    const untouched = structuredClone(systemCatalogForDialect("trino"));
    const mine = systemCatalogForDialect("trino");
    for (const { columnSchema, dimensions = {}, measures = {} } of mine.values()) {
      for (const record of [...columnSchema, ...Object.values(dimensions), measures]) {
        Object.assign(record, { name: "changed" });
      }
    }
    mine.clear();
    expect(systemCatalogForDialect("trino")).toEqual(untouched);
  });
});

it("a system view becomes a dataset with a dimension for each column", () => {
  const table = { "sys.Disks": view("The disks.", [["Used", "NUMERIC(10,4)", "Share in use."]]) };
  // Only the dimension has its type in lower case. The column schema keeps the type as listed, and
  // the name keeps its case in both.
  expect(toSystemDatasetCatalog(table).get("sys.Disks")).toStrictEqual({
    id: "sys.Disks",
    databaseId: "system",
    name: "sys.Disks",
    description: "The disks.",
    columnSchema: [{ name: "Used", type: "NUMERIC(10,4)", description: "Share in use." }],
    dimensions: { Used: { name: "Used", type: "numeric(10,4)", description: "Share in use." } },
    measures: {},
  });
});

describe("findSystemView", () => {
  // The result is the key as the catalog spells it, whatever the case of the written name. A
  // database or project in front is ignored, but another schema is not, so public.pg_locks finds
  // nothing.
  it.each([
    ["trino", "information_schema.columns", "INFORMATION_SCHEMA.COLUMNS"],
    ["mssql", "shop.SYS.Tables", "sys.tables"],
    ["postgres", "pg_locks", "pg_catalog.pg_locks"],
    ["redshift", "SVV_COLUMNS", "svv_columns"],
    ["redshift", "pg_catalog.stl_query", "stl_query"],
    ["bigquery", "acme.shop.INFORMATION_SCHEMA.TABLES", "INFORMATION_SCHEMA.TABLES"],
    ["postgres", "columns", undefined],
    ["postgres", "public.pg_locks", undefined],
  ])("in %s, the name %s refers to the system view %s", (dialect, written, key) => {
    expect(findSystemView(written, systemCatalogForDialect(dialect))).toBe(key);
  });

  it("does not find a user's dataset whose name differs in case", () => {
    const orders = { id: "1", name: "shop.orders", databaseId: "main", columnSchema: [] };
    expect(findSystemView("SHOP.ORDERS", new Map([[orders.name, orders]]))).toBeUndefined();
  });
});
