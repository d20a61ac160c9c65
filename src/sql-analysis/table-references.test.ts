import { expect, it } from "vitest";
import { extractSqlDependencies } from "./table-references.ts";
import { analysisForTests } from "./testing/marked-sql.ts";

const { run } = analysisForTests();
const tables = (count: number) =>
  `select 1 from ${Array.from({ length: count }, (_, index) => `t${index}`).join()}`;

it.each([
  [
    "postgres",
    `select (select 1 from A) from S."B", a union select 1 from (values (1)) v`,
    ["a", "s.B"],
  ],
  [
    "postgres",
    "with a as (select 1 from a, b), b as (select 1 from c) select 1 from b, s.b",
    ["a", "b", "c", "s.b"],
  ],
  [
    "postgres",
    "with recursive a as (select 1 from b), b as (select 1 from c) select 1 from a",
    ["c"],
  ],
  ["snowflake", `select 1 from db.s."Mixed", lateral (select 1 from t)`, ["DB.S.Mixed", "T"]],
  ["bigquery", "select 1 from `home.d.T`, other.d.t, unnest([1])", ["d.T", "other.d.t"]],
])("lists the tables of a query for %s: %s", async (dialect, sql, references) => {
  expect(await run(extractSqlDependencies(sql, dialect, "home"))).toEqual({
    _tag: "Resolved",
    references,
  });
});

it.each([
  ["input budget", " ".repeat(256_001)],
  ["SQL syntax error", "select (from"],
  ["requires one SELECT", "select 1; select 2"],
  ["requires one SELECT", "delete from t"],
  ["dependency-producing statement", "with d as (delete from t returning *) select 1 from d"],
  ["Dynamic or wildcard", "select 1 from f(1)"],
  ["relation expression", "select 1 from t, lateral f(1) x"],
  ["containing dots", `select 1 from "a.b"`],
  ["100-table validation budget", tables(101)],
  ["100-table validation budget", `select 1 from ${"t".repeat(501)}`],
  ["complexity budget", `select 1 where ${Array(151).fill("a").join(" and ")}`],
])("returns a reason instead of a list that may be incomplete: %s", async (reason, sql) => {
  expect(await run(extractSqlDependencies(sql, "postgres"))).toMatchObject({
    message: expect.stringContaining(reason),
  });
});
