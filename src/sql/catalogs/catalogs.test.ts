/*
 * Checks the SQL catalogs of eight dialects, first for form and then against SQL tools. Every
 * function record must pass the same rules on text and snippets; after that, DuckDB and PostgreSQL
 * run their examples inside the test process, while those of the other dialects are only parsed.
 * For PostgreSQL, the aggregates and system columns are also compared with the server's own
 * tables. The function checks go through failuresOf, which collects errors by name, so one run
 * shows all broken records.
 */
import { DuckDBInstance } from "@duckdb/node-api";
import { PGlite } from "@electric-sql/pglite";
import { type Dialect, parse } from "@polyglot-sql/sdk";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { errorMessage } from "../../base/error-cause.ts";
import { systemCatalogForDialect } from "../system-catalogs/system-catalog.ts";
import { getSqlDialectReference } from "./dialect-reference.ts";
import { aggregateFunctionNameSet } from "./dialect-words.ts";
import type { SqlFunctionDoc } from "./format.ts";

/** StarRocks' documentation lists these functions under other names than those that queries use. */
const CALLED_AS: Record<string, string> = {
  COS_SIMILARITY: "COSINE_SIMILARITY",
  COS_SIMILARITY_NORM: "COSINE_SIMILARITY_NORM",
  DAY_OF_WEEK_ISO: "DAYOFWEEK_ISO",
};

const DIALECTS = "bigquery duckdb mssql postgres redshift snowflake starrocks trino".split(" ");

describe.each(DIALECTS)("the catalog of %s", (dialect) => {
  it("lists types and keywords as plain names", async () => {
    const { types, keywords } = await getSqlDialectReference(dialect);
    for (const name of [...types, ...keywords.map(({ keyword }) => keyword)]) {
      expect(name).toMatch(/^[\w -]+$/);
    }
  });

  it("has complete function records, with a matching example and a valid snippet", async () => {
    const failures = await failuresOf(dialect, (doc) => {
      const called = CALLED_AS[doc.name] ?? doc.name;
      // The dot matches no line break, so this rejects empty text, outer spaces and text of more
      // than one line.
      for (const text of Object.values(doc)) expect(text).toMatch(/^\S(.*\S)?$/);
      expect("category" in doc).toBe(dialect !== "starrocks");
      expect(doc.description).toMatch(/^[A-Z].+\.$/);
      expect(doc.signature.toUpperCase()).toContain(called);
      expect(doc.signature).toMatch(/ -> |^CASE /);
      expect(doc.example).toContain(called);

      const { snippet } = doc;
      // Finds $1, ${1:text} and ${1|a,b|} alike, nested stops included: "RANK() OVER (${1:ORDER BY
      // $2})$0" gives [1, 2, 0].
      const stops = [...snippet.matchAll(/\$\{?(\d+)/g)].map(([, number]) => Number(number));
      // The keys of an array of n stops are 0 to n - 1, so the sorted stops must be exactly these.
      // [1, 2, 0] passes, while a gap such as [0, 2] or a repeated stop such as [0, 1, 1] fails.
      expect(stops.toSorted((a, b) => a - b)).toEqual([...stops.keys()]);
      expect(snippet.toUpperCase()).toContain(called);
      expect(snippet).toMatch(/\$0$/);
      // Compares only the number of opening and closing brackets, not their order.
      expect(snippet.split("(")).toHaveLength(snippet.split(")").length);
    });
    expect(failures).toEqual({});
  });
});

describe("examples for engines that cannot run in a test", () => {
  it.each([
    { dialect: "bigquery", notParsed: [] },
    { dialect: "mssql", notParsed: ["PARSE", "TRY_PARSE"] },
    { dialect: "redshift", notParsed: [] },
    { dialect: "snowflake", notParsed: [] },
    { dialect: "starrocks", notParsed: [] },
    { dialect: "trino", notParsed: [] },
  ])("the examples for $dialect can be parsed", async ({ dialect, notParsed }) => {
    const failures = await failuresOf(dialect, ({ example }) => {
      const { success, error } = parse(example, dialect as Dialect);
      if (!success) throw new Error(error);
    });
    // An exact list, so the test also fails when an example listed as not parsed begins to parse,
    // and the list must then be shortened.
    expect(Object.keys(failures)).toEqual(notParsed);
  });
});

describe("a real DuckDB", () => {
  it("runs all examples, except for two removed functions and for functions that read missing files", async () => {
    const instance = await DuckDBInstance.create();
    const database = await instance.connect();
    // The promise of each run is awaited in failuresOf, so the examples run one after another on a
    // single connection, and all are done before it is closed.
    const failures = await failuresOf("duckdb", ({ example }) => database.run(example));
    database.closeSync();
    instance.closeSync();

    const noFiles: unknown = expect.stringContaining("No files found");
    const unknownName: unknown = expect.stringContaining("does not exist");
    expect(failures).toEqual({
      LIST_AGG: unknownName,
      LIST_PUSH_BACK: unknownName,
      READ_CSV: noFiles,
      READ_CSV_AUTO: noFiles,
      READ_JSON: noFiles,
      READ_JSON_AUTO: noFiles,
      READ_PARQUET: noFiles,
    });
  });
});

describe("a real PostgreSQL", () => {
  let server: PGlite;
  beforeAll(async () => {
    server = await PGlite.create();
  });
  afterAll(() => server.close());

  it("runs every example", async () => {
    expect(await failuresOf("postgres", ({ example }) => server.query(example))).toEqual({});
  });

  it("PostgreSQL has the same aggregates as the catalog", async () => {
    // Leaves out functions such as RANK with WITHIN GROUP, which have the kind 'h'. The catalog
    // lists them as window functions.
    const { rows } = await server.query<{ name: string }>(`
      SELECT upper(p.proname) AS name FROM pg_proc p JOIN pg_aggregate a ON a.aggfnoid = p.oid
      WHERE a.aggkind <> 'h'`);
    // The catalog lists these as aggregates, but the query on pg_proc does not return them, so
    // they are added by hand.
    const syntaxOnly = ["JSON_ARRAYAGG", "JSON_OBJECTAGG"];
    // Sets are compared because pg_proc has a row for each overload, such as SUM for several
    // number types. The match must hold both ways.
    expect(aggregateFunctionNameSet(await getSqlDialectReference("postgres"))).toEqual(
      new Set([...rows.map(({ name }) => name), ...syntaxOnly]),
    );
  });

  it("PostgreSQL has every system column that the catalog lists, with the same type", async () => {
    for (const [view, { columnSchema }] of systemCatalogForDialect("postgres")) {
      // The cast to regclass looks up the view by name and raises an error when it does not exist.
      // Positive attnum values leave out hidden columns such as ctid.
      const { rows } = await server.query<{ name: string; type: string }>(
        `SELECT attname AS name, format_type(atttypid, NULL) AS type FROM pg_attribute
        WHERE attrelid = $1::text::regclass AND attnum > 0`,
        [view],
      );
      const real = rows.map(({ name, type }) => `${view}.${name} ${shortTypeName(type)}`);
      // Checks one direction only: the server may have further columns that the catalog does not
      // list.
      expect(real).toEqual(
        expect.arrayContaining(columnSchema.map(({ name, type }) => `${view}.${name} ${type}`)),
      );
    }
  });
});

/** Runs a check on each function of a dialect. Returns the errors by the function's name. */
async function failuresOf(dialect: string, check: (doc: SqlFunctionDoc) => unknown) {
  // Keyed by name, so if two records share a name and both fail, the later error replaces the
  // earlier.
  const failures: Record<string, string> = {};
  for (const doc of (await getSqlDialectReference(dialect)).functions) {
    try {
      // The await lets the same catch handle checks that throw at once and checks that return a
      // rejected promise.
      await check(doc);
    } catch (error) {
      failures[doc.name] = errorMessage(error);
    }
  }
  return failures;
}

/**
 * Brings the server's type names to the catalog's spelling: information_schema.sql_identifier
 * becomes sql_identifier, and "char" loses its quotes.
 */
const shortTypeName = (type: string) =>
  type.replace("timestamp with time zone", "timestamptz").replace(/^information_schema\.|"/g, "");
