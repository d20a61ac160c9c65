/** The JSON functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes functions that build, read, change and convert JSON, sorted by name. BOOL, FLOAT64 and
 * INT64 fail on a JSON value of the wrong type, where their LAX_ counterparts try to convert and
 * otherwise give NULL. The QUERY family keeps results as JSON and the VALUE family gives plain
 * text, so a JSON string keeps its quotes in the first and loses them in the second. Templates
 * write paths as '$2': the quotes are literal SQL and the tab stop lies between them, so typing
 * $.b gives '$.b'. Named arguments such as create_if_missing appear in signatures but not in
 * templates.
 */
export const jsonFunctions: readonly FunctionEntry[] = [
  {
    name: "BOOL",
    signature: "BOOL(json_expr) -> BOOL",
    description: "Converts a JSON boolean to a SQL BOOL and fails on any other JSON value.",
    example: "SELECT BOOL(JSON 'true'); -- true",
    snippet: "BOOL($1)$0",
  },
  {
    name: "FLOAT64",
    signature: "FLOAT64(json_expr[, wide_number_mode => mode]) -> FLOAT64",
    description: "Converts a JSON number to a SQL FLOAT64 and fails on any other JSON value.",
    example: "SELECT FLOAT64(JSON '1.5'); -- 1.5",
    snippet: "FLOAT64($1)$0",
  },
  {
    name: "INT64",
    signature: "INT64(json_expr) -> INT64",
    description:
      "Converts a JSON number without a fraction to a SQL INT64 and fails on any other JSON value.",
    example: "SELECT INT64(JSON '42'); -- 42",
    snippet: "INT64($1)$0",
  },
  {
    name: "JSON_ARRAY",
    signature: "JSON_ARRAY([value][, ...]) -> JSON",
    description: "Builds a JSON array from its arguments.",
    example: "SELECT JSON_ARRAY(1, 'two', TRUE)",
    snippet: "JSON_ARRAY($1)$0",
  },
  {
    name: "JSON_ARRAY_APPEND",
    signature:
      "JSON_ARRAY_APPEND(json_expr, json_path, value[, ...][, append_each_element => boolean]) -> JSON",
    description: "Adds a value to the end of the JSON array at a path.",
    example: "SELECT JSON_ARRAY_APPEND(JSON '[1, 2]', '$', 9); -- [1,2,9]",
    snippet: "JSON_ARRAY_APPEND($1, '$2', $3)$0",
  },
  {
    name: "JSON_ARRAY_INSERT",
    signature:
      "JSON_ARRAY_INSERT(json_expr, json_path, value[, ...][, insert_each_element => boolean]) -> JSON",
    description: "Inserts a value into a JSON array at the index with which the path ends.",
    example: "SELECT JSON_ARRAY_INSERT(JSON '[1, 2]', '$[0]', 9); -- [9,1,2]",
    snippet: "JSON_ARRAY_INSERT($1, '$2', $3)$0",
  },
  {
    name: "JSON_EXTRACT",
    signature: "JSON_EXTRACT(json_expr, json_path) -> JSON | STRING",
    description:
      "Returns what lies at a path, still written as JSON, as the older form of JSON_QUERY.",
    example: "SELECT JSON_EXTRACT('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2,3]",
    snippet: "JSON_EXTRACT($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT_ARRAY",
    signature: "JSON_EXTRACT_ARRAY(json_expr[, json_path]) -> ARRAY<JSON> | ARRAY<STRING>",
    description:
      "Returns the JSON array at a path as a SQL array of JSON values, as the older form of JSON_QUERY_ARRAY.",
    example: "SELECT JSON_EXTRACT_ARRAY('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2, 3]",
    snippet: "JSON_EXTRACT_ARRAY($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT_SCALAR",
    signature: "JSON_EXTRACT_SCALAR(json_expr[, json_path]) -> STRING",
    description:
      "Returns the scalar at a path as plain text, or NULL for an object or array, as the older form of JSON_VALUE.",
    example: "SELECT JSON_EXTRACT_SCALAR('{\"a\": 1, \"b\": [2, 3]}', '$.a'); -- 1",
    snippet: "JSON_EXTRACT_SCALAR($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT_STRING_ARRAY",
    signature: "JSON_EXTRACT_STRING_ARRAY(json_expr[, json_path]) -> ARRAY<STRING>",
    description:
      "Returns the JSON array of scalars at a path as a SQL array of plain texts, as the older form of JSON_VALUE_ARRAY.",
    example: "SELECT JSON_EXTRACT_STRING_ARRAY('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2, 3]",
    snippet: "JSON_EXTRACT_STRING_ARRAY($1, '$2')$0",
  },
  {
    name: "JSON_KEYS",
    signature: "JSON_KEYS(json_expr[, max_depth][, mode => mode]) -> ARRAY<STRING>",
    description:
      "Returns the distinct keys of a JSON value, nested ones as dotted paths, down to the given depth, leaving out those inside arrays unless the mode is lax.",
    example: 'SELECT JSON_KEYS(JSON \'{"a": 1, "b": [2, 3]}\'); -- [a, b]',
    snippet: "JSON_KEYS($1)$0",
  },
  {
    name: "JSON_OBJECT",
    signature: "JSON_OBJECT([json_key, json_value][, ...]) -> JSON",
    description: "Builds a JSON object from alternating keys and values.",
    example: "SELECT JSON_OBJECT('a', 1, 'b', 2)",
    snippet: "JSON_OBJECT($1, $2)$0",
  },
  {
    name: "JSON_QUERY",
    signature: "JSON_QUERY(json_expr, json_path) -> JSON | STRING",
    description: "Returns what lies at a path, still written as JSON.",
    example: "SELECT JSON_QUERY('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2,3]",
    snippet: "JSON_QUERY($1, '$2')$0",
  },
  {
    name: "JSON_QUERY_ARRAY",
    signature: "JSON_QUERY_ARRAY(json_expr[, json_path]) -> ARRAY<JSON> | ARRAY<STRING>",
    description: "Returns the JSON array at a path as a SQL array of JSON values.",
    example: "SELECT JSON_QUERY_ARRAY('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2, 3]",
    snippet: "JSON_QUERY_ARRAY($1, '$2')$0",
  },
  {
    name: "JSON_REMOVE",
    signature: "JSON_REMOVE(json_expr, json_path[, ...]) -> JSON",
    description: "Returns a JSON value without what lies at the paths.",
    example: 'SELECT JSON_REMOVE(JSON \'{"a": 1, "b": [2, 3]}\', \'$.b\'); -- {"a":1}',
    snippet: "JSON_REMOVE($1, '$2')$0",
  },
  {
    name: "JSON_SET",
    signature:
      "JSON_SET(json_expr, json_path, value[, ...][, create_if_missing => boolean]) -> JSON",
    description: "Returns a JSON value with the value at each path replaced or added.",
    example: "SELECT JSON_SET(JSON '{\"a\": 1}', '$.a', 5); -- {\"a\":5}",
    snippet: "JSON_SET($1, '$2', $3)$0",
  },
  {
    name: "JSON_STRIP_NULLS",
    signature:
      "JSON_STRIP_NULLS(json_expr[, json_path][, include_arrays => boolean][, remove_empty => boolean]) -> JSON",
    description: "Removes the JSON nulls from objects and, unless told otherwise, from arrays.",
    example: 'SELECT JSON_STRIP_NULLS(JSON \'{"a": 1, "b": null}\'); -- {"a":1}',
    snippet: "JSON_STRIP_NULLS($1)$0",
  },
  {
    name: "JSON_TYPE",
    signature: "JSON_TYPE(json_expr) -> STRING",
    description: "Names the kind of a JSON value: object, array, string, number, boolean or null.",
    example: "SELECT JSON_TYPE(JSON '[1, 2]'); -- array",
    snippet: "JSON_TYPE($1)$0",
  },
  {
    name: "JSON_VALUE",
    signature: "JSON_VALUE(json_expr[, json_path]) -> STRING",
    description: "Returns the scalar at a path as plain text, or NULL for an object or array.",
    example: "SELECT JSON_VALUE('{\"a\": 1, \"b\": [2, 3]}', '$.a'); -- 1",
    snippet: "JSON_VALUE($1, '$2')$0",
  },
  {
    name: "JSON_VALUE_ARRAY",
    signature: "JSON_VALUE_ARRAY(json_expr[, json_path]) -> ARRAY<STRING>",
    description: "Returns the JSON array of scalars at a path as a SQL array of plain texts.",
    example: "SELECT JSON_VALUE_ARRAY('{\"a\": 1, \"b\": [2, 3]}', '$.b'); -- [2, 3]",
    snippet: "JSON_VALUE_ARRAY($1, '$2')$0",
  },
  {
    name: "LAX_BOOL",
    signature: "LAX_BOOL(json_expr) -> BOOL",
    description:
      "Converts a JSON scalar to a BOOL even from another JSON type, giving NULL where that is not possible.",
    example: "SELECT LAX_BOOL(JSON '\"true\"'); -- true",
    snippet: "LAX_BOOL($1)$0",
  },
  {
    name: "LAX_FLOAT64",
    signature: "LAX_FLOAT64(json_expr) -> FLOAT64",
    description:
      "Converts a JSON scalar to a FLOAT64 even from another JSON type, giving NULL where that is not possible.",
    example: "SELECT LAX_FLOAT64(JSON '\"1.5\"'); -- 1.5",
    snippet: "LAX_FLOAT64($1)$0",
  },
  {
    name: "LAX_INT64",
    signature: "LAX_INT64(json_expr) -> INT64",
    description:
      "Converts a JSON scalar to an INT64 even from another JSON type, giving NULL where that is not possible.",
    example: "SELECT LAX_INT64(JSON '\"42\"'); -- 42",
    snippet: "LAX_INT64($1)$0",
  },
  {
    name: "LAX_STRING",
    signature: "LAX_STRING(json_expr) -> STRING",
    description:
      "Converts a JSON scalar to a STRING even from another JSON type, giving NULL where that is not possible.",
    example: "SELECT LAX_STRING(JSON '42'); -- 42",
    snippet: "LAX_STRING($1)$0",
  },
  {
    name: "PARSE_JSON",
    signature: "PARSE_JSON(json_string[, wide_number_mode => mode]) -> JSON",
    description: "Reads JSON text into a JSON value and fails when it is not well-formed.",
    example: 'SELECT PARSE_JSON(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "PARSE_JSON($1)$0",
  },
  {
    name: "TO_JSON",
    signature: "TO_JSON(value[, stringify_wide_numbers => boolean]) -> JSON",
    description: "Converts any SQL value to a JSON value, with structs as objects.",
    example: 'SELECT TO_JSON(STRUCT(1 AS a)); -- {"a":1}',
    snippet: "TO_JSON($1)$0",
  },
  {
    name: "TO_JSON_STRING",
    signature: "TO_JSON_STRING(value[, pretty_print]) -> STRING",
    description: "Converts any SQL value to JSON text, with structs as objects.",
    example: 'SELECT TO_JSON_STRING(STRUCT(1 AS a)); -- {"a":1}',
    snippet: "TO_JSON_STRING($1)$0",
  },
];
