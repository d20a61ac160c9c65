/** The numbering functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for the functions that number or rank rows, each written with
 * its OVER clause. In the snippets the first window stop holds the text ORDER BY with another stop
 * nested in it, so the user can overwrite the whole clause or step inside and type only the
 * column. NTILE takes an argument, which uses stop 1 and moves the window stops to 2 and 3. For
 * the totals 10, 20, 20, 30, RANK gives 1, 2, 2, 4, DENSE_RANK 1, 2, 2, 3, PERCENT_RANK 0, 1/3,
 * 1/3, 1 and CUME_DIST 0.25, 0.75, 0.75, 1.
 */
export const numberingFunctions: readonly FunctionEntry[] = [
  {
    name: "CUME_DIST",
    signature: "CUME_DIST() OVER (window_spec) -> FLOAT64",
    description:
      "Returns the share of the partition's rows that sort before the current row or equal to it.",
    example: "SELECT CUME_DIST() OVER (ORDER BY total) FROM orders",
    snippet: "CUME_DIST() OVER (${1:ORDER BY $2})$0",
  },
  {
    name: "DENSE_RANK",
    signature: "DENSE_RANK() OVER (window_spec) -> INT64",
    description: "Returns the row's rank from 1, where equal rows share a rank and leave no gap.",
    example: "SELECT DENSE_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "DENSE_RANK() OVER (${1:ORDER BY $2})$0",
  },
  {
    name: "NTILE",
    signature: "NTILE(num_buckets) OVER (window_spec) -> INT64",
    description:
      "Deals the ordered rows into buckets of nearly equal size and returns the row's bucket, counted from 1.",
    example: "SELECT NTILE(4) OVER (ORDER BY total) FROM orders",
    snippet: "NTILE($1) OVER (${2:ORDER BY $3})$0",
  },
  {
    name: "PERCENT_RANK",
    signature: "PERCENT_RANK() OVER (window_spec) -> FLOAT64",
    description: "Returns the row's relative rank from 0 to 1, which is (rank - 1) / (rows - 1).",
    example: "SELECT PERCENT_RANK() OVER (ORDER BY total) FROM orders",
    snippet: "PERCENT_RANK() OVER (${1:ORDER BY $2})$0",
  },
  {
    name: "RANK",
    signature: "RANK() OVER (window_spec) -> INT64",
    description:
      "Returns the row's rank from 1, where equal rows share a rank and leave a gap behind them.",
    example: "SELECT RANK() OVER (ORDER BY total) FROM orders",
    snippet: "RANK() OVER (${1:ORDER BY $2})$0",
  },
  {
    name: "ROW_NUMBER",
    signature: "ROW_NUMBER() OVER (window_spec) -> INT64",
    description: "Numbers the rows of the partition from 1 in the window's order.",
    example: "SELECT ROW_NUMBER() OVER (ORDER BY total) FROM orders",
    snippet: "ROW_NUMBER() OVER (${1:ORDER BY $2})$0",
  },
];
