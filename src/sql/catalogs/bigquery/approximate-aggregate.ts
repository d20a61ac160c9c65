/** The approximate aggregate functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Holds plain data, one record per function in alphabetical order, with no logic of its own. In
 * the snippets $1, $2 and $3 are the tab stops for the arguments in the order of the signature,
 * and $0 after the closing parenthesis is where the cursor ends. The examples read from a table
 * and give estimates, so they carry no result comment. The number in APPROX_QUANTILES counts parts
 * and not boundaries: with 4 the array has 5 elements, the minimum, three inner cuts and the
 * maximum.
 */
export const approximateAggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "APPROX_COUNT_DISTINCT",
    signature: "APPROX_COUNT_DISTINCT(expr) -> INT64",
    description:
      "Estimates the number of distinct values, with far less memory than an exact count.",
    example: "SELECT APPROX_COUNT_DISTINCT(region) FROM orders",
    snippet: "APPROX_COUNT_DISTINCT($1)$0",
  },
  {
    name: "APPROX_QUANTILES",
    signature: "APPROX_QUANTILES(expression, number) -> ARRAY<T>",
    description:
      "Estimates the boundaries that cut the values into the given number of equal parts, from the minimum to the maximum.",
    example: "SELECT APPROX_QUANTILES(total, 4) FROM orders",
    snippet: "APPROX_QUANTILES($1, $2)$0",
  },
  {
    name: "APPROX_TOP_COUNT",
    signature: "APPROX_TOP_COUNT(expression, number) -> ARRAY<STRUCT<value T, count INT64>>",
    description:
      "Estimates the given number of most frequent values and returns them with their counts.",
    example: "SELECT APPROX_TOP_COUNT(region, 3) FROM orders",
    snippet: "APPROX_TOP_COUNT($1, $2)$0",
  },
  {
    name: "APPROX_TOP_SUM",
    signature: "APPROX_TOP_SUM(expression, weight, number) -> ARRAY<STRUCT<value T, sum W>>",
    description:
      "Estimates the given number of values with the largest sums of weights and returns them with these sums, which have the type W of the weights.",
    example: "SELECT APPROX_TOP_SUM(region, quantity, 3) FROM orders",
    snippet: "APPROX_TOP_SUM($1, $2, $3)$0",
  },
];
