/** The aggregate functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists aggregate functions as plain data, with the text to show for each and a snippet to insert.
 * In a snippet, $1, $2 and so on are the places to fill in turn and $0 is where the cursor ends,
 * so LISTAGG leads through value, delimiter and sort order and leaves the cursor after the last
 * parenthesis. A name may hold a space, as in APPROXIMATE COUNT, and must not be taken for a
 * single identifier. Each docPath here differs from r_ plus the name, and entries can share one,
 * as the three STDDEV forms do. PERCENTILE_DISC carries an OVER clause in its signature, example
 * and snippet alike.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(expression) -> same as input",
    description:
      "Returns the value from an arbitrary row of the group, which may be a NULL although other rows have a value.",
    example: "SELECT ANY_VALUE(region) FROM orders",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "APPROXIMATE PERCENTILE_DISC",
    signature:
      "APPROXIMATE PERCENTILE_DISC(percentile) WITHIN GROUP (ORDER BY expr) -> same as ORDER BY expr",
    description:
      "Estimates the value at a fraction from 0 to 1 of the sorted group, faster than the exact form on large tables.",
    example: "SELECT APPROXIMATE PERCENTILE_DISC(0.5) WITHIN GROUP (ORDER BY total) FROM orders",
    snippet: "APPROXIMATE PERCENTILE_DISC($1) WITHIN GROUP (ORDER BY $2)$0",
    docPath: "r_APPROXIMATE_PERCENTILE_DISC",
  },
  {
    name: "AVG",
    signature: "AVG([DISTINCT | ALL] expression) -> BIGINT | DOUBLE PRECISION | DECIMAL",
    description:
      "Returns the arithmetic mean of the values that are not NULL. For integers the fraction is cut off.",
    example: "SELECT AVG(total) FROM orders",
    snippet: "AVG($1)$0",
  },
  {
    name: "BOOL_AND",
    signature: "BOOL_AND(expression) -> BOOLEAN",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example: "SELECT BOOL_AND(total > 15) FROM orders",
    snippet: "BOOL_AND($1)$0",
  },
  {
    name: "BOOL_OR",
    signature: "BOOL_OR(expression) -> BOOLEAN",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example: "SELECT BOOL_OR(total > 15) FROM orders",
    snippet: "BOOL_OR($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT(* | [DISTINCT | ALL] expression) -> BIGINT",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example: "SELECT COUNT(*) FROM orders",
    snippet: "COUNT($1)$0",
  },
  {
    name: "APPROXIMATE COUNT",
    signature: "APPROXIMATE COUNT(DISTINCT expression) -> BIGINT",
    description: "Estimates the number of distinct values, with an error of about 2 percent.",
    example: "SELECT APPROXIMATE COUNT(DISTINCT region) FROM orders",
    snippet: "APPROXIMATE COUNT(DISTINCT $1)$0",
    docPath: "r_COUNT",
  },
  {
    name: "LISTAGG",
    signature:
      "LISTAGG([DISTINCT] expression [, 'delimiter']) [WITHIN GROUP (ORDER BY order_list)] -> VARCHAR(MAX)",
    description:
      "Joins the values of a group into one text, with the delimiter between them and without NULLs or empty texts. A result too long for a VARCHAR is an error.",
    example: "SELECT LISTAGG(region, ', ') WITHIN GROUP (ORDER BY region) FROM orders",
    snippet: "LISTAGG($1, '$2') WITHIN GROUP (ORDER BY $3)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expression) -> same as input",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example: "SELECT MAX(total) FROM orders",
    snippet: "MAX($1)$0",
  },
  {
    name: "MEDIAN",
    signature: "MEDIAN(expression) -> DECIMAL | DOUBLE | DATE | TIMESTAMP | TIMESTAMPTZ",
    description:
      "Returns the middle value of the group, or the mean of the two middle ones, ignoring NULLs.",
    example: "SELECT MEDIAN(total) FROM orders",
    snippet: "MEDIAN($1)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expression) -> same as input",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example: "SELECT MIN(total) FROM orders",
    snippet: "MIN($1)$0",
  },
  {
    name: "PERCENTILE_CONT",
    signature:
      "PERCENTILE_CONT(percentile) WITHIN GROUP (ORDER BY expr) -> DECIMAL | DOUBLE | DATE | TIMESTAMP",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, interpolating between neighbors.",
    example: "SELECT PERCENTILE_CONT(0.5) WITHIN GROUP (ORDER BY total) FROM orders",
    snippet: "PERCENTILE_CONT($1) WITHIN GROUP (ORDER BY $2)$0",
  },
  {
    name: "PERCENTILE_DISC",
    signature:
      "PERCENTILE_DISC(percentile) WITHIN GROUP (ORDER BY expr) OVER ([PARTITION BY expr_list]) -> same as ORDER BY expr",
    description:
      "Returns the first value of the sorted group at or beyond a fraction from 0 to 1, without interpolating.",
    example:
      "SELECT PERCENTILE_DISC(0.5) WITHIN GROUP (ORDER BY total) OVER (PARTITION BY region) FROM orders",
    snippet: "PERCENTILE_DISC($1) WITHIN GROUP (ORDER BY $2) OVER ($3)$0",
    docPath: "r_WF_PERCENTILE_DISC",
  },
  {
    name: "STDDEV",
    signature: "STDDEV([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description:
      "Returns the standard deviation of the values, taken as a sample like STDDEV_SAMP. A single value gives NULL.",
    example: "SELECT STDDEV(total) FROM orders",
    snippet: "STDDEV($1)$0",
    docPath: "r_STDDEV_functions",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description:
      "Returns the standard deviation of the values, taken as a sample. A single value gives NULL.",
    example: "SELECT STDDEV_SAMP(total) FROM orders",
    snippet: "STDDEV_SAMP($1)$0",
    docPath: "r_STDDEV_functions",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example: "SELECT STDDEV_POP(total) FROM orders",
    snippet: "STDDEV_POP($1)$0",
    docPath: "r_STDDEV_functions",
  },
  {
    name: "SUM",
    signature: "SUM([DISTINCT | ALL] expression) -> BIGINT | NUMERIC | DOUBLE PRECISION",
    description: "Adds up the values of the group, ignoring NULLs.",
    example: "SELECT SUM(total) FROM orders",
    snippet: "SUM($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description:
      "Returns the variance of the values, taken as a sample. A single value gives NULL.",
    example: "SELECT VAR_SAMP(total) FROM orders",
    snippet: "VAR_SAMP($1)$0",
    docPath: "r_VARIANCE_functions",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description:
      "Returns the variance of the values, taken as a sample like VAR_SAMP. A single value gives NULL.",
    example: "SELECT VARIANCE(total) FROM orders",
    snippet: "VARIANCE($1)$0",
    docPath: "r_VARIANCE_functions",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP([DISTINCT | ALL] expression) -> DOUBLE PRECISION",
    description: "Returns the variance of the values, taken as the whole population.",
    example: "SELECT VAR_POP(total) FROM orders",
    snippet: "VAR_POP($1)$0",
    docPath: "r_VARIANCE_functions",
  },
];
