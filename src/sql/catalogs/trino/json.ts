/** The JSON functions of Trino. */
import type { FunctionEntry } from "../format.ts";

/**
 * Lists the Trino functions that read, measure and build JSON, which use two kinds of path.
 * JSON_EXTRACT, JSON_EXTRACT_SCALAR and JSON_SIZE take a bare path such as $.a, whereas
 * JSON_EXISTS, JSON_QUERY and JSON_VALUE need a mode before it, as in lax $.a; the snippets supply
 * only the quotes, so the mode must be typed. At $.a, JSON_EXTRACT gives the JSON value 1 and
 * JSON_EXTRACT_SCALAR the text 1. JSON_SIZE gives 2 at $.b and would give 0 at $.a. JSON_ARRAY_GET
 * counts from 0, unlike the SQL array functions. JSON_ARRAY and JSON_OBJECT return varchar, not
 * json.
 */
export const jsonFunctions: readonly FunctionEntry[] = [
  {
    name: "JSON_EXTRACT",
    signature: "JSON_EXTRACT(json, json_path) -> json",
    description: "Returns what lies at a path as JSON, or NULL when there is none.",
    example: "SELECT JSON_EXTRACT('{\"a\": 1, \"b\": [2, 3]}', '$.a')",
    snippet: "JSON_EXTRACT($1, '$2')$0",
  },
  {
    name: "JSON_EXTRACT_SCALAR",
    signature: "JSON_EXTRACT_SCALAR(json, json_path) -> varchar",
    description:
      "Returns the string, number or boolean at a path as plain text, or NULL when there is none.",
    example: "SELECT JSON_EXTRACT_SCALAR('{\"a\": 1, \"b\": [2, 3]}', '$.a')",
    snippet: "JSON_EXTRACT_SCALAR($1, '$2')$0",
  },
  {
    name: "JSON_FORMAT",
    signature: "JSON_FORMAT(json) -> varchar",
    description: "Writes a JSON value as JSON text.",
    example: "SELECT JSON_FORMAT(JSON_PARSE('[1, 2]'))",
    snippet: "JSON_FORMAT($1)$0",
  },
  {
    name: "JSON_PARSE",
    signature: "JSON_PARSE(string) -> json",
    description: "Reads a JSON value from JSON text and fails when that is not well-formed.",
    example: 'SELECT JSON_PARSE(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "JSON_PARSE($1)$0",
  },
  {
    name: "JSON_SIZE",
    signature: "JSON_SIZE(json, json_path) -> bigint",
    description: "Counts the members of the object or array at a path; a scalar has 0.",
    example: "SELECT JSON_SIZE('{\"a\": 1, \"b\": [2, 3]}', '$.b')",
    snippet: "JSON_SIZE($1, '$2')$0",
  },
  {
    name: "JSON_ARRAY_CONTAINS",
    signature: "JSON_ARRAY_CONTAINS(json, value) -> boolean",
    description: "Tells whether a JSON array holds the given string, number or boolean.",
    example: "SELECT JSON_ARRAY_CONTAINS('[1, 2, 3]', 2)",
    snippet: "JSON_ARRAY_CONTAINS($1, $2)$0",
  },
  {
    name: "JSON_ARRAY_GET",
    signature: "JSON_ARRAY_GET(json_array, index) -> json",
    description:
      "Returns the element at an index counted from 0, or from the end when negative; NULL when there is none. Older versions strip a string of its quotes.",
    example: "SELECT JSON_ARRAY_GET('[1, 2, 3]', 0)",
    snippet: "JSON_ARRAY_GET($1, $2)$0",
  },
  {
    name: "JSON_ARRAY_LENGTH",
    signature: "JSON_ARRAY_LENGTH(json) -> bigint",
    description: "Returns the number of elements in the outermost JSON array.",
    example: "SELECT JSON_ARRAY_LENGTH('[1, 2, 3]')",
    snippet: "JSON_ARRAY_LENGTH($1)$0",
  },
  {
    name: "JSON_EXISTS",
    signature: "JSON_EXISTS(json_input, json_path) -> boolean",
    description:
      "Tells whether a SQL JSON path finds anything. The path begins with its mode, lax or strict.",
    example: "SELECT JSON_EXISTS('{\"a\": 1, \"b\": [2, 3]}', 'lax $.a')",
    snippet: "JSON_EXISTS($1, '$2')$0",
  },
  {
    name: "JSON_QUERY",
    signature: "JSON_QUERY(json_input, json_path) -> varchar",
    description:
      "Returns what a SQL JSON path finds as JSON text. The path begins with its mode, lax or strict.",
    example: "SELECT JSON_QUERY('{\"a\": 1, \"b\": [2, 3]}', 'lax $.a')",
    snippet: "JSON_QUERY($1, '$2')$0",
  },
  {
    name: "JSON_VALUE",
    signature: "JSON_VALUE(json_input, json_path) -> varchar",
    description:
      "Returns the one scalar that a SQL JSON path finds. The path begins with its mode, lax or strict.",
    example: "SELECT JSON_VALUE('{\"a\": 1, \"b\": [2, 3]}', 'lax $.a')",
    snippet: "JSON_VALUE($1, '$2')$0",
  },
  {
    name: "JSON_ARRAY",
    signature: "JSON_ARRAY(value, ...) -> varchar",
    description:
      "Builds the text of a JSON array from its arguments, leaving out NULLs unless NULL ON NULL follows them.",
    example: "SELECT JSON_ARRAY(1, 'two', TRUE)",
    snippet: "JSON_ARRAY($1)$0",
  },
  {
    name: "JSON_OBJECT",
    signature: "JSON_OBJECT(key VALUE value, ...) -> varchar",
    description: "Builds the text of a JSON object from pairs of key and value.",
    example: "SELECT JSON_OBJECT('a' VALUE 1, 'b' VALUE 2)",
    snippet: "JSON_OBJECT('$1' VALUE $2)$0",
  },
];
