/** The aggregate functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions that reduce a group of rows to one value. No entry sets a `docPath`, so
 * a name must be spelled exactly for its page to be derived: COUNT_BIG leads to
 * "count-big-transact-sql". Similar entries differ in detail: for the values 2, 4 and NULL,
 * COUNT(*) is 3 but COUNT(total) is 2, and VAR divides by n - 1 and gives 2 where VARP divides by
 * n and gives 1. In GROUPING_ID the last column is the lowest bit, so the example yields 0 for
 * detail rows, 1 for a region's subtotal and 3 for the grand total.
 */
export const aggregateFunctions: readonly FunctionEntry[] = [
  {
    name: "AVG",
    signature: "AVG([ALL | DISTINCT] expression) -> numeric",
    description:
      "Returns the arithmetic mean of the values that are not NULL. For integers the fraction is cut off.",
    example: "SELECT AVG(total) FROM orders",
    snippet: "AVG($1)$0",
  },
  {
    name: "COUNT",
    signature: "COUNT({[ALL | DISTINCT] expression} | *) -> int",
    description: "Counts the rows in which the expression is not NULL, or with * all rows.",
    example: "SELECT COUNT(*) FROM orders",
    snippet: "COUNT($1)$0",
  },
  {
    name: "COUNT_BIG",
    signature: "COUNT_BIG({[ALL | DISTINCT] expression} | *) -> bigint",
    description:
      "Counts rows or values like COUNT, with a result that may exceed the range of int.",
    example: "SELECT COUNT_BIG(*) FROM orders",
    snippet: "COUNT_BIG($1)$0",
  },
  {
    name: "MAX",
    signature: "MAX(expression) -> same as expression",
    description: "Returns the largest value of the group, ignoring NULLs.",
    example: "SELECT MAX(total) FROM orders",
    snippet: "MAX($1)$0",
  },
  {
    name: "MIN",
    signature: "MIN(expression) -> same as expression",
    description: "Returns the smallest value of the group, ignoring NULLs.",
    example: "SELECT MIN(total) FROM orders",
    snippet: "MIN($1)$0",
  },
  {
    name: "SUM",
    signature: "SUM([ALL | DISTINCT] expression) -> numeric",
    description:
      "Adds up the values of the group, ignoring NULLs. The sum of int values is an int too, and can overflow.",
    example: "SELECT SUM(total) FROM orders",
    snippet: "SUM($1)$0",
  },
  {
    name: "STDEV",
    signature: "STDEV([ALL | DISTINCT] expression) -> float",
    description: "Returns the standard deviation of the values, taken as a sample.",
    example: "SELECT STDEV(total) FROM orders",
    snippet: "STDEV($1)$0",
  },
  {
    name: "STDEVP",
    signature: "STDEVP([ALL | DISTINCT] expression) -> float",
    description: "Returns the standard deviation of the values, taken as the whole population.",
    example: "SELECT STDEVP(total) FROM orders",
    snippet: "STDEVP($1)$0",
  },
  {
    name: "VAR",
    signature: "VAR([ALL | DISTINCT] expression) -> float",
    description: "Returns the variance of the values, taken as a sample.",
    example: "SELECT VAR(total) FROM orders",
    snippet: "VAR($1)$0",
  },
  {
    name: "VARP",
    signature: "VARP([ALL | DISTINCT] expression) -> float",
    description: "Returns the variance of the values, taken as the whole population.",
    example: "SELECT VARP(total) FROM orders",
    snippet: "VARP($1)$0",
  },
  {
    name: "STRING_AGG",
    signature:
      "STRING_AGG(expression, separator) [WITHIN GROUP (ORDER BY order_expression)] -> varchar or nvarchar",
    description:
      "Joins the texts of a group into one, with the separator between them and without NULLs. The result holds at most 8000 bytes unless the texts have a (max) type.",
    example: "SELECT STRING_AGG(region, ', ') FROM orders",
    snippet: "STRING_AGG($1, '$2')$0",
  },
  {
    name: "CHECKSUM_AGG",
    signature: "CHECKSUM_AGG([ALL | DISTINCT] expression) -> int",
    description:
      "Returns a checksum of the integers of a group, whatever their order, by which changes can be noticed.",
    example: "SELECT CHECKSUM_AGG(id) FROM orders",
    snippet: "CHECKSUM_AGG($1)$0",
  },
  {
    name: "GROUPING",
    signature: "GROUPING(column) -> tinyint",
    description:
      "Returns 1 in a row that totals over the column, as ROLLUP and CUBE add them, and 0 in a row grouped by it.",
    example: "SELECT region, GROUPING(region), SUM(total) FROM orders GROUP BY ROLLUP (region)",
    snippet: "GROUPING($1)$0",
  },
  {
    name: "GROUPING_ID",
    signature: "GROUPING_ID(column, ...) -> int",
    description:
      "Returns a number with one bit for each column, set when the row totals over that column.",
    example: "SELECT GROUPING_ID(region, id), SUM(total) FROM orders GROUP BY ROLLUP (region, id)",
    snippet: "GROUPING_ID($1)$0",
  },
];
