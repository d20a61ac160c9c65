/** The aggregate functions of DuckDB. */
import type { FunctionEntry } from "../format.ts";

/**
 * No entry here has its own `docPath`, so its link comes from its signature: "ARG_MAX(arg, val) ->
 * same as arg" leads to "sql/aggregates#arg_maxarg-val". In a snippet, $1 and $2 are the places to
 * fill in and $0 is where the cursor ends. Most examples bring their own three rows, so they run
 * without a table: the totals 10, 20 and 60 give an AVG of 30 but a MEDIAN of 20, and
 * BOOL_AND(total > 15) is false because of the 10. KURTOSIS takes ten rows instead, as its sample
 * formula needs more than three values.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(arg) -> same as input",
    description: "Returns the first value of the group that is not NULL.",
    example:
      "SELECT ANY_VALUE(region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "ARG_MAX",
    signature: "ARG_MAX(arg, val) -> same as arg",
    description: "Returns arg from the row in which val is largest.",
    example:
      "SELECT ARG_MAX(region, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ARG_MAX($1, $2)$0",
  },
  {
    name: "ARG_MIN",
    signature: "ARG_MIN(arg, val) -> same as arg",
    description: "Returns arg from the row in which val is smallest.",
    example:
      "SELECT ARG_MIN(region, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ARG_MIN($1, $2)$0",
  },
  {
    name: "AVG",
    signature: "AVG(arg) -> DOUBLE",
    description: "Returns the arithmetic mean of the values that are not NULL.",
    example:
      "SELECT AVG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "AVG($1)$0",
  },
  {
    name: "BIT_AND",
    signature: "BIT_AND(arg) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in all of them.",
    example:
      "SELECT BIT_AND(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_AND($1)$0",
  },
  {
    name: "BIT_OR",
    signature: "BIT_OR(arg) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in any of them.",
    example:
      "SELECT BIT_OR(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_OR($1)$0",
  },
  {
    name: "BIT_XOR",
    signature: "BIT_XOR(arg) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in an odd number of them.",
    example:
      "SELECT BIT_XOR(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_XOR($1)$0",
  },
  {
    name: "BOOL_AND",
    signature: "BOOL_AND(arg) -> BOOLEAN",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example:
      "SELECT BOOL_AND(total > 15) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BOOL_AND($1)$0",
  },
  {
    name: "BOOL_OR",
    signature: "BOOL_OR(arg) -> BOOLEAN",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example:
      "SELECT BOOL_OR(total > 15) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BOOL_OR($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT(arg) -> BIGINT",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example:
      "SELECT COUNT(*) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "COUNT($1)$0",
  },
  {
    name: "CORR",
    signature: "CORR(y, x) -> DOUBLE",
    description: "Returns the Pearson correlation of the pairs of numbers, from -1 to 1.",
    example:
      "SELECT CORR(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "CORR($1, $2)$0",
  },
  {
    name: "ENTROPY",
    signature: "ENTROPY(x) -> DOUBLE",
    description:
      "Returns the Shannon entropy of the group's values in bits, which is 0 when all are equal.",
    example:
      "SELECT ENTROPY(region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ENTROPY($1)$0",
  },
  {
    name: "FSUM",
    signature: "FSUM(arg) -> DOUBLE",
    description: "Adds up floating-point values while compensating for rounding errors.",
    example:
      "SELECT FSUM(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "FSUM($1)$0",
  },
  {
    name: "HISTOGRAM",
    signature: "HISTOGRAM(arg) -> MAP",
    description: "Returns a map from each distinct value to the number of its rows.",
    example:
      "SELECT HISTOGRAM(region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "HISTOGRAM($1)$0",
  },
  {
    name: "KURTOSIS",
    signature: "KURTOSIS(x) -> DOUBLE",
    description:
      "Returns the excess kurtosis of a sample, which tells how heavy its tails are beside a normal distribution.",
    example: "SELECT KURTOSIS(range) FROM range(10)",
    snippet: "KURTOSIS($1)$0",
  },
  {
    name: "LIST",
    signature: "LIST(arg) -> list of arg",
    description: "Collects the values of a group into a list, NULLs included.",
    example:
      "SELECT LIST(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "LIST($1)$0",
  },
  {
    name: "MAX",
    signature: "MAX(arg) -> same as input",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example:
      "SELECT MAX(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MAX($1)$0",
  },
  {
    name: "MAX_BY",
    signature: "MAX_BY(arg, val) -> same as arg",
    description: "Returns arg from the row in which val is largest, like ARG_MAX.",
    example:
      "SELECT MAX_BY(region, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MAX_BY($1, $2)$0",
  },
  {
    name: "MIN",
    signature: "MIN(arg) -> same as input",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example:
      "SELECT MIN(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MIN($1)$0",
  },
  {
    name: "MIN_BY",
    signature: "MIN_BY(arg, val) -> same as arg",
    description: "Returns arg from the row in which val is smallest, like ARG_MIN.",
    example:
      "SELECT MIN_BY(region, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MIN_BY($1, $2)$0",
  },
  {
    name: "MEDIAN",
    signature: "MEDIAN(x) -> DOUBLE | same as x",
    description: "Returns the middle value of the group, or the mean of the two middle ones.",
    example:
      "SELECT MEDIAN(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MEDIAN($1)$0",
  },
  {
    name: "MODE",
    signature: "MODE(x) -> same as input",
    description: "Returns the most frequent value of the group.",
    example:
      "SELECT MODE(region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MODE($1)$0",
  },
  {
    name: "PRODUCT",
    signature: "PRODUCT(arg) -> DOUBLE",
    description: "Multiplies the values of the group, ignoring NULLs.",
    example:
      "SELECT PRODUCT(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "PRODUCT($1)$0",
  },
  {
    name: "QUANTILE_CONT",
    signature: "QUANTILE_CONT(x, pos) -> DOUBLE",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, interpolating between neighbors.",
    example:
      "SELECT QUANTILE_CONT(total, 0.5) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "QUANTILE_CONT($1, $2)$0",
  },
  {
    name: "QUANTILE_DISC",
    signature: "QUANTILE_DISC(x, pos) -> same as x",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, always one that occurs in it.",
    example:
      "SELECT QUANTILE_DISC(total, 0.5) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "QUANTILE_DISC($1, $2)$0",
  },
  {
    name: "SKEWNESS",
    signature: "SKEWNESS(x) -> DOUBLE",
    description:
      "Measures how lopsided the values are; it is positive when the longer tail lies to the right.",
    example:
      "SELECT SKEWNESS(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "SKEWNESS($1)$0",
  },
  {
    name: "STDDEV",
    signature: "STDDEV(x) -> DOUBLE",
    description:
      "Returns the standard deviation of the values, taken as a sample like STDDEV_SAMP.",
    example:
      "SELECT STDDEV(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV($1)$0",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP(x) -> DOUBLE",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example:
      "SELECT STDDEV_POP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV_POP($1)$0",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP(x) -> DOUBLE",
    description: "Returns the standard deviation of the values, taken as a sample.",
    example:
      "SELECT STDDEV_SAMP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV_SAMP($1)$0",
  },
  {
    name: "STRING_AGG",
    signature: "STRING_AGG(arg, separator) -> VARCHAR",
    description:
      "Joins the texts of a group into one, with the separator between them and without NULLs.",
    example:
      "SELECT STRING_AGG(region, ', ') FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STRING_AGG($1, '$2')$0",
  },
  {
    name: "SUM",
    signature: "SUM(arg) -> HUGEINT | DOUBLE",
    description: "Adds up the values of the group, ignoring NULLs.",
    example:
      "SELECT SUM(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "SUM($1)$0",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP(x) -> DOUBLE",
    description: "Returns the variance of the values, taken as the whole population.",
    example:
      "SELECT VAR_POP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VAR_POP($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP(x) -> DOUBLE",
    description: "Returns the variance of the values, taken as a sample.",
    example:
      "SELECT VAR_SAMP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VAR_SAMP($1)$0",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE(x) -> DOUBLE",
    description: "Returns the variance of the values, taken as a sample like VAR_SAMP.",
    example:
      "SELECT VARIANCE(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VARIANCE($1)$0",
  },
];
