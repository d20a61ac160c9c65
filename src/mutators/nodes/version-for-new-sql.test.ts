/*
 * Checks, on plain data, when a SQL edit leads to a new node version and which spec that version
 * gets. The first test covers edits that must keep the stored version, the second pairs a current
 * spec and new SQL with the exact spec expected. Both share one base edit, which each case
 * extends.
 */
import { expect, it } from "vitest";
import { applyNodeSqlEdit } from "./version-for-new-sql.ts";

const edit = { versionId: "old", newVersionId: "new", versionOrdinal: 1 };
const table = { role: "data", nodeId: "t", selector: { type: "latest_published" } };
const aliased = { role: "data", nodeId: "p", alias: "day" };

it.each([
  // the SQL is the same as before
  { ...edit, sql: "q", currentSpec: { kind: "local_query", code: "q" } },
  // the node has no SQL
  { ...edit, sql: "q", currentSpec: { kind: "parameter" } },
  // the arguments are incomplete
  { ...edit, sql: "q", currentSpec: undefined },
  { ...edit, sql: "q", currentSpec: { kind: "local_query" }, versionOrdinal: undefined },
])("makes no new version for %j", (args) => {
  // A spec built by mistake would add `newSpec` to the result and fail this comparison.
  expect(applyNodeSqlEdit(args)).toEqual({ targetVersionId: "old", targetSpec: args.currentSpec });
});

// In the second case the SQL names table `t` twice, yet one input for it is expected, placed
// before the retained `day` input.
it.each([
  [
    {
      analyticalDatabaseConfigId: "c",
      dependsOn: ["d"],
      options: { o: 1 },
      outputTableName: "out",
      kind: "warehouse_query",
    },
    "q",
    {
      kind: "warehouse_query",
      engine: "warehouse",
      code: "q",
      inputs: [],
      outputTableName: "out",
      options: { o: 1 },
      dependsOn: ["d"],
      analyticalDatabaseConfigId: "c",
    },
  ],
  [
    { kind: "local_query", engine: "duckdb", inputs: [aliased] },
    "{{day}} {outputTableName:t} {outputTableName:t}",
    {
      kind: "local_query",
      engine: "duckdb",
      code: "{{day}} {outputTableName:t} {outputTableName:t}",
      inputs: [table, aliased],
    },
  ],
  [
    { kind: "transform", code: "q", inputs: [aliased] },
    "q ",
    { kind: "transform", engine: "python", code: "q ", inputs: [] },
  ],
  [
    { kind: "transform", engine: "external" },
    "q",
    { kind: "transform", engine: "external", code: "q", inputs: [] },
  ],
])("builds the new spec for %j with its fields in a fixed order", (currentSpec, sql, expected) => {
  // Comparing the JSON texts also checks the field order, which `toEqual` would ignore.
  expect(JSON.stringify(applyNodeSqlEdit({ ...edit, currentSpec, sql }).newSpec)).toBe(
    JSON.stringify(expected),
  );
});
