/** The statistical aggregate functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for correlation, covariance, variance and standard deviation.
 * The functions differ mainly in the divisor: the population forms divide by the number of values
 * n, the sample forms by n - 1. For 2, 4 and 6 the squared distances from the mean add up to 8, so
 * VAR_POP is 8 / 3, about 2.67, VAR_SAMP is 8 / 2 = 4 and STDDEV_SAMP is 2. A single value
 * therefore has a population variance of 0 but a sample variance of NULL. STDDEV and VARIANCE are
 * the sample forms under shorter names, so their descriptions must stay in step with STDDEV_SAMP
 * and VAR_SAMP.
 */
export const statisticalAggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "CORR",
    signature: "CORR(Y, X) -> FLOAT64",
    description: "Returns the Pearson correlation of the pairs of numbers, from -1 to 1.",
    example: "SELECT CORR(total, id) FROM orders",
    snippet: "CORR($1, $2)$0",
  },
  {
    name: "COVAR_POP",
    signature: "COVAR_POP(Y, X) -> FLOAT64",
    description: "Returns the population covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_POP(total, id) FROM orders",
    snippet: "COVAR_POP($1, $2)$0",
  },
  {
    name: "COVAR_SAMP",
    signature: "COVAR_SAMP(Y, X) -> FLOAT64",
    description: "Returns the sample covariance of the pairs in which neither number is NULL.",
    example: "SELECT COVAR_SAMP(total, id) FROM orders",
    snippet: "COVAR_SAMP($1, $2)$0",
  },
  {
    name: "STDDEV",
    signature: "STDDEV(expr) -> FLOAT64",
    description:
      "Returns the standard deviation of the values, taken as a sample like STDDEV_SAMP.",
    example: "SELECT STDDEV(total) FROM orders",
    snippet: "STDDEV($1)$0",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP(expr) -> FLOAT64",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example: "SELECT STDDEV_POP(total) FROM orders",
    snippet: "STDDEV_POP($1)$0",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP(expr) -> FLOAT64",
    description: "Returns the standard deviation of the values, taken as a sample.",
    example: "SELECT STDDEV_SAMP(total) FROM orders",
    snippet: "STDDEV_SAMP($1)$0",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP(expr) -> FLOAT64",
    description: "Returns the variance of the values, taken as the whole population.",
    example: "SELECT VAR_POP(total) FROM orders",
    snippet: "VAR_POP($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP(expr) -> FLOAT64",
    description: "Returns the variance of the values, taken as a sample.",
    example: "SELECT VAR_SAMP(total) FROM orders",
    snippet: "VAR_SAMP($1)$0",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE(expr) -> FLOAT64",
    description: "Returns the variance of the values, taken as a sample like VAR_SAMP.",
    example: "SELECT VARIANCE(total) FROM orders",
    snippet: "VARIANCE($1)$0",
  },
];
