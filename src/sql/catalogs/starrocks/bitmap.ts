/** The bitmap functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Holds the catalog data for building, combining, reading and aggregating bitmaps. Many examples
 * are round trips: text becomes a bitmap, an operation runs, and BITMAP_TO_STRING makes the result
 * readable for the trailing comment. Entries whose example reads a table without a conversion work
 * over a group of rows. Similar cuts differ in what their numbers mean: on 1,2,3 SUB_BITMAP with
 * 0, 2 counts positions and gives 1,2, BITMAP_SUBSET_LIMIT with 2, 1 starts at the value 2 and
 * gives 2, and BITMAP_SUBSET_IN_RANGE with 1, 3 stops before 3. INTERSECT_COUNT has a stop for
 * just one filter value; more are typed by hand.
 */
export const bitmapFunctions: readonly FunctionEntry[] = [
  {
    name: "BASE64_TO_BITMAP",
    signature: "BASE64_TO_BITMAP(str) -> BITMAP",
    description: "Restores a bitmap that was serialized and encoded in Base64.",
    example: "SELECT BASE64_TO_BITMAP(BITMAP_TO_BASE64(BITMAP_FROM_STRING('1,2,3')));",
    snippet: "BASE64_TO_BITMAP($1)$0",
  },
  {
    name: "BITMAP_AGG",
    signature: "BITMAP_AGG(expr) -> BITMAP",
    description:
      "Collects the integers of a group into a bitmap, leaving out NULLs and negative ones.",
    example: "SELECT BITMAP_AGG(id) FROM orders;",
    snippet: "BITMAP_AGG($1)$0",
  },
  {
    name: "BITMAP_AND",
    signature: "BITMAP_AND(lhs, rhs) -> BITMAP",
    description: "Returns the values that are in both bitmaps.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_AND(BITMAP_FROM_STRING('1,2,3'), BITMAP_FROM_STRING('3,4'))); -- 3",
    snippet: "BITMAP_AND($1, $2)$0",
  },
  {
    name: "BITMAP_ANDNOT",
    signature: "BITMAP_ANDNOT(lhs, rhs) -> BITMAP",
    description: "Returns the values that are in the first bitmap but not in the second.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_ANDNOT(BITMAP_FROM_STRING('1,2,3'), BITMAP_FROM_STRING('3,4'))); -- 1,2",
    snippet: "BITMAP_ANDNOT($1, $2)$0",
  },
  {
    name: "BITMAP_CONTAINS",
    signature: "BITMAP_CONTAINS(bitmap, value) -> BOOLEAN",
    description: "Tells whether a bitmap holds an integer.",
    example: "SELECT BITMAP_CONTAINS(BITMAP_FROM_STRING('1,2,3'), 2); -- 1",
    snippet: "BITMAP_CONTAINS($1, $2)$0",
  },
  {
    name: "BITMAP_COUNT",
    signature: "BITMAP_COUNT(bitmap) -> BIGINT",
    description: "Returns the number of values in a bitmap.",
    example: "SELECT BITMAP_COUNT(BITMAP_FROM_STRING('1,2,3')); -- 3",
    snippet: "BITMAP_COUNT($1)$0",
  },
  {
    name: "BITMAP_EMPTY",
    signature: "BITMAP_EMPTY() -> BITMAP",
    description: "Returns a bitmap without values.",
    example: "SELECT BITMAP_COUNT(BITMAP_EMPTY()); -- 0",
    snippet: "BITMAP_EMPTY()$0",
  },
  {
    name: "BITMAP_FROM_BINARY",
    signature: "BITMAP_FROM_BINARY(binary) -> BITMAP",
    description: "Restores a bitmap from its serialized bytes.",
    example: "SELECT BITMAP_FROM_BINARY(BITMAP_TO_BINARY(BITMAP_FROM_STRING('1,2,3')));",
    snippet: "BITMAP_FROM_BINARY($1)$0",
  },
  {
    name: "BITMAP_FROM_STRING",
    signature: "BITMAP_FROM_STRING(str) -> BITMAP",
    description:
      "Builds a bitmap from integers between commas, or gives NULL when the text is not such a list.",
    example: "SELECT BITMAP_COUNT(BITMAP_FROM_STRING('1,2,3')); -- 3",
    snippet: "BITMAP_FROM_STRING($1)$0",
  },
  {
    name: "BITMAP_HAS_ANY",
    signature: "BITMAP_HAS_ANY(lhs, rhs) -> BOOLEAN",
    description: "Tells whether two bitmaps have a value in common.",
    example: "SELECT BITMAP_HAS_ANY(BITMAP_FROM_STRING('1,2,3'), BITMAP_FROM_STRING('3,4')); -- 1",
    snippet: "BITMAP_HAS_ANY($1, $2)$0",
  },
  {
    name: "BITMAP_HASH",
    signature: "BITMAP_HASH(expr) -> BITMAP",
    description:
      "Returns a bitmap that holds the 32-bit hash of a value, so that texts can be counted with bitmaps.",
    example: "SELECT BITMAP_COUNT(BITMAP_HASH('hello')); -- 1",
    snippet: "BITMAP_HASH($1)$0",
  },
  {
    name: "BITMAP_HASH64",
    signature: "BITMAP_HASH64(expr) -> BITMAP",
    description:
      "Returns a bitmap that holds the 64-bit hash of a value, so that texts can be counted with bitmaps.",
    example: "SELECT BITMAP_COUNT(BITMAP_HASH64('hello')); -- 1",
    snippet: "BITMAP_HASH64($1)$0",
  },
  {
    name: "BITMAP_INTERSECT",
    signature: "BITMAP_INTERSECT(bitmap) -> BITMAP",
    description: "Returns the values that are in every bitmap of a group.",
    example: "SELECT BITMAP_INTERSECT(visitors) FROM daily_visits;",
    snippet: "BITMAP_INTERSECT($1)$0",
  },
  {
    name: "BITMAP_MAX",
    signature: "BITMAP_MAX(bitmap) -> LARGEINT",
    description: "Returns the largest value in a bitmap, or NULL when it is empty.",
    example: "SELECT BITMAP_MAX(BITMAP_FROM_STRING('1,2,3')); -- 3",
    snippet: "BITMAP_MAX($1)$0",
  },
  {
    name: "BITMAP_MIN",
    signature: "BITMAP_MIN(bitmap) -> LARGEINT",
    description: "Returns the smallest value in a bitmap, or NULL when it is empty.",
    example: "SELECT BITMAP_MIN(BITMAP_FROM_STRING('1,2,3')); -- 1",
    snippet: "BITMAP_MIN($1)$0",
  },
  {
    name: "BITMAP_OR",
    signature: "BITMAP_OR(lhs, rhs) -> BITMAP",
    description: "Returns the values that are in either bitmap.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_OR(BITMAP_FROM_STRING('1,2,3'), BITMAP_FROM_STRING('3,4'))); -- 1,2,3,4",
    snippet: "BITMAP_OR($1, $2)$0",
  },
  {
    name: "BITMAP_REMOVE",
    signature: "BITMAP_REMOVE(bitmap, value) -> BITMAP",
    description: "Returns a bitmap without the given integer.",
    example: "SELECT BITMAP_TO_STRING(BITMAP_REMOVE(BITMAP_FROM_STRING('1,2,3'), 2)); -- 1,3",
    snippet: "BITMAP_REMOVE($1, $2)$0",
  },
  {
    name: "BITMAP_SUBSET_IN_RANGE",
    signature: "BITMAP_SUBSET_IN_RANGE(bitmap, start, end) -> BITMAP",
    description: "Returns the values of a bitmap from start up to but not including end.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_SUBSET_IN_RANGE(BITMAP_FROM_STRING('1,2,3'), 1, 3)); -- 1,2",
    snippet: "BITMAP_SUBSET_IN_RANGE($1, $2, $3)$0",
  },
  {
    name: "BITMAP_SUBSET_LIMIT",
    signature: "BITMAP_SUBSET_LIMIT(bitmap, start, limit) -> BITMAP",
    description: "Returns at most limit values of a bitmap, beginning at the value start.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_SUBSET_LIMIT(BITMAP_FROM_STRING('1,2,3'), 2, 1)); -- 2",
    snippet: "BITMAP_SUBSET_LIMIT($1, $2, $3)$0",
  },
  {
    name: "BITMAP_TO_ARRAY",
    signature: "BITMAP_TO_ARRAY(bitmap) -> ARRAY<BIGINT>",
    description: "Returns the values of a bitmap as an array.",
    example: "SELECT BITMAP_TO_ARRAY(BITMAP_FROM_STRING('1,2,3'));",
    snippet: "BITMAP_TO_ARRAY($1)$0",
  },
  {
    name: "BITMAP_TO_BASE64",
    signature: "BITMAP_TO_BASE64(bitmap) -> VARCHAR",
    description: "Returns the values of a bitmap serialized and encoded in Base64.",
    example: "SELECT BITMAP_TO_BASE64(BITMAP_FROM_STRING('1,2,3'));",
    snippet: "BITMAP_TO_BASE64($1)$0",
  },
  {
    name: "BITMAP_TO_BINARY",
    signature: "BITMAP_TO_BINARY(bitmap) -> VARBINARY",
    description: "Returns the values of a bitmap serialized as bytes.",
    example: "SELECT BITMAP_TO_BINARY(BITMAP_FROM_STRING('1,2,3'));",
    snippet: "BITMAP_TO_BINARY($1)$0",
  },
  {
    name: "BITMAP_TO_STRING",
    signature: "BITMAP_TO_STRING(bitmap) -> VARCHAR",
    description: "Returns the values of a bitmap as a text with commas between them.",
    example: "SELECT BITMAP_TO_STRING(BITMAP_FROM_STRING('1,2,3'));",
    snippet: "BITMAP_TO_STRING($1)$0",
  },
  {
    name: "BITMAP_UNION",
    signature: "BITMAP_UNION(bitmap) -> BITMAP",
    description: "Returns the values that are in any bitmap of a group.",
    example: "SELECT BITMAP_UNION(visitors) FROM daily_visits;",
    snippet: "BITMAP_UNION($1)$0",
  },
  {
    name: "BITMAP_UNION_COUNT",
    signature: "BITMAP_UNION_COUNT(bitmap) -> BIGINT",
    description: "Counts the distinct values in all bitmaps of a group.",
    example: "SELECT BITMAP_UNION_COUNT(visitors) FROM daily_visits;",
    snippet: "BITMAP_UNION_COUNT($1)$0",
  },
  {
    name: "BITMAP_UNION_INT",
    signature: "BITMAP_UNION_INT(expr) -> BIGINT",
    description: "Counts the distinct integers of a group exactly, by way of a bitmap.",
    example: "SELECT BITMAP_UNION_INT(id) FROM orders;",
    snippet: "BITMAP_UNION_INT($1)$0",
  },
  {
    name: "BITMAP_XOR",
    signature: "BITMAP_XOR(lhs, rhs) -> BITMAP",
    description: "Returns the values that are in exactly one of two bitmaps.",
    example:
      "SELECT BITMAP_TO_STRING(BITMAP_XOR(BITMAP_FROM_STRING('1,2,3'), BITMAP_FROM_STRING('3,4'))); -- 1,2,4",
    snippet: "BITMAP_XOR($1, $2)$0",
  },
  {
    name: "INTERSECT_COUNT",
    signature: "INTERSECT_COUNT(bitmap, filter_column, filter_value, ...) -> BIGINT",
    description:
      "Merges the bitmaps of the rows with each filter value and counts the values common to all results.",
    example: "SELECT INTERSECT_COUNT(visitors, page, 'home', 'cart') FROM daily_visits;",
    snippet: "INTERSECT_COUNT($1, $2, $3)$0",
  },
  {
    name: "SUB_BITMAP",
    signature: "SUB_BITMAP(bitmap, offset, length) -> BITMAP",
    description:
      "Returns at most length values of a bitmap, beginning at a position counted from 0.",
    example: "SELECT BITMAP_TO_STRING(SUB_BITMAP(BITMAP_FROM_STRING('1,2,3'), 0, 2)); -- 1,2",
    snippet: "SUB_BITMAP($1, $2, $3)$0",
  },
  {
    name: "TO_BITMAP",
    signature: "TO_BITMAP(expr) -> BITMAP",
    description: "Returns a bitmap that holds one integer, which must not be negative.",
    example: "SELECT BITMAP_TO_STRING(TO_BITMAP(7)); -- 7",
    snippet: "TO_BITMAP($1)$0",
  },
];
