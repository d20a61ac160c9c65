/** The conditional functions of Trino. */
import type { FunctionEntry } from "../format.ts";

/**
 * Covers the Trino expressions that choose a value or put NULL in place of a failure. The test
 * total > 15 sends 15 itself, and a NULL total, to 'small', since only a true condition picks the
 * first result. NULLIF(total, 0) turns 0 into NULL and leaves 7 as 7, which makes it useful for a
 * divisor. TRY guards a whole expression, while TRY_CAST guards one conversion, so 'abc' as
 * INTEGER gives NULL. CASE is syntax rather than a call: its signature has no arrow and its
 * snippet closes with END. The snippets for IF and CASE include the optional last branch.
 */
export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "IF",
    signature: "IF(condition, expr_true[, expr_false]) -> TYPE",
    description:
      "Returns the second argument when the condition is true, otherwise the third, or NULL without one.",
    example: "SELECT IF(total > 15, 'large', 'small') FROM orders",
    snippet: "IF($1, $2, $3)$0",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(value1, value2, ...) -> TYPE",
    description: "Returns the first argument that is not NULL.",
    example: "SELECT COALESCE(region, 'unknown') FROM orders",
    snippet: "COALESCE($1, $2)$0",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expr1, expr2) -> TYPE",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example: "SELECT NULLIF(total, 0) FROM orders",
    snippet: "NULLIF($1, $2)$0",
  },
  {
    name: "TRY",
    signature: "TRY(expression) -> TYPE",
    description:
      "Evaluates an expression and gives NULL in place of errors such as a division by zero or a failed cast.",
    example: "SELECT TRY(total / id) FROM orders",
    snippet: "TRY($1)$0",
  },
  {
    name: "TRY_CAST",
    signature: "TRY_CAST(value AS type) -> type",
    description: "Converts a value to the named type, giving NULL where the value does not fit.",
    example: "SELECT TRY_CAST('abc' AS INTEGER)",
    snippet: "TRY_CAST($1 AS $2)$0",
  },
  {
    name: "CASE",
    signature: "CASE WHEN condition THEN result [WHEN ...] [ELSE result] END",
    description:
      "Returns the result of the first condition that is true, otherwise the ELSE value or NULL.",
    example: "SELECT CASE WHEN total > 15 THEN 'large' ELSE 'small' END FROM orders",
    snippet: "CASE WHEN $1 THEN $2 ELSE $3 END$0",
  },
];
