/** The condition functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the expressions that choose between values, with NULL handling as the point where they
 * differ. A NULL condition makes IF take its third argument, while NULLIF goes the other way and
 * produces NULL: a total of 0 becomes NULL and a total of 7 stays 7. CASE is keyword syntax and
 * not a call, so its snippet spells out one WHEN branch with ELSE and END, and it alone sets
 * `docPath`, a field the type must therefore allow to be absent.
 */
export const conditionFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "CASE WHEN condition THEN result [ELSE default] END -> ANY",
    description:
      "Returns the result of the first condition that is true, otherwise the ELSE value or NULL.",
    example: "SELECT CASE WHEN total > 15 THEN 'large' ELSE 'small' END FROM orders;",
    snippet: "CASE WHEN $1 THEN $2 ELSE $3 END$0",
    docPath: "condition-functions/case_when",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(expr1, expr2, ...) -> ANY",
    description: "Returns the first argument that is not NULL.",
    example: "SELECT COALESCE(region, 'unknown') FROM orders;",
    snippet: "COALESCE($1, $2)$0",
  },
  {
    name: "IF",
    signature: "IF(condition, expr_true, expr_false) -> ANY",
    description:
      "Returns the second argument when the condition is true, and the third when it is false or NULL.",
    example: "SELECT IF(total > 15, 'large', 'small') FROM orders;",
    snippet: "IF($1, $2, $3)$0",
  },
  {
    name: "IFNULL",
    signature: "IFNULL(expr, fallback) -> ANY",
    description: "Returns the first argument, or the fallback when that is NULL.",
    example: "SELECT IFNULL(region, 'unknown') FROM orders;",
    snippet: "IFNULL($1, $2)$0",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expr1, expr2) -> ANY",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example: "SELECT NULLIF(total, 0) FROM orders;",
    snippet: "NULLIF($1, $2)$0",
  },
];
