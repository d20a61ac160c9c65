/** The window functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Entries follow one pattern: the signature shows optional parts in brackets and the return type
 * after "->", and the snippet uses $1, $2 as tab stops and $0 for where the cursor ends. Each
 * entry carries its own docPath, since the name does not yield it reliably: FIRST_VALUE has a
 * lower-case ending and NTH_VALUE ends in just NTH, so copy the spelling exactly. The ranking
 * descriptions differ only on ties: totals 10, 20, 20, 30 give RANK 1, 2, 2, 4, DENSE_RANK 1, 2,
 * 2, 3, and CUME_DIST 0.75 for both 20s. PERCENT_RANK for rank 3 of 5 rows is (3 - 1) / (5 - 1) =
 * 0.5.
 */
export const windowFunctions: readonly FunctionEntry[] = [
  {
    name: "ROW_NUMBER",
    signature: "ROW_NUMBER() OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> BIGINT",
    description: "Numbers the rows of the partition from 1 in the window's order.",
    example: "SELECT ROW_NUMBER() OVER (ORDER BY total) FROM orders",
    snippet: "ROW_NUMBER() OVER ($1)$0",
    docPath: "r_WF_ROW_NUMBER",
  },
  {
    name: "RANK",
    signature: "RANK() OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> INTEGER",
    description:
      "Returns the row's rank from 1, where equal rows share a rank and leave a gap behind them.",
    example: "SELECT RANK() OVER (ORDER BY total) FROM orders",
    snippet: "RANK() OVER ($1)$0",
    docPath: "r_WF_RANK",
  },
  {
    name: "DENSE_RANK",
    signature: "DENSE_RANK() OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> BIGINT",
    description: "Returns the row's rank from 1, where equal rows share a rank and leave no gap.",
    example: "SELECT DENSE_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "DENSE_RANK() OVER ($1)$0",
    docPath: "r_WF_DENSE_RANK",
  },
  {
    name: "NTILE",
    signature: "NTILE(num_buckets) OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> BIGINT",
    description:
      "Deals the ordered rows into buckets of nearly equal size and returns the row's bucket, counted from 1.",
    example: "SELECT NTILE(4) OVER (ORDER BY total) FROM orders",
    snippet: "NTILE($1) OVER ($2)$0",
    docPath: "r_WF_NTILE",
  },
  {
    name: "LAG",
    signature:
      "LAG(value_expr [, offset]) [IGNORE NULLS | RESPECT NULLS] OVER ([PARTITION BY expr_list] ORDER BY order_list) -> same as input",
    description:
      "Returns the value from offset rows before the current one (1 unless given), or NULL when there is no such row.",
    example: "SELECT LAG(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LAG($1, $2) OVER ($3)$0",
    docPath: "r_WF_LAG",
  },
  {
    name: "LEAD",
    signature:
      "LEAD(value_expr [, offset]) [IGNORE NULLS | RESPECT NULLS] OVER ([PARTITION BY expr_list] ORDER BY order_list) -> same as input",
    description:
      "Returns the value from offset rows after the current one (1 unless given), or NULL when there is no such row.",
    example: "SELECT LEAD(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LEAD($1, $2) OVER ($3)$0",
    docPath: "r_WF_LEAD",
  },
  {
    name: "FIRST_VALUE",
    signature:
      "FIRST_VALUE(expression) [IGNORE NULLS | RESPECT NULLS] OVER ([PARTITION BY expr_list] [ORDER BY order_list frame_clause]) -> same as input",
    description:
      "Returns the value from the first row of the window frame. With ORDER BY the frame must be written out.",
    example:
      "SELECT FIRST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "FIRST_VALUE($1) OVER ($2)$0",
    docPath: "r_WF_first_value",
  },
  {
    name: "LAST_VALUE",
    signature:
      "LAST_VALUE(expression) [IGNORE NULLS | RESPECT NULLS] OVER ([PARTITION BY expr_list] [ORDER BY order_list frame_clause]) -> same as input",
    description:
      "Returns the value from the last row of the window frame. With ORDER BY the frame must be written out.",
    example:
      "SELECT LAST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "LAST_VALUE($1) OVER ($2)$0",
    docPath: "r_WF_last_value",
  },
  {
    name: "NTH_VALUE",
    signature:
      "NTH_VALUE(expression, offset) [IGNORE NULLS | RESPECT NULLS] OVER ([PARTITION BY expr_list] [ORDER BY order_list frame_clause]) -> same as input",
    description:
      "Returns the value from the row of the window frame at the offset, counted from 1, or NULL when there are fewer rows. With ORDER BY the frame must be written out.",
    example:
      "SELECT NTH_VALUE(region, 2) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "NTH_VALUE($1, $2) OVER ($3)$0",
    docPath: "r_WF_NTH",
  },
  {
    name: "CUME_DIST",
    signature: "CUME_DIST() OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> FLOAT8",
    description:
      "Returns the share of the partition's rows that sort before the current row or equal to it.",
    example: "SELECT CUME_DIST() OVER (ORDER BY total) FROM orders",
    snippet: "CUME_DIST() OVER ($1)$0",
    docPath: "r_WF_CUME_DIST",
  },
  {
    name: "PERCENT_RANK",
    signature: "PERCENT_RANK() OVER ([PARTITION BY expr_list] [ORDER BY order_list]) -> FLOAT8",
    description: "Returns the row's relative rank from 0 to 1, which is (rank - 1) / (rows - 1).",
    example: "SELECT PERCENT_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "PERCENT_RANK() OVER ($1)$0",
    docPath: "r_WF_PERCENT_RANK",
  },
  {
    name: "RATIO_TO_REPORT",
    signature: "RATIO_TO_REPORT(expression) OVER ([PARTITION BY expr_list]) -> FLOAT8",
    description: "Returns the row's value divided by the sum of the values in its partition.",
    example: "SELECT RATIO_TO_REPORT(total) OVER (PARTITION BY region) FROM orders",
    snippet: "RATIO_TO_REPORT($1) OVER ($2)$0",
    docPath: "r_WF_RATIO_TO_REPORT",
  },
];
