/** The JSON functions of StarRocks. */
import type { FunctionEntry } from "../format.ts";

/**
 * Provides the catalog data for reading, building, changing and converting JSON. The GET_JSON
 * functions are shown with plain JSON text, while the examples of those that work on a JSON value
 * first pass the text through PARSE_JSON. Where a snippet has a stop for a path, the quotes around
 * `$2` are part of the inserted text, so the user types just the path, such as `$.a`; JSON_OBJECT
 * quotes its key stop likewise. An optional path gets no stop. JSON_LENGTH gives 2 for the sample
 * object because it counts the keys a and b, not the elements of the nested array.
 */
export const jsonFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "CAST(json AS type) -> type",
    description: "Converts a JSON value to a SQL type, or a SQL value to JSON.",
    example: "SELECT CAST(PARSE_JSON('42') AS INT); -- 42",
    snippet: "CAST($1 AS $2)$0",
  },
  {
    name: "GET_JSON_BOOL",
    signature: "GET_JSON_BOOL(json, path) -> BOOLEAN",
    description:
      "Returns the value at a path of JSON text as a boolean, or NULL when there is none.",
    example: "SELECT GET_JSON_BOOL('{\"a\": true}', '$.a'); -- 1",
    snippet: "GET_JSON_BOOL($1, '$2')$0",
  },
  {
    name: "GET_JSON_DOUBLE",
    signature: "GET_JSON_DOUBLE(json, path) -> DOUBLE",
    description:
      "Returns the value at a path of JSON text as a floating-point number, or NULL when there is none.",
    example: "SELECT GET_JSON_DOUBLE('{\"a\": 1.5}', '$.a'); -- 1.5",
    snippet: "GET_JSON_DOUBLE($1, '$2')$0",
  },
  {
    name: "GET_JSON_INT",
    signature: "GET_JSON_INT(json, path) -> BIGINT",
    description:
      "Returns the value at a path of JSON text as an integer, or NULL when there is none.",
    example: "SELECT GET_JSON_INT('{\"a\": 1}', '$.a'); -- 1",
    snippet: "GET_JSON_INT($1, '$2')$0",
  },
  {
    name: "GET_JSON_STRING",
    signature: "GET_JSON_STRING(json, path) -> VARCHAR",
    description: "Returns the value at a path of JSON text as a text, or NULL when there is none.",
    example: "SELECT GET_JSON_STRING('{\"a\": \"x\"}', '$.a'); -- x",
    snippet: "GET_JSON_STRING($1, '$2')$0",
  },
  {
    name: "JSON_ARRAY",
    signature: "JSON_ARRAY(value, ...) -> JSON",
    description: "Builds a JSON array from its arguments.",
    example: "SELECT JSON_ARRAY(1, 'two', TRUE);",
    snippet: "JSON_ARRAY($1)$0",
  },
  {
    name: "JSON_CONTAINS",
    signature: "JSON_CONTAINS(target, candidate) -> BOOLEAN",
    description: "Tells whether a JSON document includes another value or document.",
    example: "SELECT JSON_CONTAINS(PARSE_JSON('[1, 2, 3]'), PARSE_JSON('[2]')); -- 1",
    snippet: "JSON_CONTAINS($1, $2)$0",
  },
  {
    name: "JSON_EACH",
    signature: "JSON_EACH(json) -> TABLE(key, value)",
    description: "Expands the outermost fields of a JSON object into rows of key and value.",
    example: "SELECT e.value FROM events, LATERAL JSON_EACH(payload) AS e;",
    snippet: "JSON_EACH($1)$0",
  },
  {
    name: "JSON_EXISTS",
    signature: "JSON_EXISTS(json, path) -> BOOLEAN",
    description: "Tells whether a JSON value has something at the path.",
    example: "SELECT JSON_EXISTS(PARSE_JSON('{\"a\": 1, \"b\": [2, 3]}'), '$.a'); -- 1",
    snippet: "JSON_EXISTS($1, '$2')$0",
  },
  {
    name: "JSON_KEYS",
    signature: "JSON_KEYS(json[, path]) -> JSON",
    description:
      "Returns the keys of the outermost object, or of the one at a path, as a JSON array.",
    example: 'SELECT JSON_KEYS(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'));',
    snippet: "JSON_KEYS($1)$0",
  },
  {
    name: "JSON_LENGTH",
    signature: "JSON_LENGTH(json[, path]) -> INT",
    description: "Counts the members of a JSON object or array; a scalar has the length 1.",
    example: 'SELECT JSON_LENGTH(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\')); -- 2',
    snippet: "JSON_LENGTH($1)$0",
  },
  {
    name: "JSON_OBJECT",
    signature: "JSON_OBJECT(key, value, ...) -> JSON",
    description: "Builds a JSON object from alternating keys and values.",
    example: "SELECT JSON_OBJECT('a', 1, 'b', 2);",
    snippet: "JSON_OBJECT('$1', $2)$0",
  },
  {
    name: "JSON_PRETTY",
    signature: "JSON_PRETTY(json) -> VARCHAR",
    description: "Writes a JSON value as text with line breaks and indentation.",
    example: 'SELECT JSON_PRETTY(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'));',
    snippet: "JSON_PRETTY($1)$0",
  },
  {
    name: "JSON_QUERY",
    signature: "JSON_QUERY(json, path) -> JSON",
    description: "Returns what lies at a path as JSON, or NULL when there is nothing.",
    example: "SELECT JSON_QUERY(PARSE_JSON('{\"a\": 1, \"b\": [2, 3]}'), '$.b'); -- [2, 3]",
    snippet: "JSON_QUERY($1, '$2')$0",
  },
  {
    name: "JSON_REMOVE",
    signature: "JSON_REMOVE(json, path, ...) -> JSON",
    description: "Returns a JSON document without what lies at the paths.",
    example: 'SELECT JSON_REMOVE(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'), \'$.b\'); -- {"a": 1}',
    snippet: "JSON_REMOVE($1, '$2')$0",
  },
  {
    name: "JSON_SET",
    signature: "JSON_SET(json, path, value, ...) -> JSON",
    description: "Returns a JSON document with the value at each path replaced or added.",
    example: "SELECT JSON_SET(PARSE_JSON('{\"a\": 1, \"b\": [2, 3]}'), '$.a', 5);",
    snippet: "JSON_SET($1, '$2', $3)$0",
  },
  {
    name: "JSON_STRING",
    signature: "JSON_STRING(json) -> VARCHAR",
    description: "Writes a JSON value as text on one line.",
    example: 'SELECT JSON_STRING(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'));',
    snippet: "JSON_STRING($1)$0",
  },
  {
    name: "PARSE_JSON",
    signature: "PARSE_JSON(str) -> JSON",
    description: "Reads JSON text into a JSON value, giving NULL when it is not well-formed.",
    example: 'SELECT PARSE_JSON(\'{"a": 1, "b": [2, 3]}\');',
    snippet: "PARSE_JSON($1)$0",
  },
  {
    name: "TO_JSON",
    signature: "TO_JSON(expr) -> JSON",
    description: "Converts a map or a struct to a JSON object.",
    example: "SELECT TO_JSON(MAP{'a': 1, 'b': 2});",
    snippet: "TO_JSON($1)$0",
  },
];
