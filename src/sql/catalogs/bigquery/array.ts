/** The array functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the array functions and the UNNEST operator as data, in alphabetical order. Optional
 * arguments, in square brackets in a signature, are left out of the snippets, except the interval
 * of GENERATE_DATE_ARRAY. In both snippets with an interval, tab stop 1 is the choice of unit, 2
 * the count, and 3 and 4 the bounds, so the cursor visits the unit first although it stands last
 * in the text. UNNEST alone has a docPath, which points to the query syntax. Ends are inclusive:
 * ARRAY_SLICE from 0 to 1 gives two elements, and GENERATE_ARRAY(1, 5, 2) steps through 1, 3 and
 * 5.
 */
export const arrayFunctions: readonly FunctionEntry[] = [
  {
    name: "ARRAY",
    signature: "ARRAY(subquery) -> ARRAY<T>",
    description: "Collects the rows of a subquery with one column into an array.",
    example: "SELECT ARRAY(SELECT total FROM orders ORDER BY id)",
    snippet: "ARRAY($1)$0",
  },
  {
    name: "ARRAY_CONCAT",
    signature: "ARRAY_CONCAT(array1, array2, ...) -> ARRAY<T>",
    description: "Joins arrays end to end into one, or gives NULL when any of them is NULL.",
    example: "SELECT ARRAY_CONCAT([1, 2], [3]); -- [1, 2, 3]",
    snippet: "ARRAY_CONCAT($1, $2)$0",
  },
  {
    name: "ARRAY_FIRST",
    signature: "ARRAY_FIRST(array_expression) -> T",
    description: "Returns the first element of an array and fails on an empty one.",
    example: "SELECT ARRAY_FIRST([3, 1, 2]); -- 3",
    snippet: "ARRAY_FIRST($1)$0",
  },
  {
    name: "ARRAY_LAST",
    signature: "ARRAY_LAST(array_expression) -> T",
    description: "Returns the last element of an array and fails on an empty one.",
    example: "SELECT ARRAY_LAST([3, 1, 2]); -- 2",
    snippet: "ARRAY_LAST($1)$0",
  },
  {
    name: "ARRAY_LENGTH",
    signature: "ARRAY_LENGTH(array) -> INT64",
    description: "Returns the number of elements in an array.",
    example: "SELECT ARRAY_LENGTH([3, 1, 2]); -- 3",
    snippet: "ARRAY_LENGTH($1)$0",
  },
  {
    name: "ARRAY_REVERSE",
    signature: "ARRAY_REVERSE(array_expression) -> ARRAY<T>",
    description: "Returns the elements of an array in reverse order.",
    example: "SELECT ARRAY_REVERSE([3, 1, 2]); -- [2, 1, 3]",
    snippet: "ARRAY_REVERSE($1)$0",
  },
  {
    name: "ARRAY_SLICE",
    signature: "ARRAY_SLICE(array_expression, start_offset, end_offset) -> ARRAY<T>",
    description:
      "Returns the elements between two offsets, both included and counted from 0, or from the end when negative.",
    example: "SELECT ARRAY_SLICE([3, 1, 2], 0, 1); -- [3, 1]",
    snippet: "ARRAY_SLICE($1, $2, $3)$0",
  },
  {
    name: "ARRAY_TO_STRING",
    signature: "ARRAY_TO_STRING(array_expression, delimiter[, null_text]) -> STRING | BYTES",
    description:
      "Joins an array of texts into one, leaving out NULLs unless a text is given for them.",
    example: "SELECT ARRAY_TO_STRING(['a', 'b'], '-'); -- a-b",
    snippet: "ARRAY_TO_STRING($1, $2)$0",
  },
  {
    name: "GENERATE_ARRAY",
    signature: "GENERATE_ARRAY(start, end[, step]) -> ARRAY<T>",
    description: "Returns an array of the numbers from start up to and including end.",
    example: "SELECT GENERATE_ARRAY(1, 5, 2); -- [1, 3, 5]",
    snippet: "GENERATE_ARRAY($1, $2)$0",
  },
  {
    name: "GENERATE_DATE_ARRAY",
    signature:
      "GENERATE_DATE_ARRAY(start_date, end_date[, INTERVAL int64_expression date_part]) -> ARRAY<DATE>",
    description:
      "Returns an array of the dates from the start up to and including the end, by default day by day.",
    example: "SELECT GENERATE_DATE_ARRAY('2024-03-01', '2024-03-15', INTERVAL 1 WEEK)",
    snippet: "GENERATE_DATE_ARRAY($3, $4, INTERVAL $2 ${1|DAY,WEEK,MONTH,QUARTER,YEAR|})$0",
  },
  {
    name: "GENERATE_TIMESTAMP_ARRAY",
    signature:
      "GENERATE_TIMESTAMP_ARRAY(start_timestamp, end_timestamp, INTERVAL int64_expression date_part) -> ARRAY<TIMESTAMP>",
    description:
      "Returns an array of the timestamps at a fixed interval from the start up to and including the end.",
    example:
      "SELECT GENERATE_TIMESTAMP_ARRAY('2024-03-15 00:00:00', '2024-03-15 10:30:45', INTERVAL 1 HOUR)",
    snippet:
      "GENERATE_TIMESTAMP_ARRAY($3, $4, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "UNNEST",
    docPath: "query-syntax#unnest_operator",
    signature: "UNNEST(array_expression) -> TABLE",
    description: "Turns an array into a table with a row for each element.",
    example: "SELECT n FROM UNNEST([3, 1, 2]) AS n",
    snippet: "UNNEST($1)$0",
  },
];
