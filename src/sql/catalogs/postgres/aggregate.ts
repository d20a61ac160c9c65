/** The aggregate functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Read-only data table of PostgreSQL aggregates, whose examples all read the same three inline
 * rows and so run without an existing table. With totals 10, 20 and 60, SUM gives 90, AVG 30,
 * VAR_POP about 466.67 (1400 / 3) and VAR_SAMP 700 (1400 / 2). Two-argument statistics take y
 * before x: REGR_SLOPE(total, id) is 50 / 2 = 25 and the intercept 30 - 25 * 2 = -20, so swapping
 * the arguments changes both. Ordered-set aggregates such as PERCENTILE_CONT and MODE take their
 * input in WITHIN GROUP, so their snippets put a placeholder after ORDER BY.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "ANY_VALUE",
    signature: "ANY_VALUE(expr) -> same as input",
    description: "Returns the value from an arbitrary row of the group.",
    example:
      "SELECT ANY_VALUE(region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ANY_VALUE($1)$0",
  },
  {
    name: "BIT_AND",
    signature: "BIT_AND(expr) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in all of them.",
    example:
      "SELECT BIT_AND(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_AND($1)$0",
  },
  {
    name: "BIT_OR",
    signature: "BIT_OR(expr) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in any of them.",
    example:
      "SELECT BIT_OR(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_OR($1)$0",
  },
  {
    name: "BIT_XOR",
    signature: "BIT_XOR(expr) -> same as input",
    description:
      "Combines the integers of a group bit by bit, keeping the bits that are set in an odd number of them.",
    example:
      "SELECT BIT_XOR(id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BIT_XOR($1)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expr) -> same as input",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example:
      "SELECT MAX(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MAX($1)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expr) -> same as input",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example:
      "SELECT MIN(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MIN($1)$0",
  },
  {
    name: "ARRAY_AGG",
    signature: "ARRAY_AGG(expr) -> anyarray",
    description: "Collects the values of a group into an array.",
    example:
      "SELECT ARRAY_AGG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ARRAY_AGG($1)$0",
  },
  {
    name: "AVG",
    signature: "AVG(expr) -> numeric | double precision",
    description: "Returns the arithmetic mean of the values that are not NULL.",
    example:
      "SELECT AVG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "AVG($1)$0",
  },
  {
    name: "STDDEV",
    signature: "STDDEV(expr) -> numeric | double precision",
    description:
      "Returns the standard deviation of the values, taken as a sample like STDDEV_SAMP.",
    example:
      "SELECT STDDEV(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV($1)$0",
  },
  {
    name: "STDDEV_POP",
    signature: "STDDEV_POP(expr) -> numeric | double precision",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example:
      "SELECT STDDEV_POP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV_POP($1)$0",
  },
  {
    name: "STDDEV_SAMP",
    signature: "STDDEV_SAMP(expr) -> numeric | double precision",
    description: "Returns the standard deviation of the values, taken as a sample.",
    example:
      "SELECT STDDEV_SAMP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STDDEV_SAMP($1)$0",
  },
  {
    name: "VARIANCE",
    signature: "VARIANCE(expr) -> numeric | double precision",
    description: "Returns the variance of the values, taken as a sample like VAR_SAMP.",
    example:
      "SELECT VARIANCE(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VARIANCE($1)$0",
  },
  {
    name: "VAR_POP",
    signature: "VAR_POP(expr) -> numeric | double precision",
    description: "Returns the variance of the values, taken as the whole population.",
    example:
      "SELECT VAR_POP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VAR_POP($1)$0",
  },
  {
    name: "VAR_SAMP",
    signature: "VAR_SAMP(expr) -> numeric | double precision",
    description: "Returns the variance of the values, taken as a sample.",
    example:
      "SELECT VAR_SAMP(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "VAR_SAMP($1)$0",
  },
  {
    name: "SUM",
    signature: "SUM(expr) -> bigint | numeric | double precision",
    description: "Adds up the values of the group, ignoring NULLs.",
    example:
      "SELECT SUM(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "SUM($1)$0",
  },
  {
    name: "BOOL_AND",
    signature: "BOOL_AND(expr) -> boolean",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example:
      "SELECT BOOL_AND(total > 15) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BOOL_AND($1)$0",
  },
  {
    name: "BOOL_OR",
    signature: "BOOL_OR(expr) -> boolean",
    description: "Returns true when at least one value of the group is true, ignoring NULLs.",
    example:
      "SELECT BOOL_OR(total > 15) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "BOOL_OR($1)$0",
  },
  {
    name: "EVERY",
    signature: "EVERY(expr) -> boolean",
    description: "Returns true when every value of the group is true, ignoring NULLs.",
    example:
      "SELECT EVERY(total > 15) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "EVERY($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT(expr) -> bigint",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example:
      "SELECT COUNT(*) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "COUNT($1)$0",
  },
  {
    name: "CORR",
    signature: "CORR(y, x) -> double precision",
    description: "Returns the Pearson correlation of the pairs of numbers, from -1 to 1.",
    example:
      "SELECT CORR(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "CORR($1, $2)$0",
  },
  {
    name: "COVAR_POP",
    signature: "COVAR_POP(y, x) -> double precision",
    description: "Returns the population covariance of the pairs in which neither number is NULL.",
    example:
      "SELECT COVAR_POP(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "COVAR_POP($1, $2)$0",
  },
  {
    name: "COVAR_SAMP",
    signature: "COVAR_SAMP(y, x) -> double precision",
    description: "Returns the sample covariance of the pairs in which neither number is NULL.",
    example:
      "SELECT COVAR_SAMP(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "COVAR_SAMP($1, $2)$0",
  },
  {
    name: "PERCENTILE_CONT",
    signature: "PERCENTILE_CONT(percentile) WITHIN GROUP (ORDER BY expr) -> double precision",
    description:
      "Returns the value at a fraction from 0 to 1 of the sorted group, interpolating between neighbors.",
    example:
      "SELECT PERCENTILE_CONT(0.5) WITHIN GROUP (ORDER BY total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "PERCENTILE_CONT($1) WITHIN GROUP (ORDER BY $2)$0",
  },
  {
    name: "PERCENTILE_DISC",
    signature: "PERCENTILE_DISC(percentile) WITHIN GROUP (ORDER BY expr) -> same as expr",
    description:
      "Returns the first value of the sorted group at or beyond a fraction from 0 to 1, without interpolating.",
    example:
      "SELECT PERCENTILE_DISC(0.5) WITHIN GROUP (ORDER BY total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "PERCENTILE_DISC($1) WITHIN GROUP (ORDER BY $2)$0",
  },
  {
    name: "MODE",
    signature: "MODE() WITHIN GROUP (ORDER BY expr) -> same as expr",
    description: "Returns the most frequent value of the group.",
    example:
      "SELECT MODE() WITHIN GROUP (ORDER BY region) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "MODE() WITHIN GROUP (ORDER BY $1)$0",
  },
  {
    name: "STRING_AGG",
    signature: "STRING_AGG(expr, separator) -> text",
    description:
      "Joins the texts of a group into one, with the separator between them and without NULLs.",
    example:
      "SELECT STRING_AGG(region, ', ') FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "STRING_AGG($1, '$2')$0",
  },
  {
    name: "JSON_AGG",
    signature: "JSON_AGG(expr) -> json",
    description: "Collects the values of a group into a JSON array, NULLs included.",
    example:
      "SELECT JSON_AGG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_AGG($1)$0",
  },
  {
    name: "JSONB_AGG",
    signature: "JSONB_AGG(expr) -> jsonb",
    description: "Collects the values of a group into a JSON array, NULLs included.",
    example:
      "SELECT JSONB_AGG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_AGG($1)$0",
  },
  {
    name: "JSON_AGG_STRICT",
    signature: "JSON_AGG_STRICT(expr) -> json",
    description: "Collects the values of a group into a JSON array, leaving out NULLs.",
    example:
      "SELECT JSON_AGG_STRICT(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_AGG_STRICT($1)$0",
  },
  {
    name: "JSONB_AGG_STRICT",
    signature: "JSONB_AGG_STRICT(expr) -> jsonb",
    description: "Collects the values of a group into a JSON array, leaving out NULLs.",
    example:
      "SELECT JSONB_AGG_STRICT(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_AGG_STRICT($1)$0",
  },
  {
    name: "JSON_OBJECT_AGG",
    signature: "JSON_OBJECT_AGG(key, value) -> json",
    description:
      "Collects the keys and values of a group into one JSON object, which keeps repeated keys.",
    example:
      "SELECT JSON_OBJECT_AGG(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_OBJECT_AGG($1, $2)$0",
  },
  {
    name: "JSONB_OBJECT_AGG",
    signature: "JSONB_OBJECT_AGG(key, value) -> jsonb",
    description:
      "Collects the keys and values of a group into one JSON object, in which the last value of a repeated key wins.",
    example:
      "SELECT JSONB_OBJECT_AGG(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_OBJECT_AGG($1, $2)$0",
  },
  {
    name: "JSON_OBJECT_AGG_STRICT",
    signature: "JSON_OBJECT_AGG_STRICT(key, value) -> json",
    description:
      "Collects the keys and values of a group into one json object, leaving out pairs whose value is NULL.",
    example:
      "SELECT JSON_OBJECT_AGG_STRICT(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_OBJECT_AGG_STRICT($1, $2)$0",
  },
  {
    name: "JSONB_OBJECT_AGG_STRICT",
    signature: "JSONB_OBJECT_AGG_STRICT(key, value) -> jsonb",
    description:
      "Collects the keys and values of a group into one jsonb object, leaving out pairs whose value is NULL.",
    example:
      "SELECT JSONB_OBJECT_AGG_STRICT(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_OBJECT_AGG_STRICT($1, $2)$0",
  },
  {
    name: "JSON_OBJECT_AGG_UNIQUE",
    signature: "JSON_OBJECT_AGG_UNIQUE(key, value) -> json",
    description:
      "Collects the keys and values of a group into one json object and fails on a repeated key.",
    example:
      "SELECT JSON_OBJECT_AGG_UNIQUE(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_OBJECT_AGG_UNIQUE($1, $2)$0",
  },
  {
    name: "JSONB_OBJECT_AGG_UNIQUE",
    signature: "JSONB_OBJECT_AGG_UNIQUE(key, value) -> jsonb",
    description:
      "Collects the keys and values of a group into one jsonb object and fails on a repeated key.",
    example:
      "SELECT JSONB_OBJECT_AGG_UNIQUE(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_OBJECT_AGG_UNIQUE($1, $2)$0",
  },
  {
    name: "JSON_OBJECT_AGG_UNIQUE_STRICT",
    signature: "JSON_OBJECT_AGG_UNIQUE_STRICT(key, value) -> json",
    description:
      "Collects the pairs whose value is not NULL into one json object and fails on a repeated key.",
    example:
      "SELECT JSON_OBJECT_AGG_UNIQUE_STRICT(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_OBJECT_AGG_UNIQUE_STRICT($1, $2)$0",
  },
  {
    name: "JSONB_OBJECT_AGG_UNIQUE_STRICT",
    signature: "JSONB_OBJECT_AGG_UNIQUE_STRICT(key, value) -> jsonb",
    description:
      "Collects the pairs whose value is not NULL into one jsonb object and fails on a repeated key.",
    example:
      "SELECT JSONB_OBJECT_AGG_UNIQUE_STRICT(id, total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSONB_OBJECT_AGG_UNIQUE_STRICT($1, $2)$0",
  },
  {
    name: "JSON_ARRAYAGG",
    signature: "JSON_ARRAYAGG(expr [ORDER BY sort_key]) -> json",
    description:
      "Collects the values of a group into a JSON array, leaving out NULLs unless NULL ON NULL is given.",
    example:
      "SELECT JSON_ARRAYAGG(total ORDER BY id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_ARRAYAGG($1)$0",
  },
  {
    name: "JSON_OBJECTAGG",
    signature: "JSON_OBJECTAGG(key VALUE value) -> json",
    description:
      "Collects the keys and values of a group into a JSON object, in the syntax of the SQL standard.",
    example:
      "SELECT JSON_OBJECTAGG(id VALUE total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "JSON_OBJECTAGG($1 VALUE $2)$0",
  },
  {
    name: "RANGE_AGG",
    signature: "RANGE_AGG(range) -> anymultirange",
    description: "Returns the union of the ranges of a group.",
    example:
      "SELECT RANGE_AGG(INT4RANGE(id, total)) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "RANGE_AGG($1)$0",
  },
  {
    name: "RANGE_INTERSECT_AGG",
    signature: "RANGE_INTERSECT_AGG(range) -> same as input",
    description: "Returns the stretch that all ranges of a group have in common.",
    example:
      "SELECT RANGE_INTERSECT_AGG(INT4RANGE(id, total)) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "RANGE_INTERSECT_AGG($1)$0",
  },
  {
    name: "REGR_AVGX",
    signature: "REGR_AVGX(y, x) -> double precision",
    description: "Returns the mean of x over the rows in which neither number is NULL.",
    example:
      "SELECT REGR_AVGX(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_AVGX($1, $2)$0",
  },
  {
    name: "REGR_AVGY",
    signature: "REGR_AVGY(y, x) -> double precision",
    description: "Returns the mean of y over the rows in which neither number is NULL.",
    example:
      "SELECT REGR_AVGY(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_AVGY($1, $2)$0",
  },
  {
    name: "REGR_COUNT",
    signature: "REGR_COUNT(y, x) -> bigint",
    description: "Counts the rows in which neither number is NULL.",
    example:
      "SELECT REGR_COUNT(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_COUNT($1, $2)$0",
  },
  {
    name: "REGR_INTERCEPT",
    signature: "REGR_INTERCEPT(y, x) -> double precision",
    description: "Fits a least-squares line through the points and returns its y where x is 0.",
    example:
      "SELECT REGR_INTERCEPT(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_INTERCEPT($1, $2)$0",
  },
  {
    name: "REGR_SLOPE",
    signature: "REGR_SLOPE(y, x) -> double precision",
    description: "Fits a least-squares line through the points and returns its slope.",
    example:
      "SELECT REGR_SLOPE(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_SLOPE($1, $2)$0",
  },
  {
    name: "REGR_R2",
    signature: "REGR_R2(y, x) -> double precision",
    description:
      "Fits a least-squares line through the points and returns the share of the variance of y that it explains.",
    example:
      "SELECT REGR_R2(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_R2($1, $2)$0",
  },
  {
    name: "REGR_SXX",
    signature: "REGR_SXX(y, x) -> double precision",
    description: "Returns the sum of the squared deviations of x from its mean.",
    example:
      "SELECT REGR_SXX(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_SXX($1, $2)$0",
  },
  {
    name: "REGR_SYY",
    signature: "REGR_SYY(y, x) -> double precision",
    description: "Returns the sum of the squared deviations of y from its mean.",
    example:
      "SELECT REGR_SYY(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_SYY($1, $2)$0",
  },
  {
    name: "REGR_SXY",
    signature: "REGR_SXY(y, x) -> double precision",
    description: "Returns the sum of the products of the deviations of x and y from their means.",
    example:
      "SELECT REGR_SXY(total, id) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "REGR_SXY($1, $2)$0",
  },
  {
    name: "XMLAGG",
    signature: "XMLAGG(xml) -> xml",
    description: "Joins the XML values of a group into one.",
    example:
      "SELECT XMLAGG(XMLELEMENT(NAME region, region)) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "XMLAGG($1)$0",
  },
];
