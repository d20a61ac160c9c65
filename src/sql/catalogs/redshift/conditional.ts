/** The conditional functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Holds the functions that choose between values, as data with display text and a fill-in snippet.
 * CASE stands among them although it takes no argument list, so its snippet must bring its own
 * END, with $0 after it. The DECODE snippet offers one search and result pair plus a default as
 * $4, while its example has two pairs: 'south' passes over 'north', matches the second pair and
 * gives 2, and a region matching neither gives the final 0. COALESCE and NVL share a docPath, as
 * do GREATEST and LEAST, so a changed page name must be corrected in both entries. NVL2 has no
 * docPath.
 */
export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "CASE WHEN condition THEN result [...] [ELSE else_result] END -> ANY",
    description:
      "Returns the result of the first condition that is true, otherwise the ELSE value or NULL.",
    example: "SELECT CASE WHEN total > 15 THEN 'large' ELSE 'small' END FROM orders",
    snippet: "CASE WHEN $1 THEN $2 ELSE $3 END$0",
    docPath: "r_CASE_function",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(expression1, expression2, ...) -> ANY",
    description: "Returns the first argument that is not NULL.",
    example: "SELECT COALESCE(region, 'unknown') FROM orders",
    snippet: "COALESCE($1, $2)$0",
    docPath: "r_NVL_function",
  },
  {
    name: "DECODE",
    signature: "DECODE(expression, search, result[, search, result ...][, default]) -> ANY",
    description:
      "Returns the result that follows the first search value equal to the expression, otherwise the default or NULL. Unlike in CASE, NULL matches NULL.",
    example: "SELECT DECODE(region, 'north', 1, 'south', 2, 0) FROM orders",
    snippet: "DECODE($1, $2, $3, $4)$0",
    docPath: "r_DECODE_expression",
  },
  {
    name: "GREATEST",
    signature: "GREATEST(expression1, expression2, ...) -> ANY",
    description: "Returns the largest of its arguments, ignoring NULLs.",
    example: "SELECT GREATEST(3, 7, 5)",
    snippet: "GREATEST($1, $2)$0",
    docPath: "r_GREATEST_LEAST",
  },
  {
    name: "LEAST",
    signature: "LEAST(expression1, expression2, ...) -> ANY",
    description: "Returns the smallest of its arguments, ignoring NULLs.",
    example: "SELECT LEAST(3, 7, 5)",
    snippet: "LEAST($1, $2)$0",
    docPath: "r_GREATEST_LEAST",
  },
  {
    name: "NVL",
    signature: "NVL(expression1, expression2, ...) -> ANY",
    description: "Returns the first argument that is not NULL. Another name for COALESCE.",
    example: "SELECT NVL(region, 'unknown') FROM orders",
    snippet: "NVL($1, $2)$0",
    docPath: "r_NVL_function",
  },
  {
    name: "NVL2",
    signature: "NVL2(expression, expr_not_null, expr_null) -> ANY",
    description: "Returns the second argument when the first is not NULL, otherwise the third.",
    example: "SELECT NVL2(region, 'known', 'unknown') FROM orders",
    snippet: "NVL2($1, $2, $3)$0",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expression1, expression2) -> ANY",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example: "SELECT NULLIF(total, 0) FROM orders",
    snippet: "NULLIF($1, $2)$0",
    docPath: "r_NULLIF_function",
  },
];
