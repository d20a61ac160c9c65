/** The array functions of Trino. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the Trino array functions, mostly on the sample ARRAY[3, 1, 2] so that results can be
 * compared. Positions count from 1: ARRAY_POSITION finds 2 at 3, and SLICE from 2 with length 2
 * gives [1, 2]. ARRAY_EXCEPT depends on argument order; its example leaves 3 and 1. REDUCE runs
 * from 0 through 3 and 4 to 6, and its snippet fixes the last function as s -> s, leaving only the
 * combining step to fill in. For x > 1 the sample gives false, true and false from ALL_MATCH,
 * ANY_MATCH and NONE_MATCH; an empty array gives true, false and true.
 */
export const arrayFunctions: readonly FunctionEntry[] = [
  {
    name: "ARRAY_JOIN",
    signature: "ARRAY_JOIN(array, delimiter[, null_text]) -> varchar",
    description:
      "Joins the elements into one text; NULLs are left out unless a text is given for them.",
    example: "SELECT ARRAY_JOIN(ARRAY[3, 1, 2], '-')",
    snippet: "ARRAY_JOIN($1, '$2')$0",
  },
  {
    name: "CONTAINS",
    signature: "CONTAINS(array, element) -> boolean",
    description: "Tells whether an array holds the element.",
    example: "SELECT CONTAINS(ARRAY[3, 1, 2], 2)",
    snippet: "CONTAINS($1, $2)$0",
  },
  {
    name: "CARDINALITY",
    signature: "CARDINALITY(array) -> bigint",
    description: "Returns the number of elements in an array.",
    example: "SELECT CARDINALITY(ARRAY[3, 1, 2])",
    snippet: "CARDINALITY($1)$0",
  },
  {
    name: "TRANSFORM",
    signature: "TRANSFORM(array(T), function(T, U)) -> array(U)",
    description: "Returns the array of what the function makes of each element.",
    example: "SELECT TRANSFORM(ARRAY[3, 1, 2], x -> x * 2)",
    snippet: "TRANSFORM($1, x -> $2)$0",
  },
  {
    name: "FILTER",
    signature: "FILTER(array(T), function(T, boolean)) -> array(T)",
    description: "Keeps the elements for which the function returns true.",
    example: "SELECT FILTER(ARRAY[3, 1, 2], x -> x > 1)",
    snippet: "FILTER($1, x -> $2)$0",
  },
  {
    name: "REDUCE",
    signature: "REDUCE(array(T), initial_state S, function(S, T, S), function(S, R)) -> R",
    description:
      "Folds an array into one value. The first function takes each element into the state, and the second turns the last state into the result.",
    example: "SELECT REDUCE(ARRAY[3, 1, 2], 0, (s, x) -> s + x, s -> s)",
    snippet: "REDUCE($1, $2, (s, x) -> $3, s -> s)$0",
  },
  {
    name: "ARRAY_DISTINCT",
    signature: "ARRAY_DISTINCT(array) -> array",
    description: "Returns an array in which each of the elements occurs only once.",
    example: "SELECT ARRAY_DISTINCT(ARRAY[3, 1, 2])",
    snippet: "ARRAY_DISTINCT($1)$0",
  },
  {
    name: "ARRAY_INTERSECT",
    signature: "ARRAY_INTERSECT(array1, array2) -> array",
    description: "Returns the elements that occur in both arrays, each once.",
    example: "SELECT ARRAY_INTERSECT(ARRAY[3, 1, 2], ARRAY[2, 9])",
    snippet: "ARRAY_INTERSECT($1, $2)$0",
  },
  {
    name: "ARRAY_UNION",
    signature: "ARRAY_UNION(x, y) -> array",
    description: "Returns the elements that occur in either array, each once.",
    example: "SELECT ARRAY_UNION(ARRAY[3, 1, 2], ARRAY[2, 9])",
    snippet: "ARRAY_UNION($1, $2)$0",
  },
  {
    name: "ARRAY_EXCEPT",
    signature: "ARRAY_EXCEPT(x, y) -> array",
    description:
      "Returns the elements that occur in the first array but not in the second, each once.",
    example: "SELECT ARRAY_EXCEPT(ARRAY[3, 1, 2], ARRAY[2, 9])",
    snippet: "ARRAY_EXCEPT($1, $2)$0",
  },
  {
    name: "ARRAY_SORT",
    signature: "ARRAY_SORT(array) -> array",
    description: "Returns the elements of an array in ascending order, with NULLs at the end.",
    example: "SELECT ARRAY_SORT(ARRAY[3, 1, 2])",
    snippet: "ARRAY_SORT($1)$0",
  },
  {
    name: "ARRAY_REMOVE",
    signature: "ARRAY_REMOVE(array, element) -> array",
    description: "Returns the array without the elements that equal the given one.",
    example: "SELECT ARRAY_REMOVE(ARRAY[3, 1, 2], 1)",
    snippet: "ARRAY_REMOVE($1, $2)$0",
  },
  {
    name: "ARRAY_POSITION",
    signature: "ARRAY_POSITION(array, element) -> bigint",
    description:
      "Returns where an element first occurs in an array, counted from 1, or 0 when it does not.",
    example: "SELECT ARRAY_POSITION(ARRAY[3, 1, 2], 2)",
    snippet: "ARRAY_POSITION($1, $2)$0",
  },
  {
    name: "ARRAY_MIN",
    signature: "ARRAY_MIN(array) -> x",
    description: "Returns the smallest element of an array.",
    example: "SELECT ARRAY_MIN(ARRAY[3, 1, 2])",
    snippet: "ARRAY_MIN($1)$0",
  },
  {
    name: "ARRAY_MAX",
    signature: "ARRAY_MAX(array) -> x",
    description: "Returns the largest element of an array.",
    example: "SELECT ARRAY_MAX(ARRAY[3, 1, 2])",
    snippet: "ARRAY_MAX($1)$0",
  },
  {
    name: "FLATTEN",
    signature: "FLATTEN(array) -> array",
    description: "Joins an array of arrays into one array.",
    example: "SELECT FLATTEN(ARRAY[ARRAY[1, 2], ARRAY[3]])",
    snippet: "FLATTEN($1)$0",
  },
  {
    name: "SLICE",
    signature: "SLICE(array, start, length) -> array",
    description:
      "Returns a number of elements from a position counted from 1, or from the end when it is negative.",
    example: "SELECT SLICE(ARRAY[3, 1, 2], 2, 2)",
    snippet: "SLICE($1, $2, $3)$0",
  },
  {
    name: "REVERSE",
    signature: "REVERSE(array) -> array",
    description: "Returns the elements of an array in reverse order.",
    example: "SELECT REVERSE(ARRAY[3, 1, 2])",
    snippet: "REVERSE($1)$0",
  },
  {
    name: "SEQUENCE",
    signature: "SEQUENCE(start, stop[, step]) -> array",
    description:
      "Returns an array of the integers, dates or timestamps from start up to and including stop.",
    example: "SELECT SEQUENCE(1, 5)",
    snippet: "SEQUENCE($1, $2)$0",
  },
  {
    name: "ZIP",
    signature: "ZIP(array1, array2, ...) -> array(row)",
    description:
      "Pairs the elements of arrays by position into rows, filling shorter arrays with NULL.",
    example: "SELECT ZIP(ARRAY[1, 2], ARRAY['a', 'b'])",
    snippet: "ZIP($1, $2)$0",
  },
  {
    name: "ZIP_WITH",
    signature: "ZIP_WITH(array(T), array(U), function(T, U, R)) -> array(R)",
    description:
      "Combines two arrays position by position with a function, filling the shorter with NULL.",
    example: "SELECT ZIP_WITH(ARRAY[1, 2], ARRAY[3, 4], (x, y) -> x + y)",
    snippet: "ZIP_WITH($1, $2, (x, y) -> $3)$0",
  },
  {
    name: "ALL_MATCH",
    signature: "ALL_MATCH(array(T), function(T, boolean)) -> boolean",
    description: "Tells whether the function returns true for every element of an array.",
    example: "SELECT ALL_MATCH(ARRAY[3, 1, 2], x -> x > 1)",
    snippet: "ALL_MATCH($1, x -> $2)$0",
  },
  {
    name: "ANY_MATCH",
    signature: "ANY_MATCH(array(T), function(T, boolean)) -> boolean",
    description: "Tells whether the function returns true for at least one element of an array.",
    example: "SELECT ANY_MATCH(ARRAY[3, 1, 2], x -> x > 1)",
    snippet: "ANY_MATCH($1, x -> $2)$0",
  },
  {
    name: "NONE_MATCH",
    signature: "NONE_MATCH(array(T), function(T, boolean)) -> boolean",
    description: "Tells whether the function returns true for no element of an array.",
    example: "SELECT NONE_MATCH(ARRAY[3, 1, 2], x -> x > 1)",
    snippet: "NONE_MATCH($1, x -> $2)$0",
  },
];
