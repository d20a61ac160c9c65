/** The conditional functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the PostgreSQL expressions that choose between values or replace them, with CASE
 * written as a keyword form and the others as calls. Three examples bring their own rows through
 * VALUES under the alias orders, so they run without an existing table. With the totals 10, 20 and
 * 60, the CASE example gives small, large and large, since only 10 fails the test total > 15.
 * GREATEST(3, 7, 5) gives 7 and LEAST gives 3; both return NULL only when all arguments are NULL.
 * The snippets for the open-ended argument lists offer two stops to start with.
 */
export const conditionalFunctions: readonly FunctionEntry[] = [
  {
    name: "CASE",
    signature: "CASE WHEN condition THEN result [WHEN ...] [ELSE default] END -> same as result",
    description:
      "Returns the result of the first condition that is true, otherwise the ELSE value or NULL.",
    example:
      "SELECT CASE WHEN total > 15 THEN 'large' ELSE 'small' END FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "CASE WHEN $1 THEN $2 ELSE $3 END$0",
  },
  {
    name: "COALESCE",
    signature: "COALESCE(expr1, expr2, ...) -> same as input",
    description: "Returns the first argument that is not NULL.",
    example:
      "SELECT COALESCE(region, 'unknown') FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "COALESCE($1, $2)$0",
  },
  {
    name: "NULLIF",
    signature: "NULLIF(expr1, expr2) -> same as input",
    description: "Returns NULL when the two arguments are equal, otherwise the first.",
    example:
      "SELECT NULLIF(total, 0) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "NULLIF($1, $2)$0",
  },
  {
    name: "GREATEST",
    signature: "GREATEST(expr1, expr2, ...) -> same as input",
    description: "Returns the largest of its arguments, ignoring NULLs.",
    example: "SELECT GREATEST(3, 7, 5)",
    snippet: "GREATEST($1, $2)$0",
  },
  {
    name: "LEAST",
    signature: "LEAST(expr1, expr2, ...) -> same as input",
    description: "Returns the smallest of its arguments, ignoring NULLs.",
    example: "SELECT LEAST(3, 7, 5)",
    snippet: "LEAST($1, $2)$0",
  },
];
