/*
 * Checks that `rowsOfWidth` keeps the full count up to 100 columns, then shrinks it, but never
 * below one row.
 */
import { expect, it } from "vitest";
import { rowsOfWidth } from "./row-slices.ts";

it.each([
  { columns: 0, rows: 25_000 },
  { columns: 100, rows: 25_000 },
  { columns: 500, rows: 5_000 },
  { columns: 3_000_000, rows: 1 },
])("handles $rows rows at a time if they have $columns columns", ({ columns, rows }) => {
  expect(rowsOfWidth(25_000, columns)).toBe(rows);
});
