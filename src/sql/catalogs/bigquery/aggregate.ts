/** The aggregate functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * In a signature, square brackets enclose optional parts, braces with bars a choice, and the type
 * follows the arrow. `OVER` appears only in some entries, so `SUM` is shown as usable over a
 * window and `MAX_BY` is not. Snippets leave the optional clauses out, except that `STRING_AGG`
 * also offers a stop for its delimiter. The name is more than a label: the link to the
 * documentation is built from it, so `ANY_VALUE` must keep the spelling that gives
 * `aggregate_functions#any_value`. The entries are in alphabetical order, and approximate and
 * statistical aggregates have lists of their own.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(expr [HAVING {MAX | MIN} having_expr]) [OVER over_clause] -> ANY",
    description:
      "Returns some value of the group that is not NULL, or with HAVING one from the rows where another value is largest or smallest.",
    example: "SELECT ANY_VALUE(region) FROM orders",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "ARRAY_AGG",
    signature:
      "ARRAY_AGG([DISTINCT] expression [{IGNORE | RESPECT} NULLS] [ORDER BY key [{ASC | DESC}]] [LIMIT n]) [OVER over_clause] -> ARRAY<T>",
    description:
      "Collects the values of a group into an array, which in the result of a query must not hold NULL.",
    example: "SELECT ARRAY_AGG(total ORDER BY total DESC LIMIT 3) FROM orders",
    snippet: "ARRAY_AGG($1)$0",
  },
  {
    name: "ARRAY_CONCAT_AGG",
    signature: "ARRAY_CONCAT_AGG(array_expression [ORDER BY key] [LIMIT n]) -> ARRAY<T>",
    description: "Joins the arrays of a group end to end into one array.",
    example: "SELECT ARRAY_CONCAT_AGG(tags) FROM orders",
    snippet: "ARRAY_CONCAT_AGG($1)$0",
  },
  {
    name: "AVG",
    signature:
      "AVG([DISTINCT] expr) [OVER over_clause] -> FLOAT64 | NUMERIC | BIGNUMERIC | INTERVAL",
    description: "Returns the arithmetic mean of the values that are not NULL.",
    example: "SELECT AVG(total) FROM orders",
    snippet: "AVG($1)$0",
  },
  {
    name: "BIT_AND",
    signature: "BIT_AND(expr) -> INT64",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in all of them.",
    example: "SELECT BIT_AND(id) FROM orders",
    snippet: "BIT_AND($1)$0",
  },
  {
    name: "BIT_OR",
    signature: "BIT_OR(expr) -> INT64",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in any of them.",
    example: "SELECT BIT_OR(id) FROM orders",
    snippet: "BIT_OR($1)$0",
  },
  {
    name: "BIT_XOR",
    signature: "BIT_XOR([DISTINCT] expr) -> INT64",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in an odd number of them.",
    example: "SELECT BIT_XOR(id) FROM orders",
    snippet: "BIT_XOR($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT([DISTINCT] expr) [OVER over_clause] -> INT64",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example: "SELECT COUNT(*) FROM orders",
    snippet: "COUNT($1)$0",
  },
  {
    name: "COUNTIF",
    signature: "COUNTIF(condition) [OVER over_clause] -> INT64",
    description: "Counts the rows for which the condition is true.",
    example: "SELECT COUNTIF(total > 15) FROM orders",
    snippet: "COUNTIF($1)$0",
  },
  {
    name: "GROUPING",
    signature: "GROUPING(column) -> INT64",
    description:
      "Returns 1 in a row that totals over the column, as ROLLUP and CUBE add them, and 0 in a row grouped by it.",
    example: "SELECT region, GROUPING(region), SUM(total) FROM orders GROUP BY ROLLUP (region)",
    snippet: "GROUPING($1)$0",
  },
  {
    name: "LOGICAL_AND",
    signature: "LOGICAL_AND(expr) [OVER over_clause] -> BOOL",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example: "SELECT LOGICAL_AND(total > 15) FROM orders",
    snippet: "LOGICAL_AND($1)$0",
  },
  {
    name: "LOGICAL_OR",
    signature: "LOGICAL_OR(expr) [OVER over_clause] -> BOOL",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example: "SELECT LOGICAL_OR(total > 15) FROM orders",
    snippet: "LOGICAL_OR($1)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expr) [OVER over_clause] -> ANY",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example: "SELECT MAX(total) FROM orders",
    snippet: "MAX($1)$0",
  },
  {
    name: "MAX_BY",
    signature: "MAX_BY(x, y) -> ANY",
    description: "Returns x from the row in which y is largest.",
    example: "SELECT MAX_BY(region, total) FROM orders",
    snippet: "MAX_BY($1, $2)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expr) [OVER over_clause] -> ANY",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example: "SELECT MIN(total) FROM orders",
    snippet: "MIN($1)$0",
  },
  {
    name: "MIN_BY",
    signature: "MIN_BY(x, y) -> ANY",
    description: "Returns x from the row in which y is smallest.",
    example: "SELECT MIN_BY(region, total) FROM orders",
    snippet: "MIN_BY($1, $2)$0",
  },
  {
    name: "STRING_AGG",
    signature:
      "STRING_AGG([DISTINCT] expression[, delimiter] [ORDER BY key] [LIMIT n]) [OVER over_clause] -> STRING | BYTES",
    description:
      "Joins the texts of a group that are not NULL into one, by default with commas between them.",
    example: "SELECT STRING_AGG(region, ', ') FROM orders",
    snippet: "STRING_AGG($1, $2)$0",
  },
  {
    name: "SUM",
    signature: "SUM(expr) [OVER over_clause] -> INT64 | FLOAT64 | NUMERIC | BIGNUMERIC | INTERVAL",
    description: "Adds up the values of the group, ignoring NULLs.",
    example: "SELECT SUM(total) FROM orders",
    snippet: "SUM($1)$0",
  },
];
