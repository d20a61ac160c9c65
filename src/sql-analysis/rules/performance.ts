/** Warns of queries that read a very large table several times, or in `IN (SELECT …)`. */
import { Severity } from "../diagnostics.ts";
import { qualifiedTableName, type ScopeTable } from "../scopes/scope.ts";
import { nodePosition } from "../text-ranges.ts";
import { type RuleContext, tableRange } from "./context.ts";

/**
 * The bound is inclusive: a table with exactly this many rows counts as large.
 */
const LARGE_TABLE_ROW_THRESHOLD = 100_000_000;

export function checkPerformance(context: RuleContext): void {
  const warn = (table: ScopeTable, message: string) =>
    context.report(Severity.Warning, tableRange(context, table), `Performance: ${message}`, {
      source: "sql-performance",
    });
  // Scopes come parent first, which can differ from the order in the text, for example with CTEs.
  // Sorting by offset makes the first scan in the text the one that goes unreported below. Tables
  // without a position sort as offset 0.
  const scans = context.scopes
    .flatMap((scope) => scope.relations.filter(isLarge).map((table) => ({ scope, table })))
    .sort((one, other) => offsetOf(one.table) - offsetOf(other.table));

  for (const [name, same] of Map.groupBy(scans, ({ table }) => qualifiedTableName(table))) {
    // Two reads in the same SELECT, as in a self join, are not reported. Three reads spread over
    // two scopes give two warnings, and each says 3 times.
    if (new Set(same.map(({ scope }) => scope)).size < 2) continue;
    for (const { table } of same.slice(1)) {
      warn(
        table,
        `'${name}' (${formatRowCount(table)} rows) is scanned ${same.length} times across CTEs/subqueries. Rewrite as a single scan with conditional aggregation.`,
      );
    }
  }
  for (const { scope, table } of scans) {
    // Only the table in FROM of the subquery is reported, not those joined to it.
    if (scope.origin !== "in-subquery" || table.join) continue;
    warn(
      table,
      `'IN (SELECT ... FROM ${qualifiedTableName(table)})' scans ${formatRowCount(table)} rows. Rewrite as a JOIN with a pre-aggregated flag.`,
    );
  }
}

/** Whether the table is very large. False if the query does not use the catalogue's exact name. */
function isLarge(table: ScopeTable): boolean {
  return (
    table.dataset?.key === qualifiedTableName(table) &&
    rowCountOf(table) >= LARGE_TABLE_ROW_THRESHOLD
  );
}

/**
 * A missing row count becomes 0, so such a table is never large.
 */
const rowCountOf = ({ dataset }: ScopeTable) => dataset?.entry.tableMetadata?.rowCount ?? 0;

const offsetOf = ({ node }: ScopeTable) => nodePosition(node)?.start ?? 0;

function formatRowCount(table: ScopeTable): string {
  const rows = rowCountOf(table);
  // Rounds to one decimal: 123,456,789 rows become 1235 tenths of a million, so `~123.5M`. The
  // unit is chosen before rounding, so 999,960,000 gives `~1000.0M`.
  const [unit, letter] = rows >= 1e9 ? [1e9, "B"] : [1e6, "M"];
  return `~${(Math.round(rows / (unit / 10)) / 10).toFixed(1)}${letter}`;
}
