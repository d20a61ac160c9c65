/** The aggregate functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

/**
 * Only VARIANCE sets a docPath; the other entries leave the path to the page function they are
 * combined with, so their names must match the page names. Similar entries differ in small ways
 * that the descriptions must keep apart. For the values 2 and 4, VAR_POP is 1 but VAR_SAMP is 2;
 * for 10 and 20, PERCENTILE_CONT(0.5) is 15 but PERCENTILE_DISC(0.5) is 10. With three true inputs
 * BOOLXOR_AGG is false, while BITXOR_AGG keeps a bit set in three integers. The LISTAGG snippet
 * puts quotes around $2, so the delimiter is typed without them.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(expr) -> same as input",
    description: "Returns the value from an arbitrary row of the group.",
    example: "SELECT ANY_VALUE(region) FROM orders",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "APPROX_COUNT_DISTINCT",
    signature: "APPROX_COUNT_DISTINCT(expr [, ...]) -> NUMBER",
    description:
      "Estimates the number of distinct values, with far less memory than an exact count.",
    example: "SELECT APPROX_COUNT_DISTINCT(region) FROM orders",
    snippet: "APPROX_COUNT_DISTINCT($1)$0",
  },
  {
    name: "APPROX_PERCENTILE",
    signature: "APPROX_PERCENTILE(expr, percentile) -> FLOAT",
    description: "Estimates the value at a fraction from 0 to 1 of the sorted group.",
    example: "SELECT APPROX_PERCENTILE(total, 0.95) FROM orders",
    snippet: "APPROX_PERCENTILE($1, $2)$0",
  },
  {
    name: "APPROX_TOP_K",
    signature: "APPROX_TOP_K(expr [, k [, counters]]) -> ARRAY",
    description:
      "Estimates the k most frequent values (1 unless given) and returns them as pairs of value and count.",
    example: "SELECT APPROX_TOP_K(region, 3) FROM orders",
    snippet: "APPROX_TOP_K($1, $2)$0",
  },
  {
    name: "ARRAY_AGG",
    signature: "ARRAY_AGG([DISTINCT] expr) [WITHIN GROUP (ORDER BY order_expr)] -> ARRAY",
    description: "Collects the values of a group into an array, leaving out NULLs.",
    example: "SELECT ARRAY_AGG(total) FROM orders",
    snippet: "ARRAY_AGG($1)$0",
  },
  {
    name: "AVG",
    signature: "AVG(expr) -> NUMBER | FLOAT",
    description: "Returns the arithmetic mean of the values that are not NULL.",
    example: "SELECT AVG(total) FROM orders",
    snippet: "AVG($1)$0",
  },
  {
    name: "BITAND_AGG",
    signature: "BITAND_AGG(expr) -> NUMBER",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in all of them.",
    example: "SELECT BITAND_AGG(id) FROM orders",
    snippet: "BITAND_AGG($1)$0",
  },
  {
    name: "BITOR_AGG",
    signature: "BITOR_AGG(expr) -> NUMBER",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in any of them.",
    example: "SELECT BITOR_AGG(id) FROM orders",
    snippet: "BITOR_AGG($1)$0",
  },
  {
    name: "BITXOR_AGG",
    signature: "BITXOR_AGG(expr) -> NUMBER",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in an odd number of them.",
    example: "SELECT BITXOR_AGG(id) FROM orders",
    snippet: "BITXOR_AGG($1)$0",
  },
  {
    name: "BOOLAND_AGG",
    signature: "BOOLAND_AGG(expr) -> BOOLEAN",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example: "SELECT BOOLAND_AGG(total > 15) FROM orders",
    snippet: "BOOLAND_AGG($1)$0",
  },
  {
    name: "BOOLOR_AGG",
    signature: "BOOLOR_AGG(expr) -> BOOLEAN",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example: "SELECT BOOLOR_AGG(total > 15) FROM orders",
    snippet: "BOOLOR_AGG($1)$0",
  },
  {
    name: "BOOLXOR_AGG",
    signature: "BOOLXOR_AGG(expr) -> BOOLEAN",
    description: "Returns true when exactly one value of the group is true.",
    example: "SELECT BOOLXOR_AGG(total > 15) FROM orders",
    snippet: "BOOLXOR_AGG($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT(* | [DISTINCT] expr [, ...]) -> NUMBER",
    description: "Counts the rows in which none of the expressions is NULL, or with * all rows.",
    example: "SELECT COUNT(*) FROM orders",
    snippet: "COUNT($1)$0",
  },
  {
    name: "COUNT_IF",
    signature: "COUNT_IF(condition) -> NUMBER",
    description: "Counts the rows for which the condition is true.",
    example: "SELECT COUNT_IF(total > 15) FROM orders",
    snippet: "COUNT_IF($1)$0",
  },
  {
    name: "CORR",
    signature: "CORR(y, x) -> FLOAT",
    description: "Returns the Pearson correlation of the pairs of numbers, from -1 to 1.",
    example: "SELECT CORR(total, id) FROM orders",
    snippet: "CORR($1, $2)$0",
  },
  {
    name: "COVAR_POP",
    signature: "COVAR_POP(y, x) -> FLOAT",
    description: "Returns the population covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_POP(total, id) FROM orders",
    snippet: "COVAR_POP($1, $2)$0",
  },
  {
    name: "COVAR_SAMP",
    signature: "COVAR_SAMP(y, x) -> FLOAT",
    description: "Returns the sample covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_SAMP(total, id) FROM orders",
    snippet: "COVAR_SAMP($1, $2)$0",
  },
  {
    name: "HASH_AGG",
    signature: "HASH_AGG([DISTINCT] expr [, ...]) -> NUMBER",
    description:
      "Returns one 64-bit hash of all rows, whatever their order, by which changes can be noticed.",
    example: "SELECT HASH_AGG(id, total) FROM orders",
    snippet: "HASH_AGG($1)$0",
  },
  {
    name: "KURTOSIS",
    signature: "KURTOSIS(expr) -> NUMBER | FLOAT",
    description:
      "Returns the excess kurtosis, which tells how heavy the tails of the values are beside a normal distribution. Fewer than four values give NULL.",
    example: "SELECT KURTOSIS(total) FROM orders",
    snippet: "KURTOSIS($1)$0",
  },
  {
    name: "LISTAGG",
    signature: "LISTAGG([DISTINCT] expr [, delimiter]) [WITHIN GROUP (ORDER BY expr)] -> VARCHAR",
    description:
      "Joins the values of a group into one text, with the delimiter between them and without NULLs. Without any value the result is an empty text.",
    example: "SELECT LISTAGG(region, ', ') WITHIN GROUP (ORDER BY region) FROM orders",
    snippet: "LISTAGG($1, '$2') WITHIN GROUP (ORDER BY $3)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expr) -> same as input",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example: "SELECT MAX(total) FROM orders",
    snippet: "MAX($1)$0",
  },
  {
    name: "MEDIAN",
    signature: "MEDIAN(expr) -> NUMBER | FLOAT",
    description: "Returns the middle value of the group, or the mean of the two middle ones.",
    example: "SELECT MEDIAN(total) FROM orders",
    snippet: "MEDIAN($1)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expr) -> same as input",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example: "SELECT MIN(total) FROM orders",
    snippet: "MIN($1)$0",
  },
  {
    name: "MODE",
    signature: "MODE(expr) -> same as expr",
    description: "Returns the most frequent value of the group, or one of them when several tie.",
    example: "SELECT MODE(region) FROM orders",
    snippet: "MODE($1)$0",
  },
  {
    name: "OBJECT_AGG",
    signature: "OBJECT_AGG(key, value) -> OBJECT",
    description:
      "Collects the keys and VARIANT values of a group into one object, leaving out pairs with a NULL; a repeated key is an error.",
    example: "SELECT OBJECT_AGG(TO_CHAR(id), TO_VARIANT(total)) FROM orders",
    snippet: "OBJECT_AGG($1, $2)$0",
  },
  {
    name: "PERCENTILE_CONT",
    signature: "PERCENTILE_CONT(percentile) WITHIN GROUP (ORDER BY expr) -> NUMBER | FLOAT",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, interpolating between neighbors.",
    example: "SELECT PERCENTILE_CONT(0.5) WITHIN GROUP (ORDER BY total) FROM orders",
    snippet: "PERCENTILE_CONT($1) WITHIN GROUP (ORDER BY $2)$0",
  },
  {
    name: "PERCENTILE_DISC",
    signature: "PERCENTILE_DISC(percentile) WITHIN GROUP (ORDER BY expr) -> same as expr",
    description:
      "Returns the first value of the sorted group at or beyond a fraction from 0 to 1, without interpolating.",
    example: "SELECT PERCENTILE_DISC(0.5) WITHIN GROUP (ORDER BY total) FROM orders",
    snippet: "PERCENTILE_DISC($1) WITHIN GROUP (ORDER BY $2)$0",
  },
  {
    name: "SKEW",
    signature: "SKEW(expr) -> FLOAT",
    description:
      "Measures how lopsided the values are; it is positive when the longer tail lies to the right. Fewer than three values give NULL.",
    example: "SELECT SKEW(total) FROM orders",
    snippet: "SKEW($1)$0",
  },
  {
    name: "STDDEV",
    signature: "STDDEV([DISTINCT] expr) -> FLOAT",
    description:
      "Returns the standard deviation of the values, taken as a sample like STDDEV_SAMP. A single value gives NULL.",
    example: "SELECT STDDEV(total) FROM orders",
    snippet: "STDDEV($1)$0",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP(expr) -> FLOAT",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example: "SELECT STDDEV_POP(total) FROM orders",
    snippet: "STDDEV_POP($1)$0",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP([DISTINCT] expr) -> FLOAT",
    description:
      "Returns the standard deviation of the values, taken as a sample. A single value gives NULL.",
    example: "SELECT STDDEV_SAMP(total) FROM orders",
    snippet: "STDDEV_SAMP($1)$0",
  },
  {
    name: "SUM",
    signature: "SUM(expr) -> NUMBER | FLOAT",
    description: "Adds up the values of the group, ignoring NULLs.",
    example: "SELECT SUM(total) FROM orders",
    snippet: "SUM($1)$0",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP([DISTINCT] expr) -> NUMBER | FLOAT",
    description: "Returns the variance of the values, taken as the whole population.",
    example: "SELECT VAR_POP(total) FROM orders",
    snippet: "VAR_POP($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP(expr) -> NUMBER | FLOAT",
    description: "Returns the variance of the values, taken as a sample.",
    example: "SELECT VAR_SAMP(total) FROM orders",
    snippet: "VAR_SAMP($1)$0",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE(expr) -> NUMBER | FLOAT",
    description: "Returns the variance of the values, taken as a sample like VAR_SAMP.",
    example: "SELECT VARIANCE(total) FROM orders",
    snippet: "VARIANCE($1)$0",
    docPath: "sql-reference/functions/var_samp",
  },
];
