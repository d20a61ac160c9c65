/** The table functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Collects the StarRocks functions that return rows and so stand in a FROM clause, which is why
 * the examples select from them. GENERATE_SERIES(1, 5) includes its end and gives five rows; its
 * optional step is left out of the snippet. The UNNEST and bitmap examples refer to a column of
 * the table before the comma, and an alias such as t(tag) names the resulting column. With a
 * length of 100, a bitmap of 250 values needs at least three rows from SUBDIVIDE_BITMAP. Four
 * entries set docPath to pages in the array, bitmap and JSON folders, as their documentation is
 * filed by argument type.
 */
export const tableFunctions: readonly FunctionEntry[] = [
  {
    name: "GENERATE_SERIES",
    signature: "GENERATE_SERIES(start, end[, step]) -> TABLE",
    description: "Returns a row for each number from start up to and including end.",
    example: "SELECT * FROM TABLE(GENERATE_SERIES(1, 5));",
    snippet: "GENERATE_SERIES($1, $2)$0",
  },
  {
    name: "FILES",
    signature: "FILES(path_expr[, format][, options]) -> TABLE",
    description:
      "Reads files in remote storage as a table. Path, format and credentials are given as pairs of key and value.",
    example: "SELECT * FROM FILES('path' = 's3://shop/orders.parquet', 'format' = 'parquet');",
    snippet: "FILES('path' = '$1', 'format' = '$2')$0",
  },
  {
    name: "UNNEST",
    signature: "UNNEST(array, ...) -> TABLE",
    description: "In a lateral join, returns a row for each element of an array.",
    example: "SELECT id, tag FROM orders, UNNEST(tags) AS t(tag);",
    snippet: "UNNEST($1)$0",
    docPath: "array-functions/unnest",
  },
  {
    name: "UNNEST_BITMAP",
    signature: "UNNEST_BITMAP(bitmap) -> TABLE",
    description: "In a lateral join, returns a row for each value of a bitmap.",
    example: "SELECT visitor FROM daily_visits, UNNEST_BITMAP(visitors) AS t(visitor);",
    snippet: "UNNEST_BITMAP($1)$0",
    docPath: "bitmap-functions/unnest_bitmap",
  },
  {
    name: "JSON_EACH",
    signature: "JSON_EACH(json) -> TABLE(key, value)",
    description:
      "As a table function in a lateral join, pairs each row with the fields of its JSON object.",
    example: "SELECT e.value FROM events, LATERAL JSON_EACH(payload) AS e;",
    snippet: "JSON_EACH($1)$0",
    docPath: "json-functions/json_each",
  },
  {
    name: "SUBDIVIDE_BITMAP",
    signature: "SUBDIVIDE_BITMAP(bitmap, length) -> TABLE",
    description:
      "Cuts a bitmap into smaller ones of at most length values and returns a row for each.",
    example: "SELECT part FROM daily_visits, SUBDIVIDE_BITMAP(visitors, 100) AS t(part);",
    snippet: "SUBDIVIDE_BITMAP($1, $2)$0",
    docPath: "bitmap-functions/subdivide_bitmap",
  },
];
