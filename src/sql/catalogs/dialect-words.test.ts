/*
 * Checks how words are classified once a dialect's catalog has been read, and how a single
 * function entry is recognised as an aggregate. The first table goes through the real catalogs: it
 * loads one, then asks the synchronous lookups, which read only what the load has left in the
 * cache. The second table needs no catalog, because it passes small hand-made entries straight to
 * the rule that the catalog's set of aggregate names is built from.
 */
import { expect, it } from "vitest";
import { getSqlDialectReference } from "./dialect-reference.ts";
import {
  aggregateNamesForDialect,
  isAggregateFunctionDoc,
  isAggregateName,
  isReservedKeyword,
} from "./dialect-words.ts";

// Each row covers a different way to an answer. "Natural" and "Window_Funnel" show that case does
// not matter. "list" is not among the built-in names, so only DuckDB's catalog can make it an
// aggregate, while "collect_set" is built in and counts in every dialect. "grouping" is refused
// before any set is looked at. "databricks" has no catalog of its own, so "rank" is judged by the
// one of PostgreSQL.
it.each([
  { dialect: "duckdb", word: "Natural", reserved: true, aggregate: false },
  { dialect: "duckdb", word: "asof", reserved: false, aggregate: false },
  { dialect: "duckdb", word: "list", reserved: false, aggregate: true },
  { dialect: "bigquery", word: "grouping", reserved: true, aggregate: false },
  { dialect: "starrocks", word: "Window_Funnel", reserved: false, aggregate: true },
  { dialect: "starrocks", word: "bitmap_union", reserved: false, aggregate: false },
  { dialect: "mssql", word: "collect_set", reserved: false, aggregate: true },
  { dialect: "databricks", word: "rank", reserved: true, aggregate: false },
])("classifies the word $word in $dialect", async ({ dialect, word, reserved, aggregate }) => {
  // The load must finish before the checks below. With an empty cache no word is reserved and the
  // dialect adds no aggregates, so rows such as "Natural" and "list" in DuckDB would fail.
  await getSqlDialectReference(dialect);
  // Being listed as a keyword is not enough: "asof" stands in DuckDB's list without a "*", so the
  // expected answer is false.
  expect(isReservedKeyword(word, dialect)).toBe(reserved);
  // Only the built-in names and the dialect's own set decide here. The pattern
  // `furtherAggregateName` is not consulted, which is why "bitmap_union" is expected to be false
  // although the pattern matches it.
  expect(isAggregateName(word, aggregateNamesForDialect(dialect))).toBe(aggregate);
});

// A category is trimmed and compared without regard to case, but it must match as a whole: two
// spaces inside it or a further word such as "Functions" make it fail. An empty category still
// counts as given, so the path is not tried. Only the row without any fields falls back to the
// default path and passes, and the last row shows that the path, unlike the category, is compared
// with its case.
it.each([
  { fields: { category: " statistical Aggregate " }, aggregate: true },
  { fields: { category: "Approximate  Aggregate" }, aggregate: false },
  { fields: { category: "Aggregate Functions" }, aggregate: false },
  { fields: { category: "" }, aggregate: false },
  { fields: {}, aggregate: true },
  { fields: { docPath: "Aggregate-Functions/f" }, aggregate: false },
])("recognises an aggregate by category, or else by path: $fields", ({ fields, aggregate }) => {
  // These texts only complete the entry. The rule under test reads nothing but `category` and
  // `docPath`.
  const texts = { name: "F", signature: "", description: "", example: "", snippet: "" };
  // `fields` is spread last so that a row can replace the default path. That default would pass by
  // itself, so a row with a category that is expected to be false also proves that the category
  // outweighs the path.
  const doc = { ...texts, docPath: "aggregate-functions/f", ...fields };
  expect(isAggregateFunctionDoc(doc)).toBe(aggregate);
});
