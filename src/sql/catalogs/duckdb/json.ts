/** The JSON functions of DuckDB. */
import type { FunctionEntry } from "../format.ts";

/**
 * Most links are built from the signature, where an optional parameter counts like any other:
 * "JSON_KEYS(json[, path])" gives the anchor "json_keysjson-path". JSON names its page without an
 * anchor, and the last three entries name theirs because they are described on another page. In
 * examples, a "$" begins a JSON path whose array positions count from 0, so '$.b[0]' finds 2 in
 * [2, 3]. In snippets, "$1" is a place to fill in, and a path or structure already has its quotes
 * around it. The example of JSON_VALID is cut short on purpose, to show the answer false.
 */
export const jsonFunctions: readonly FunctionEntry[] = [
  {
    name: "JSON",
    signature: "json(any) -> JSON",
    description: "Parses a text as JSON and returns it without needless white space.",
    example: 'SELECT JSON(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "json($1)$0",
    docPath: "extensions/json/json_functions",
  },
  {
    name: "JSON_ARRAY_LENGTH",
    signature: "JSON_ARRAY_LENGTH(json) -> UBIGINT",
    description: "Returns the number of elements in the outermost JSON array.",
    example: "SELECT JSON_ARRAY_LENGTH('[1, 2, 3]')",
    snippet: "JSON_ARRAY_LENGTH($1)$0",
  },
  {
    name: "JSON_CONTAINS",
    signature: "JSON_CONTAINS(json_haystack, json_needle) -> BOOLEAN",
    description: "Tells whether the second JSON value occurs anywhere within the first.",
    example: "SELECT JSON_CONTAINS('{\"a\": 1, \"b\": [2, 3]}', '2')",
    snippet: "JSON_CONTAINS($1, $2)$0",
  },
  {
    name: "JSON_EXISTS",
    signature: "JSON_EXISTS(json, path) -> BOOLEAN",
    description: "Tells whether a JSON value has something at the path.",
    example: "SELECT JSON_EXISTS('{\"a\": 1, \"b\": [2, 3]}', '$.a')",
    snippet: "JSON_EXISTS($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT",
    signature: "JSON_EXTRACT(json, path) -> JSON",
    description: "Returns what lies at a path as JSON, or NULL when there is nothing.",
    example: "SELECT JSON_EXTRACT('{\"a\": 1, \"b\": [2, 3]}', '$.b[0]')",
    snippet: "JSON_EXTRACT($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT_STRING",
    signature: "JSON_EXTRACT_STRING(json, path) -> VARCHAR",
    description:
      "Returns what lies at a path as text without JSON's quotes, or NULL when there is nothing.",
    example: "SELECT JSON_EXTRACT_STRING('{\"a\": 1, \"b\": [2, 3]}', '$.b[0]')",
    snippet: "JSON_EXTRACT_STRING($1, '$2')$0",
  },
  {
    name: "JSON_KEYS",
    signature: "JSON_KEYS(json[, path]) -> VARCHAR[]",
    description: "Returns the keys of a JSON object as a list.",
    example: 'SELECT JSON_KEYS(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "JSON_KEYS($1)$0",
  },
  {
    name: "JSON_MERGE_PATCH",
    signature: "JSON_MERGE_PATCH(json1, json2) -> JSON",
    description:
      "Merges the second document into the first; its values win, and a null in it removes the key.",
    example: 'SELECT JSON_MERGE_PATCH(\'{"a": 1, "b": [2, 3]}\', \'{"a": 5}\')',
    snippet: "JSON_MERGE_PATCH($1, $2)$0",
  },
  {
    name: "JSON_STRUCTURE",
    signature: "JSON_STRUCTURE(json) -> JSON",
    description: "Describes the shape of a JSON value, with type names in place of the values.",
    example: 'SELECT JSON_STRUCTURE(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "JSON_STRUCTURE($1)$0",
  },
  {
    name: "JSON_TRANSFORM",
    signature: "JSON_TRANSFORM(json, structure) -> type of structure",
    description:
      "Converts JSON to nested structs and lists of the described shape, with NULL for a value that does not fit.",
    example: 'SELECT JSON_TRANSFORM(\'{"a": 1, "b": [2, 3]}\', \'{"a": "INTEGER"}\')',
    snippet: "JSON_TRANSFORM($1, '$2')$0",
  },
  {
    name: "JSON_TRANSFORM_STRICT",
    signature: "JSON_TRANSFORM_STRICT(json, structure) -> type of structure",
    description:
      "Converts JSON to nested structs and lists of the described shape, and fails on a value that does not fit.",
    example: 'SELECT JSON_TRANSFORM_STRICT(\'{"a": 1, "b": [2, 3]}\', \'{"a": "INTEGER"}\')',
    snippet: "JSON_TRANSFORM_STRICT($1, '$2')$0",
  },
  {
    name: "JSON_TYPE",
    signature: "JSON_TYPE(json[, path]) -> VARCHAR",
    description: "Names the type of a JSON value, such as OBJECT, ARRAY or VARCHAR.",
    example: 'SELECT JSON_TYPE(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "JSON_TYPE($1)$0",
  },
  {
    name: "JSON_VALID",
    signature: "JSON_VALID(json) -> BOOLEAN",
    description: "Tells whether a text is well-formed JSON.",
    example: "SELECT JSON_VALID('{\"a\":')",
    snippet: "JSON_VALID($1)$0",
  },
  {
    name: "JSON_ARRAY",
    signature: "JSON_ARRAY(value, ...) -> JSON",
    description: "Builds a JSON array from its arguments.",
    example: "SELECT JSON_ARRAY(1, 'two', TRUE)",
    snippet: "JSON_ARRAY($1)$0",
    docPath: "extensions/json/creating_json#json_arrayvalue",
  },
  {
    name: "JSON_OBJECT",
    signature: "JSON_OBJECT(key, value, ...) -> JSON",
    description: "Builds a JSON object from alternating keys and values.",
    example: "SELECT JSON_OBJECT('a', 1, 'b', 2)",
    snippet: "JSON_OBJECT('$1', $2)$0",
    docPath: "extensions/json/creating_json#json_objectkey-value",
  },
  {
    name: "JSON_QUOTE",
    signature: "JSON_QUOTE(any) -> JSON",
    description: "Converts any value to JSON; lists become arrays and structs become objects.",
    example: "SELECT JSON_QUOTE([3, 1, 2])",
    snippet: "JSON_QUOTE($1)$0",
    docPath: "extensions/json/creating_json#json_quoteany",
  },
];
