/** The aggregate functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the reference entries for StarRocks' aggregate functions, which the StarRocks catalog
 * spreads into its full list. There each entry is paired with a path made from the folder
 * aggregate-functions and the lowercased name, so a name here does double duty as a label and as
 * part of a page address. The entries cover plain totals, statistics, percentiles, approximate
 * counts with mergeable sketches, and analyses of events. Signatures use ANY where the result type
 * depends on the argument and NUMERIC where it is some number type.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(expr) -> ANY",
    description: "Returns the value from an arbitrary row of the group.",
    example: "SELECT ANY_VALUE(region) FROM orders;",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "APPROX_COUNT_DISTINCT",
    signature: "APPROX_COUNT_DISTINCT(expr) -> BIGINT",
    description:
      "Estimates the number of distinct values, with far less memory than an exact count.",
    example: "SELECT APPROX_COUNT_DISTINCT(region) FROM orders;",
    snippet: "APPROX_COUNT_DISTINCT($1)$0",
  },
  {
    name: "APPROX_TOP_K",
    signature: "APPROX_TOP_K(expr[, k[, counter_num]]) -> ARRAY<STRUCT>",
    description:
      "Estimates the k most frequent values, 5 unless given, and returns them with their counts.",
    example: "SELECT APPROX_TOP_K(region, 3) FROM orders;",
    snippet: "APPROX_TOP_K($1)$0",
  },
  {
    name: "AVG",
    signature: "AVG([DISTINCT] expr) -> NUMERIC",
    description:
      "Returns the arithmetic mean of the values that are not NULL: a DECIMAL for decimals, a DOUBLE for other numbers.",
    example: "SELECT AVG(total) FROM orders;",
    snippet: "AVG($1)$0",
  },
  {
    name: "BOOL_OR",
    signature: "BOOL_OR(expr) -> BOOLEAN",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example: "SELECT BOOL_OR(total > 15) FROM orders;",
    snippet: "BOOL_OR($1)$0",
  },
  {
    name: "CORR",
    signature: "CORR(y, x) -> DOUBLE",
    description: "Returns the Pearson correlation of the pairs of numbers, from -1 to 1.",
    example: "SELECT CORR(total, id) FROM orders;",
    snippet: "CORR($1, $2)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT([DISTINCT] expr) -> BIGINT",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example: "SELECT COUNT(*) FROM orders;",
    snippet: "COUNT($1)$0",
  },
  {
    name: "COUNT_IF",
    signature: "COUNT_IF(condition) -> BIGINT",
    description: "Counts the rows for which the condition is true.",
    example: "SELECT COUNT_IF(total > 15) FROM orders;",
    snippet: "COUNT_IF($1)$0",
  },
  {
    name: "COVAR_POP",
    signature: "COVAR_POP(y, x) -> DOUBLE",
    description: "Returns the population covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_POP(total, id) FROM orders;",
    snippet: "COVAR_POP($1, $2)$0",
  },
  {
    name: "COVAR_SAMP",
    signature: "COVAR_SAMP(y, x) -> DOUBLE",
    description: "Returns the sample covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_SAMP(total, id) FROM orders;",
    snippet: "COVAR_SAMP($1, $2)$0",
  },
  {
    name: "DS_HLL_ACCUMULATE",
    signature: "DS_HLL_ACCUMULATE(expr[, log_k[, tgt_type]]) -> VARBINARY",
    description:
      "Collects the values of a group in a DataSketches HyperLogLog sketch that can be stored and merged.",
    example: "SELECT DS_HLL_ACCUMULATE(id) FROM orders;",
    snippet: "DS_HLL_ACCUMULATE($1)$0",
  },
  {
    name: "DS_HLL_COMBINE",
    signature: "DS_HLL_COMBINE(sketch) -> VARBINARY",
    description: "Merges the DataSketches HyperLogLog sketches of a group into one.",
    example: "SELECT DS_HLL_COMBINE(visitors) FROM daily_sketches;",
    snippet: "DS_HLL_COMBINE($1)$0",
  },
  {
    name: "DS_HLL_COUNT_DISTINCT",
    signature: "DS_HLL_COUNT_DISTINCT(expr[, log_k[, tgt_type]]) -> BIGINT",
    description: "Estimates the number of distinct values with a DataSketches HyperLogLog sketch.",
    example: "SELECT DS_HLL_COUNT_DISTINCT(id) FROM orders;",
    snippet: "DS_HLL_COUNT_DISTINCT($1)$0",
  },
  {
    name: "DS_HLL_ESTIMATE",
    signature: "DS_HLL_ESTIMATE(sketch) -> BIGINT",
    description:
      "Estimates the number of distinct values in the DataSketches HyperLogLog sketches of a group.",
    example: "SELECT DS_HLL_ESTIMATE(visitors) FROM daily_sketches;",
    snippet: "DS_HLL_ESTIMATE($1)$0",
  },
  {
    name: "DS_THETA_COUNT_DISTINCT",
    signature: "DS_THETA_COUNT_DISTINCT(expr) -> BIGINT",
    description: "Estimates the number of distinct values with a DataSketches Theta sketch.",
    example: "SELECT DS_THETA_COUNT_DISTINCT(id) FROM orders;",
    snippet: "DS_THETA_COUNT_DISTINCT($1)$0",
  },
  {
    name: "GROUP_CONCAT",
    signature: "GROUP_CONCAT([DISTINCT] expr [ORDER BY key] [SEPARATOR str]) -> VARCHAR",
    description:
      "Joins a group's values without NULLs, by default with commas, and cuts the text at group_concat_max_len (1024 unless set).",
    example: "SELECT GROUP_CONCAT(region SEPARATOR '; ') FROM orders;",
    snippet: "GROUP_CONCAT($1)$0",
  },
  {
    name: "GROUPING",
    signature: "GROUPING(column) -> BIGINT",
    description:
      "Returns 1 in a row that totals over the column, as ROLLUP and CUBE add them, and 0 in a row grouped by it.",
    example: "SELECT region, GROUPING(region), SUM(total) FROM orders GROUP BY ROLLUP (region);",
    snippet: "GROUPING($1)$0",
  },
  {
    name: "GROUPING_ID",
    signature: "GROUPING_ID(column, ...) -> BIGINT",
    description:
      "Returns a number with one bit for each column, set when the row totals over that column.",
    example: "SELECT GROUPING_ID(region, id), SUM(total) FROM orders GROUP BY ROLLUP (region, id);",
    snippet: "GROUPING_ID($1)$0",
  },
  {
    name: "HLL_RAW_AGG",
    signature: "HLL_RAW_AGG(hll) -> HLL",
    description: "Merges the HLL sketches of a group into one sketch. Another name for HLL_UNION.",
    example: "SELECT HLL_RAW_AGG(visitors) FROM daily_visits;",
    snippet: "HLL_RAW_AGG($1)$0",
  },
  {
    name: "HLL_UNION",
    signature: "HLL_UNION(hll) -> HLL",
    description: "Merges the HLL sketches of a group into one sketch.",
    example: "SELECT HLL_UNION(visitors) FROM daily_visits;",
    snippet: "HLL_UNION($1)$0",
  },
  {
    name: "HLL_UNION_AGG",
    signature: "HLL_UNION_AGG(hll) -> BIGINT",
    description:
      "Merges the HLL sketches of a group and returns the estimated number of distinct values.",
    example: "SELECT HLL_UNION_AGG(visitors) FROM daily_visits;",
    snippet: "HLL_UNION_AGG($1)$0",
  },
  {
    name: "MANN_WHITNEY_U_TEST",
    signature:
      "MANN_WHITNEY_U_TEST(sample_data, sample_treatment[, alternative[, continuity_correction]]) -> JSON",
    description:
      "Tests by ranks whether two samples, told apart by a boolean, differ. It returns the statistic and the p-value.",
    example: "SELECT MANN_WHITNEY_U_TEST(total, region = 'north') FROM orders;",
    snippet: "MANN_WHITNEY_U_TEST($1, $2)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expr) -> ANY",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example: "SELECT MAX(total) FROM orders;",
    snippet: "MAX($1)$0",
  },
  {
    name: "MAX_BY",
    signature: "MAX_BY(x, y) -> ANY",
    description: "Returns x from the row in which y is largest.",
    example: "SELECT MAX_BY(region, total) FROM orders;",
    snippet: "MAX_BY($1, $2)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expr) -> ANY",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example: "SELECT MIN(total) FROM orders;",
    snippet: "MIN($1)$0",
  },
  {
    name: "MIN_BY",
    signature: "MIN_BY(x, y) -> ANY",
    description: "Returns x from the row in which y is smallest.",
    example: "SELECT MIN_BY(region, total) FROM orders;",
    snippet: "MIN_BY($1, $2)$0",
  },
  {
    name: "MIN_N",
    signature: "MIN_N(expr, n) -> ARRAY",
    description: "Returns the n smallest values of a group as an array, ignoring NULLs.",
    example: "SELECT MIN_N(total, 3) FROM orders;",
    snippet: "MIN_N($1, $2)$0",
    docPath: "aggregate-functions/min_n_max_n",
  },
  {
    name: "MAX_N",
    signature: "MAX_N(expr, n) -> ARRAY",
    description: "Returns the n largest values of a group as an array, ignoring NULLs.",
    example: "SELECT MAX_N(total, 3) FROM orders;",
    snippet: "MAX_N($1, $2)$0",
    docPath: "aggregate-functions/min_n_max_n",
  },
  {
    name: "MULTI_DISTINCT_COUNT",
    signature: "MULTI_DISTINCT_COUNT(expr) -> BIGINT",
    description: "Counts the distinct values of a group exactly, like COUNT(DISTINCT expr).",
    example: "SELECT MULTI_DISTINCT_COUNT(region) FROM orders;",
    snippet: "MULTI_DISTINCT_COUNT($1)$0",
  },
  {
    name: "MULTI_DISTINCT_SUM",
    signature: "MULTI_DISTINCT_SUM(expr) -> NUMERIC",
    description: "Adds up the distinct values of a group, like SUM(DISTINCT expr).",
    example: "SELECT MULTI_DISTINCT_SUM(total) FROM orders;",
    snippet: "MULTI_DISTINCT_SUM($1)$0",
  },
  {
    name: "PERCENTILE_APPROX",
    signature: "PERCENTILE_APPROX(expr, p[, compression]) -> DOUBLE",
    description: "Estimates the value at a fraction p from 0 to 1 of the sorted group.",
    example: "SELECT PERCENTILE_APPROX(total, 0.95) FROM orders;",
    snippet: "PERCENTILE_APPROX($1, $2)$0",
  },
  {
    name: "PERCENTILE_APPROX_WEIGHT",
    signature: "PERCENTILE_APPROX_WEIGHTED(expr, weight, p[, compression]) -> DOUBLE",
    description:
      "Estimates a percentile of weighted values. It is called as PERCENTILE_APPROX_WEIGHTED.",
    example: "SELECT PERCENTILE_APPROX_WEIGHTED(total, quantity, 0.5) FROM orders;",
    snippet: "PERCENTILE_APPROX_WEIGHTED($1, $2, $3)$0",
  },
  {
    name: "PERCENTILE_CONT",
    signature: "PERCENTILE_CONT(expr, percentile) -> ANY",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, interpolating between neighbors.",
    example: "SELECT PERCENTILE_CONT(total, 0.5) FROM orders;",
    snippet: "PERCENTILE_CONT($1, $2)$0",
  },
  {
    name: "PERCENTILE_DISC",
    signature: "PERCENTILE_DISC(expr, percentile) -> ANY",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, or the larger neighbor when that falls between two.",
    example: "SELECT PERCENTILE_DISC(total, 0.5) FROM orders;",
    snippet: "PERCENTILE_DISC($1, $2)$0",
  },
  {
    name: "PERCENTILE_DISC_LC",
    signature: "PERCENTILE_DISC_LC(expr, percentile) -> ANY",
    description:
      "Returns the same value as PERCENTILE_DISC, with less memory when there are few distinct values.",
    example: "SELECT PERCENTILE_DISC_LC(total, 0.5) FROM orders;",
    snippet: "PERCENTILE_DISC_LC($1, $2)$0",
  },
  {
    name: "RETENTION",
    signature: "RETENTION(conditions) -> ARRAY<BOOLEAN>",
    description:
      "Tells for each condition of an array whether the group meets both it and the first condition.",
    example: "SELECT RETENTION([day = 1, day = 2]) FROM visits GROUP BY user_id;",
    snippet: "RETENTION($1)$0",
  },
  {
    name: "STD",
    signature: "STD(expr) -> DOUBLE",
    description:
      "Returns the standard deviation of the values, taken as the whole population and not as a sample.",
    example: "SELECT STD(total) FROM orders;",
    snippet: "STD($1)$0",
  },
  {
    name: "STDDEV",
    signature: "STDDEV(expr) -> DOUBLE",
    description:
      "Returns the standard deviation of the values, taken as the whole population and not as a sample.",
    example: "SELECT STDDEV(total) FROM orders;",
    snippet: "STDDEV($1)$0",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP(expr) -> DOUBLE",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example: "SELECT STDDEV_POP(total) FROM orders;",
    snippet: "STDDEV_POP($1)$0",
    docPath: "aggregate-functions/stddev",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP(expr) -> DOUBLE",
    description: "Returns the standard deviation of the values, taken as a sample.",
    example: "SELECT STDDEV_SAMP(total) FROM orders;",
    snippet: "STDDEV_SAMP($1)$0",
  },
  {
    name: "STRING_AGG",
    signature: "STRING_AGG([DISTINCT] expr, delimiter [ORDER BY key]) -> VARCHAR",
    description:
      "Joins a group's texts with the delimiter and without NULLs, and cuts the text at group_concat_max_len (1024 unless set).",
    example: "SELECT STRING_AGG(region, ', ') FROM orders;",
    snippet: "STRING_AGG($1, '$2')$0",
  },
  {
    name: "SUM",
    signature: "SUM([DISTINCT] expr) -> NUMERIC",
    description: "Adds up the values of the group, ignoring NULLs.",
    example: "SELECT SUM(total) FROM orders;",
    snippet: "SUM($1)$0",
  },
  {
    name: "SUM_MAP",
    signature: "SUM_MAP(map) -> MAP",
    description: "Merges the maps of a group into one, adding up the values of equal keys.",
    example: "SELECT SUM_MAP(clicks_by_page) FROM visits;",
    snippet: "SUM_MAP($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP(expr) -> DOUBLE",
    description: "Returns the variance of the values, taken as a sample.",
    example: "SELECT VAR_SAMP(total) FROM orders;",
    snippet: "VAR_SAMP($1)$0",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE(expr) -> DOUBLE",
    description:
      "Returns the variance of the values, taken as the whole population and not as a sample.",
    example: "SELECT VARIANCE(total) FROM orders;",
    snippet: "VARIANCE($1)$0",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP(expr) -> DOUBLE",
    description: "Returns the variance of the values, taken as the whole population.",
    example: "SELECT VAR_POP(total) FROM orders;",
    snippet: "VAR_POP($1)$0",
    docPath: "aggregate-functions/variance",
  },
  {
    name: "WINDOW_FUNNEL",
    signature: "WINDOW_FUNNEL(window, time, mode, conditions) -> BIGINT",
    description:
      "Counts how many steps of a chain of events happened in order within the time window.",
    example: "SELECT WINDOW_FUNNEL(1800, ts, 0, [kind = 'view', kind = 'buy']) FROM events;",
    snippet: "WINDOW_FUNNEL($1, $2, $3, $4)$0",
  },
  {
    name: "NDV",
    signature: "NDV(expr) -> BIGINT",
    description: "Estimates the number of distinct values. An alias of APPROX_COUNT_DISTINCT.",
    example: "SELECT NDV(region) FROM orders;",
    snippet: "NDV($1)$0",
    docPath: "aggregate-functions/approx_count_distinct",
  },
];
