/*
 * Checks the exact text that parameter substitution produces, because a single changed character
 * would change the hash built from it. The tables go from single literals to placeholder forms and
 * then to IN conditions on empty lists. The remaining tests cover the refusals: values that have
 * no literal form, too many parameters, and metric SQL without a valid reporting window.
 */
import { describe, expect, it } from "vitest";
import { substituteSqlParameters } from "./sql-parameters.ts";

const EMPTY_LIST =
  "Cannot render empty array parameter into SQL: an empty IN(...) clause is invalid. Filter out the parameter upstream or supply at least one value.";

describe("substituteSqlParameters", () => {
  // Backslashes are doubled before NUL becomes \0, or the backslash of that escape would be
  // doubled too. The $& row would change if values were inserted as replacement patterns. Nested
  // lists come out flat, because each level joins its elements with commas.
  it.each([
    ["O'Brien", "'O''Brien'"],
    ["a\\b\0", "'a\\\\b\\0'"],
    ["$& $1 $'", "'$& $1 $'''"],
    [-0, "0"],
    [1e21, "1e+21"],
    [true, "TRUE"],
    [null, "NULL"],
    [[1, "a", true, null], "1,'a',TRUE,NULL"],
    [[[1, 2], 3], "1,2,3"],
    [{ b: 1, a: "it's" }, `'{"a":"it''s","b":1}'`],
  ])("writes the value %j as the SQL %s", (p, literal) => {
    expect(substituteSqlParameters("f({{p}})", { p })).toBe(`f(${literal})`);
  });

  // A scalar p leaves {{P}} alone, but a list r also fills {{ R }} inside LOWER, with one call per
  // element. A name such as a-1 is no identifier, so its list goes into a single UPPER call.
  it.each<[string, object, string]>([
    [`{{ 'p' }} {{"p"}} {{P}} {{q}}`, { p: 1 }, "1 1 {{P}} {{q}}"],
    ["{{ {outputTableName:a-1} }} {{a-1}}", { "a-1": "x" }, "'x' {{a-1}}"],
    ["UPPER(c) IN (UPPER({{r}}))", { r: ["a", "b"] }, "UPPER(c) IN (UPPER('a'),UPPER('b'))"],
    ["lower( {{ R }} )", { r: ["a", "b"] }, "LOWER('a'),LOWER('b')"],
    ["UPPER({{r}})", { r: "a" }, "UPPER('a')"],
    ["UPPER({{{outputTableName:a-1}}})", { "a-1": ["x", "y"] }, "UPPER('x','y')"],
  ])("fills the placeholders in %s", (sql, values, filled) => {
    expect(substituteSqlParameters(sql, values as Record<string, unknown>)).toBe(filled);
  });

  it("never reads an inserted value as a placeholder or as SQL", () => {
    const values = { a: "{{b}}", b: ["x y", "{{a}}"], c: [], open: "{", name: "{b}}" };
    expect(substituteSqlParameters("{{a}} {{b}} {{open}}{{name}}", values)).toBe(
      "'{{b}}' 'x y','{{a}}' '{''{b}}'",
    );
    // The empty list removes the whole condition. Its operand is 'x y', not only the part after the
    // space.
    expect(substituteSqlParameters("{{a}} IN ({{c}})", { a: "x y", c: [] })).toBe("TRUE");
  });

  // In the row with {{column}}, the empty list comes first and removes the first {{column}} along
  // with its condition. Only the second one is left to be filled with 'c'.
  it.each([
    ["where region IN ({{p}}) and x", "where TRUE and x"],
    ['"t"."region" not in ( {{ P }} )', "TRUE"],
    ["where coalesce(f(a), 'b') IN (lower({{p}}))", "where TRUE"],
    ["where t.{{column}} IN ({{p}}) or {{column}}", "where TRUE or 'c'"],
    ["(a IN ({{p}}) or b IN ({{p}}))", "(TRUE or TRUE)"],
  ])("an empty list filters nothing: %s", (sql, filled) => {
    expect(substituteSqlParameters(sql, { p: [], column: "c" })).toBe(filled);
  });

  it("throws for values that cannot be written as SQL", () => {
    const run = (sql: string, values: Record<string, unknown>) => () =>
      substituteSqlParameters(sql, values);
    const long = "x".repeat(10_001);
    expect(run("", { region: long })).toThrow(
      "Invalid parameter value for 'region': Parameter value too long (10001 chars, max 10000)",
    );
    // Exactly 10,000 characters are still accepted.
    expect(run("", { region: long.slice(1) })).not.toThrow();
    // A value whose name is no identifier is rendered only if the SQL uses it, so the same text
    // fails in the next check.
    expect(run("", { "node-1": long })).not.toThrow();
    expect(run("{{{outputTableName:node-1}}}", { "node-1": long })).toThrow("too long");
    // The second {{p}} stands outside IN, so no condition is removed and rendering the empty list
    // throws.
    expect(run("x IN ({{p}}) or {{p}}", { p: [] })).toThrow(
      `Invalid parameter value for 'p': ${EMPTY_LIST}`,
    );
    // The SQL does not use p, but identifiers are rendered anyway.
    expect(run("", { p: Number.NaN })).toThrow("Invalid number parameter: NaN");
    const many = Object.fromEntries(Array.from({ length: 101 }, (_, index) => [`p${index}`, 1]));
    expect(run("", many)).toThrow("Too many parameters (101, max 100)");
  });

  // Both ends may be the same day, and 2024-02-29 exists while 2023-02-29 does not. The accepted
  // SQL comes back unchanged because it has no placeholders.
  it("requires valid report dates for metric SQL with a reporting window", () => {
    const sql = "select 1 /* halvex:metric-reporting-window:utc-inclusive-dates */";
    const run = (start?: string, end?: string) => () =>
      substituteSqlParameters(sql, { report_start_date: start, report_end_date: end });
    const refusal =
      "This metric requires explicit valid UTC report_start_date and report_end_date (inclusive, start <= end); cached results from another window cannot be used.";
    expect(run("2024-02-29", "2024-02-29")()).toBe(sql);
    expect(run("2024-03-01", "2024-02-29")).toThrow(refusal);
    expect(run("2023-02-29", "2024-03-01")).toThrow(refusal);
    expect(run("2024-03-01")).toThrow(refusal);
  });
});
