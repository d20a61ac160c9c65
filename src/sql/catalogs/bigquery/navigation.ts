/** The navigation functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes window functions, whose templates therefore include an OVER clause. With ORDER BY and
 * no explicit frame, the frame ends at the current row and its peers, so LAST_VALUE would not see
 * later rows; the examples for it, FIRST_VALUE and NTH_VALUE spell out the full frame. LAG and
 * LEAD need an order and prefill the offset through ${2:1}. The percentile functions sort by their
 * own argument and accept no ORDER BY in OVER, hence the empty ${3:}. For 10 and 20 at 0.5,
 * PERCENTILE_CONT gives 15 and PERCENTILE_DISC gives 10. Templates must stay in ordinary quotes,
 * since backticks would make JavaScript interpolate ${...}.
 */
export const navigationFunctions: readonly FunctionEntry[] = [
  {
    name: "FIRST_VALUE",
    signature: "FIRST_VALUE(expr [{RESPECT | IGNORE} NULLS]) OVER (window_spec) -> ANY",
    description: "Returns the value from the first row of the window frame.",
    example:
      "SELECT FIRST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "FIRST_VALUE($1) OVER (${2:PARTITION BY $3 ORDER BY $4})$0",
  },
  {
    name: "LAG",
    signature: "LAG(value_expression[, offset[, default_expression]]) OVER (window_spec) -> ANY",
    description:
      "Returns the value from offset rows before the current one (1 unless given), or else the default or NULL.",
    example: "SELECT LAG(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LAG($1, ${2:1}) OVER (${3:ORDER BY $4})$0",
  },
  {
    name: "LAST_VALUE",
    signature: "LAST_VALUE(expr [{RESPECT | IGNORE} NULLS]) OVER (window_spec) -> ANY",
    description: "Returns the value from the last row of the window frame.",
    example:
      "SELECT LAST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "LAST_VALUE($1) OVER (${2:PARTITION BY $3 ORDER BY $4})$0",
  },
  {
    name: "LEAD",
    signature: "LEAD(value_expression[, offset[, default_expression]]) OVER (window_spec) -> ANY",
    description:
      "Returns the value from offset rows after the current one (1 unless given), or else the default or NULL.",
    example: "SELECT LEAD(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LEAD($1, ${2:1}) OVER (${3:ORDER BY $4})$0",
  },
  {
    name: "NTH_VALUE",
    signature: "NTH_VALUE(expr, n) OVER (window_spec) -> ANY",
    description:
      "Returns the value from row n of the window frame, counted from 1, or NULL when there are fewer rows.",
    example:
      "SELECT NTH_VALUE(region, 2) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "NTH_VALUE($1, $2) OVER (${3:PARTITION BY $4 ORDER BY $5})$0",
  },
  {
    name: "PERCENTILE_CONT",
    signature:
      "PERCENTILE_CONT(value_expression, percentile [{RESPECT | IGNORE} NULLS]) OVER (window_spec) -> FLOAT64 | NUMERIC | BIGNUMERIC",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted partition, interpolating between neighbors.",
    example: "SELECT PERCENTILE_CONT(total, 0.5) OVER (PARTITION BY region) FROM orders",
    snippet: "PERCENTILE_CONT($1, $2) OVER (${3:})$0",
  },
  {
    name: "PERCENTILE_DISC",
    signature:
      "PERCENTILE_DISC(value_expression, percentile [{RESPECT | IGNORE} NULLS]) OVER (window_spec) -> ANY",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted partition, always one that occurs in it.",
    example: "SELECT PERCENTILE_DISC(total, 0.5) OVER (PARTITION BY region) FROM orders",
    snippet: "PERCENTILE_DISC($1, $2) OVER (${3:})$0",
  },
];
