/*
 * Checks which table names are read from SQL, and which inputs survive an edit of it.
 */
import { expect, it } from "vitest";
import { inputsRetainedAfterSqlEdit, outputTableNameReferences } from "./sql-edits.ts";

it("lists the tables that a SQL text refers to", () => {
  // Names are trimmed, and repeated or empty ones dropped; the lowercase spelling and the unclosed
  // reference do not match.
  expect(
    outputTableNameReferences(
      "{outputTableName: orders } {outputTableName:orders} {outputTableName:customers} {outputTableName: } {outputtablename:x} {outputTableName:open",
    ),
  ).toEqual(["orders", "customers"]);
});

// In the `a.b` row the dot must be escaped, since as a pattern it would match `{{axb}}`. An alias
// decides by itself, so the shared `{{x}}` does not save that input. The table check comes first,
// before the shared `{{a}}` can count.
it.each<[string, object, string, string, boolean]>([
  ["mapped", { paramMapping: { region: "value" } }, "", '{{ "region" }}', true],
  ["mapped in another letter case", { paramMapping: { region: "value" } }, "", "{{Region}}", false],
  [
    "mapped to a name that is no identifier",
    { paramMapping: { "a.b": "value" } },
    "",
    "{{axb}}",
    false,
  ],
  ["named by its alias", { alias: "region" }, "{{x}}", "{{x}}", false],
  ["without names, if a placeholder remains", {}, "{{a}} {{b}}", "{{b}} {{c}}", true],
  ["without names, if no placeholder remains", {}, "{{a}}", "{{b}}", false],
  ["without names, if there was no placeholder", {}, "select 1", "{{b}}", false],
  ["of a node that is now a table", { nodeId: "table" }, "{{a}}", "{{a}}", false],
])(
  "when SQL is edited, decides whether to keep an input %s",
  (_name, fields, currentSql, sql, stays) => {
    const input = { nodeId: "n", role: "data", ...fields };
    const currentInputs = [input, "malformed", {}];
    const autoDetectedNodeIds = ["table"];
    expect(
      inputsRetainedAfterSqlEdit({ sql, currentSql, currentInputs, autoDetectedNodeIds }),
    ).toEqual(stays ? [input] : []);
  },
);
