/** Finds SQL that can be parsed, but that Snowflake refuses. */
import { Severity } from "../diagnostics.ts";
import { offsetRange } from "../text-ranges.ts";
import { nodesOfClass, type RuleContext } from "./context.ts";

/**
 * The parse service sends STRING_AGG and LISTAGG as the same kind of node, without a position. Only
 * the SQL text tells them apart.
 */
export function checkSnowflakeStringAgg(context: RuleContext): void {
  const count = nodesOfClass(context, "GroupConcat").length;
  if (count === 0) return;
  const calls = [...context.maskedSql().matchAll(/\bSTRING_AGG(?=\s*\()/g)];
  for (const call of calls.filter(({ index }) => !context.claimed.has(index)).slice(0, count)) {
    context.claimed.add(call.index);
    context.report(
      Severity.Error,
      offsetRange(context.sql, call.index, call.index + call[0].length),
      "Snowflake does not support STRING_AGG. Use LISTAGG(expr, ',') WITHIN GROUP (ORDER BY col) for string aggregation. LISTAGG returns a VARCHAR string.",
    );
  }
}
