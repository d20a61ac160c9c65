/** The conditional functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

/**
 * The entries differ mainly in how they treat NULL. In the CASE and IFF examples a NULL total
 * makes total > 15 NULL rather than true, so both give 'small'. The DECODE example gives 2 for
 * 'south' and falls through to the default 0 for 'west' or for NULL, as no search value there is
 * NULL; its snippet offers one search and result pair, with $4 as the default. NULLIF works the
 * other way round from IFNULL: NULLIF(total, 0) turns 0 into NULL, which keeps a division by it
 * from failing. CASE is an expression without an argument list, so its snippet has no parentheses.
 */
export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "CASE WHEN condition THEN result [WHEN ...] [ELSE default] END -> same as result",
    description:
      "Returns the result of the first condition that is true, otherwise the ELSE value or NULL.",
    example: "SELECT CASE WHEN total > 15 THEN 'large' ELSE 'small' END FROM orders",
    snippet: "CASE WHEN $1 THEN $2 ELSE $3 END$0",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(expr1, expr2, ...) -> same as input",
    description: "Returns the first argument that is not NULL.",
    example: "SELECT COALESCE(region, 'unknown') FROM orders",
    snippet: "COALESCE($1, $2)$0",
  },
  {
    name: "DECODE",
    signature: "DECODE(expr, search, result[, search, result ...][, default]) -> same as result",
    description:
      "Returns the result that follows the first search value equal to the expression, otherwise the default or NULL. Unlike in CASE, NULL matches NULL.",
    example: "SELECT DECODE(region, 'north', 1, 'south', 2, 0) FROM orders",
    snippet: "DECODE($1, $2, $3, $4)$0",
  },
  {
    name: "IFF",
    signature: "IFF(condition, expr_true, expr_false) -> same as expr_true or expr_false",
    description:
      "Returns the second argument when the condition is true, and the third when it is false or NULL.",
    example: "SELECT IFF(total > 15, 'large', 'small') FROM orders",
    snippet: "IFF($1, $2, $3)$0",
  },
  {
    name: "IFNULL",
    signature: "IFNULL(expr, fallback) -> same as input",
    description: "Returns the first argument, or the fallback when that is NULL.",
    example: "SELECT IFNULL(region, 'unknown') FROM orders",
    snippet: "IFNULL($1, $2)$0",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expr1, expr2) -> same as input or NULL",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example: "SELECT NULLIF(total, 0) FROM orders",
    snippet: "NULLIF($1, $2)$0",
  },
  {
    name: "NVL",
    signature: "NVL(expr, fallback) -> same as input",
    description: "Returns the first argument, or the fallback when that is NULL.",
    example: "SELECT NVL(region, 'unknown') FROM orders",
    snippet: "NVL($1, $2)$0",
  },
  {
    name: "NVL2",
    signature: "NVL2(expr, expr_not_null, expr_null) -> same as expr_not_null or expr_null",
    description: "Returns the second argument when the first is not NULL, otherwise the third.",
    example: "SELECT NVL2(region, 'known', 'unknown') FROM orders",
    snippet: "NVL2($1, $2, $3)$0",
  },
  {
    name: "ZEROIFNULL",
    signature: "ZEROIFNULL(expr) -> NUMBER | FLOAT",
    description: "Returns the number, or 0 when it is NULL.",
    example: "SELECT ZEROIFNULL(total) FROM orders",
    snippet: "ZEROIFNULL($1)$0",
  },
];
