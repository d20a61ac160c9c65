/** The window functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the reference entries for Snowflake's window functions, again as constant data. What
 * sets them apart is the OVER clause: the signature shows it in full, and the snippet builds it
 * around nested stops so that the optional partitioning can be kept or dropped. Ranking functions
 * take no argument or a bucket count, while the value functions take an expression and may say how
 * to treat NULLs. The examples read from one imagined table, orders, with the columns total and
 * region.
 */
export const windowFunctions: readonly FunctionEntry[] = [
  {
    name: "CUME_DIST",
    signature: "CUME_DIST() OVER ([PARTITION BY ...] ORDER BY ...) -> FLOAT",
    description:
      "Returns the share of the partition's rows that sort before the current row or equal to it.",
    example: "SELECT CUME_DIST() OVER (ORDER BY total) FROM orders",
    snippet: "CUME_DIST() OVER (${1:PARTITION BY $2 }ORDER BY $3)$0",
  },
  {
    name: "DENSE_RANK",
    signature: "DENSE_RANK() OVER ([PARTITION BY ...] ORDER BY ...) -> NUMBER",
    description: "Returns the row's rank from 1, where equal rows share a rank and leave no gap.",
    example: "SELECT DENSE_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "DENSE_RANK() OVER (${1:PARTITION BY $2 }ORDER BY $3)$0",
  },
  {
    name: "FIRST_VALUE",
    signature:
      "FIRST_VALUE(expr) [IGNORE | RESPECT NULLS] OVER ([PARTITION BY ...] ORDER BY ...) -> same as input",
    description:
      "Returns the value from the first row of the window frame, which unless given is the whole partition.",
    example:
      "SELECT FIRST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "FIRST_VALUE($1) OVER (${2:PARTITION BY $3 }ORDER BY $4)$0",
  },
  {
    name: "LAG",
    signature:
      "LAG(expr[, offset[, default]]) [IGNORE | RESPECT NULLS] OVER ([PARTITION BY ...] ORDER BY ...) -> same as input",
    description:
      "Returns the value from offset rows before the current one (1 unless given), or else the default or NULL.",
    example: "SELECT LAG(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LAG($1, $2) OVER (${3:PARTITION BY $4 }ORDER BY $5)$0",
  },
  {
    name: "LAST_VALUE",
    signature:
      "LAST_VALUE(expr) [IGNORE | RESPECT NULLS] OVER ([PARTITION BY ...] ORDER BY ...) -> same as input",
    description:
      "Returns the value from the last row of the window frame, which unless given is the whole partition.",
    example:
      "SELECT LAST_VALUE(region) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet:
      "LAST_VALUE($1) OVER (${2:PARTITION BY $3 }ORDER BY $4 ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING)$0",
  },
  {
    name: "LEAD",
    signature:
      "LEAD(expr[, offset[, default]]) [IGNORE | RESPECT NULLS] OVER ([PARTITION BY ...] ORDER BY ...) -> same as input",
    description:
      "Returns the value from offset rows after the current one (1 unless given), or else the default or NULL.",
    example: "SELECT LEAD(total, 1) OVER (ORDER BY total) FROM orders",
    snippet: "LEAD($1, $2) OVER (${3:PARTITION BY $4 }ORDER BY $5)$0",
  },
  {
    name: "NTH_VALUE",
    signature:
      "NTH_VALUE(expr, n) [FROM FIRST | LAST] [IGNORE | RESPECT NULLS] OVER ([PARTITION BY ...] ORDER BY ...) -> same as input",
    description:
      "Returns the value from row n of the window frame, counted from 1, or NULL when there are fewer rows.",
    example:
      "SELECT NTH_VALUE(region, 2) OVER (ORDER BY total ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING) FROM orders",
    snippet: "NTH_VALUE($1, $2) OVER (${3:PARTITION BY $4 }ORDER BY $5)$0",
  },
  {
    name: "NTILE",
    signature: "NTILE(num_buckets) OVER ([PARTITION BY ...] ORDER BY ...) -> NUMBER",
    description:
      "Deals the ordered rows into buckets of nearly equal size and returns the row's bucket, counted from 1.",
    example: "SELECT NTILE(4) OVER (ORDER BY total) FROM orders",
    snippet: "NTILE($1) OVER (${2:PARTITION BY $3 }ORDER BY $4)$0",
  },
  {
    name: "PERCENT_RANK",
    signature: "PERCENT_RANK() OVER ([PARTITION BY ...] ORDER BY ...) -> FLOAT",
    description: "Returns the row's relative rank from 0 to 1, which is (rank - 1) / (rows - 1).",
    example: "SELECT PERCENT_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "PERCENT_RANK() OVER (${1:PARTITION BY $2 }ORDER BY $3)$0",
  },
  {
    name: "RANK",
    signature: "RANK() OVER ([PARTITION BY ...] ORDER BY ...) -> NUMBER",
    description:
      "Returns the row's rank from 1, where equal rows share a rank and leave a gap behind them.",
    example: "SELECT RANK() OVER (ORDER BY total) FROM orders",
    snippet: "RANK() OVER (${1:PARTITION BY $2 }ORDER BY $3)$0",
  },
  {
    name: "ROW_NUMBER",
    signature: "ROW_NUMBER() OVER ([PARTITION BY ...] ORDER BY ...) -> NUMBER",
    description: "Numbers the rows of the partition from 1 in the window's order.",
    example: "SELECT ROW_NUMBER() OVER (ORDER BY total) FROM orders",
    snippet: "ROW_NUMBER() OVER (${1:PARTITION BY $2 }ORDER BY $3)$0",
  },
  {
    name: "RATIO_TO_REPORT",
    signature: "RATIO_TO_REPORT(expr) OVER ([PARTITION BY ...]) -> NUMBER | FLOAT",
    description:
      "Returns the row's value divided by the sum of the values in its partition, or NULL when that sum is 0.",
    example: "SELECT RATIO_TO_REPORT(total) OVER (PARTITION BY region) FROM orders",
    snippet: "RATIO_TO_REPORT($1) OVER (${2:PARTITION BY $3})$0",
  },
];
