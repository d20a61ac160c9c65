/** The list functions of DuckDB. */
import type { FunctionEntry } from "../format.ts";

/**
 * ARRAY_AGG and LIST_AGG work on the rows of a group, yet they stand in the "List" category, so
 * `aggregateNamesForDialect` does not return them. ARRAY_AGG is known as a built-in aggregate
 * anyway, and LIST_AGG matches `furtherAggregateName`. Like UNNEST, both carry a `docPath`, since
 * the list page is not theirs. Positions count from 1, unlike in JSON paths: LIST_POSITION([3, 1,
 * 2], 2) is 3, LIST_SLICE([3, 1, 2], 1, 2) is [3, 1], and LIST_GRADE_UP([3, 1, 2]) is [2, 3, 1].
 * Snippets with a lambda also leave its parameter names to fill in, which gives LIST_REDUCE four
 * places.
 */
export const listFunctions: readonly FunctionEntry[] = [
  {
    name: "FLATTEN",
    signature: "FLATTEN(nested_list) -> list",
    description: "Joins a list of lists into one list, one level deep.",
    example: "SELECT FLATTEN([[1, 2], [3]])",
    snippet: "FLATTEN($1)$0",
  },
  {
    name: "LIST_AGGREGATE",
    signature: "LIST_AGGREGATE(list, name) -> result of the aggregate",
    description: "Applies the aggregate function of the given name to the elements of a list.",
    example: "SELECT LIST_AGGREGATE([3, 1, 2], 'sum')",
    snippet: "LIST_AGGREGATE($1, '$2')$0",
  },
  {
    name: "LIST_APPLY",
    signature: "LIST_APPLY(list, lambda) -> list",
    description:
      "Returns the list of what the lambda makes of each element. Another name for LIST_TRANSFORM.",
    example: "SELECT LIST_APPLY([3, 1, 2], lambda x: x + 1)",
    snippet: "LIST_APPLY($1, lambda $2: $3)$0",
  },
  {
    name: "LIST_CONCAT",
    signature: "LIST_CONCAT(list1, list2) -> list",
    description: "Joins lists end to end.",
    example: "SELECT LIST_CONCAT([1, 2], [3])",
    snippet: "LIST_CONCAT($1, $2)$0",
  },
  {
    name: "LIST_CONTAINS",
    signature: "LIST_CONTAINS(list, element) -> BOOLEAN",
    description: "Tells whether a list holds the element.",
    example: "SELECT LIST_CONTAINS([3, 1, 2], 2)",
    snippet: "LIST_CONTAINS($1, $2)$0",
  },
  {
    name: "LIST_DISTINCT",
    signature: "LIST_DISTINCT(list) -> list",
    description: "Removes duplicates and NULLs from a list, without keeping its order.",
    example: "SELECT LIST_DISTINCT([1, 1, NULL, 2])",
    snippet: "LIST_DISTINCT($1)$0",
  },
  {
    name: "LIST_FILTER",
    signature: "LIST_FILTER(list, lambda) -> list",
    description: "Keeps the elements for which the lambda returns true.",
    example: "SELECT LIST_FILTER([3, 1, 2], lambda x: x > 1)",
    snippet: "LIST_FILTER($1, lambda $2: $3)$0",
  },
  {
    name: "LIST_GRADE_UP",
    signature: "LIST_GRADE_UP(list) -> BIGINT[]",
    description: "Returns the positions of the elements in the order that would sort the list.",
    example: "SELECT LIST_GRADE_UP([3, 1, 2])",
    snippet: "LIST_GRADE_UP($1)$0",
  },
  {
    name: "LIST_HAS_ANY",
    signature: "LIST_HAS_ANY(list1, list2) -> BOOLEAN",
    description: "Tells whether two lists have an element in common.",
    example: "SELECT LIST_HAS_ANY([3, 1, 2], [2, 9])",
    snippet: "LIST_HAS_ANY($1, $2)$0",
  },
  {
    name: "LIST_INTERSECT",
    signature: "LIST_INTERSECT(list1, list2) -> list",
    description: "Returns the elements that occur in both lists, each once.",
    example: "SELECT LIST_INTERSECT([3, 1, 2], [2, 9])",
    snippet: "LIST_INTERSECT($1, $2)$0",
  },
  {
    name: "LIST_POSITION",
    signature: "LIST_POSITION(list, element) -> INTEGER",
    description: "Returns where an element first occurs, counted from 1, or NULL when it does not.",
    example: "SELECT LIST_POSITION([3, 1, 2], 2)",
    snippet: "LIST_POSITION($1, $2)$0",
  },
  {
    name: "LIST_PREPEND",
    signature: "LIST_PREPEND(element, list) -> list",
    description: "Returns the list with the element added at its start.",
    example: "SELECT LIST_PREPEND(0, [3, 1, 2])",
    snippet: "LIST_PREPEND($1, $2)$0",
  },
  {
    name: "LIST_PUSH_BACK",
    signature: "LIST_PUSH_BACK(list, element) -> list",
    description:
      "Returns the list with the element added at its end. Current versions know this as LIST_APPEND.",
    example: "SELECT LIST_PUSH_BACK([3, 1, 2], 4)",
    snippet: "LIST_PUSH_BACK($1, $2)$0",
  },
  {
    name: "LIST_REDUCE",
    signature: "LIST_REDUCE(list, lambda) -> type of the elements",
    description:
      "Folds a list into one value by calling the lambda with the result so far and the next element.",
    example: "SELECT LIST_REDUCE([3, 1, 2], lambda a, b: a + b)",
    snippet: "LIST_REDUCE($1, lambda $2, $3: $4)$0",
  },
  {
    name: "LIST_REVERSE",
    signature: "LIST_REVERSE(list) -> list",
    description: "Returns the elements of a list in reverse order.",
    example: "SELECT LIST_REVERSE([3, 1, 2])",
    snippet: "LIST_REVERSE($1)$0",
  },
  {
    name: "LIST_SELECT",
    signature: "LIST_SELECT(value_list, index_list) -> list",
    description: "Picks the elements at the given positions, counted from 1.",
    example: "SELECT LIST_SELECT([3, 1, 2], [1, 3])",
    snippet: "LIST_SELECT($1, $2)$0",
  },
  {
    name: "LIST_SLICE",
    signature: "LIST_SLICE(list, begin, end) -> list",
    description:
      "Returns the elements from one position to another, both included; negative ones count from the end.",
    example: "SELECT LIST_SLICE([3, 1, 2], 1, 2)",
    snippet: "LIST_SLICE($1, $2, $3)$0",
  },
  {
    name: "LIST_SORT",
    signature: "LIST_SORT(list) -> list",
    description:
      "Returns the elements in ascending order, or in descending order when 'DESC' follows the list.",
    example: "SELECT LIST_SORT([3, 1, 2])",
    snippet: "LIST_SORT($1)$0",
  },
  {
    name: "LIST_TRANSFORM",
    signature: "LIST_TRANSFORM(list, lambda) -> list",
    description: "Returns the list of what the lambda makes of each element.",
    example: "SELECT LIST_TRANSFORM([3, 1, 2], lambda x: x + 1)",
    snippet: "LIST_TRANSFORM($1, lambda $2: $3)$0",
  },
  {
    name: "LIST_UNIQUE",
    signature: "LIST_UNIQUE(list) -> UBIGINT",
    description: "Counts the distinct elements of a list that are not NULL.",
    example: "SELECT LIST_UNIQUE([1, 1, 2])",
    snippet: "LIST_UNIQUE($1)$0",
  },
  {
    name: "LIST_VALUE",
    signature: "LIST_VALUE(any, ...) -> list",
    description: "Builds a list from its arguments.",
    example: "SELECT LIST_VALUE(1, 2, 3)",
    snippet: "LIST_VALUE($1)$0",
  },
  {
    name: "ARRAY_AGG",
    signature: "ARRAY_AGG(arg) -> list of arg",
    description:
      "Collects the values of a group into a list, NULLs included. Another name for LIST.",
    example:
      "SELECT ARRAY_AGG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "ARRAY_AGG($1)$0",
    docPath: "sql/aggregates#array_aggarg",
  },
  {
    name: "LIST_AGG",
    signature: "LIST_AGG(arg) -> list of arg",
    description:
      "Collects the values of a group into a list. Current versions know this only as LIST or ARRAY_AGG.",
    example:
      "SELECT LIST_AGG(total) FROM (VALUES (1, 'north', 10), (2, 'north', 20), (3, 'south', 60)) AS orders(id, region, total)",
    snippet: "LIST_AGG($1)$0",
    docPath: "sql/aggregates#list_aggarg",
  },
  {
    name: "UNNEST",
    signature: "UNNEST(list) -> type of the elements",
    description:
      "Returns a row for each element of a list, or a column for each field of a struct.",
    example: "SELECT UNNEST([3, 1, 2])",
    snippet: "UNNEST($1)$0",
    docPath: "sql/query_syntax/unnest",
  },
];
