/** The functions of Snowflake for semi-structured data, such as JSON. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the reference entries for Snowflake's functions on arrays, objects, VARIANT values and
 * JSON text. It is constant data in the same shape as the other lists of the catalog: a signature,
 * description and example to read, and a snippet to insert. The entries lean on each other in
 * their examples, where PARSE_JSON or OBJECT_CONSTRUCT builds the value that another function then
 * takes apart. The descriptions keep a SQL NULL apart from a JSON null, since the functions treat
 * the two differently, and that wording should survive an edit.
 */
export const semiStructuredFunctions: readonly FunctionEntry[] = [
  {
    name: "ARRAY_CONSTRUCT",
    signature: "ARRAY_CONSTRUCT([expr [, ...]]) -> ARRAY",
    description:
      "Builds an array from arguments of any types, NULLs included; without any it is empty.",
    example: "SELECT ARRAY_CONSTRUCT(1, 'two', NULL)",
    snippet: "ARRAY_CONSTRUCT($1)$0",
  },
  {
    name: "ARRAY_CONTAINS",
    signature: "ARRAY_CONTAINS(value, array) -> BOOLEAN",
    description:
      "Tells whether an array holds a value. The value comes first, and a text, date or time must be cast to VARIANT.",
    example: "SELECT ARRAY_CONTAINS(2, [3, 1, 2])",
    snippet: "ARRAY_CONTAINS($1, $2)$0",
  },
  {
    name: "ARRAY_FLATTEN",
    signature: "ARRAY_FLATTEN(array) -> ARRAY",
    description:
      "Joins an array of arrays into one array, one level deep. A NULL in place of an inner array gives NULL.",
    example: "SELECT ARRAY_FLATTEN([[1, 2], [3]])",
    snippet: "ARRAY_FLATTEN($1)$0",
  },
  {
    name: "ARRAY_SIZE",
    signature: "ARRAY_SIZE(array) -> NUMBER",
    description:
      "Returns the number of elements in an array, or NULL for a VARIANT that is no array.",
    example: "SELECT ARRAY_SIZE([3, 1, 2])",
    snippet: "ARRAY_SIZE($1)$0",
  },
  {
    name: "ARRAY_SLICE",
    signature: "ARRAY_SLICE(array, from, to) -> ARRAY",
    description:
      "Returns the elements from one index, counted from 0, up to but not including another. A negative index counts from the end.",
    example: "SELECT ARRAY_SLICE([3, 1, 2], 0, 2)",
    snippet: "ARRAY_SLICE($1, $2, $3)$0",
  },
  {
    name: "CHECK_JSON",
    signature: "CHECK_JSON(string_expr) -> VARCHAR",
    description:
      "Returns NULL for well-formed JSON text, otherwise a message that says what is wrong.",
    example: "SELECT CHECK_JSON('{\"a\":')",
    snippet: "CHECK_JSON($1)$0",
  },
  {
    name: "FLATTEN",
    signature:
      "FLATTEN(INPUT => expr [, PATH => path] [, OUTER => boolean] [, RECURSIVE => boolean] [, MODE => mode]) -> TABLE",
    description:
      "Returns a row for each element of an array or field of an object, with columns such as KEY, INDEX and VALUE.",
    example: "SELECT value FROM TABLE(FLATTEN(INPUT => [3, 1, 2]))",
    snippet: "FLATTEN(INPUT => $1)$0",
  },
  {
    name: "GET",
    signature: "GET(variant_expr, index | key) -> VARIANT",
    description:
      "Returns the element at an index counted from 0, or the value of a key; NULL when there is none.",
    example: "SELECT GET([3, 1, 2], 0)",
    snippet: "GET($1, $2)$0",
  },
  {
    name: "GET_PATH",
    signature: "GET_PATH(variant_expr, path) -> VARIANT",
    description: "Returns what lies at a path of keys and indexes, or NULL when there is nothing.",
    example: "SELECT GET_PATH(PARSE_JSON('{\"a\": 1, \"b\": [2, 3]}'), 'b[0]')",
    snippet: "GET_PATH($1, '$2')$0",
  },
  {
    name: "IS_ARRAY",
    signature: "IS_ARRAY(variant_expr) -> BOOLEAN",
    description: "Tells whether a VARIANT holds an array.",
    example: "SELECT IS_ARRAY(PARSE_JSON('[1, 2]'))",
    snippet: "IS_ARRAY($1)$0",
  },
  {
    name: "IS_OBJECT",
    signature: "IS_OBJECT(variant_expr) -> BOOLEAN",
    description: "Tells whether a VARIANT holds an object.",
    example: "SELECT IS_OBJECT(PARSE_JSON('[1, 2]'))",
    snippet: "IS_OBJECT($1)$0",
  },
  {
    name: "OBJECT_CONSTRUCT",
    signature: "OBJECT_CONSTRUCT(key, value [, key, value ...]) -> OBJECT",
    description:
      "Builds an object from alternating keys and values, leaving out pairs with a SQL NULL.",
    example: "SELECT OBJECT_CONSTRUCT('a', 1, 'b', 2)",
    snippet: "OBJECT_CONSTRUCT('$1', $2, '$3', $4)$0",
  },
  {
    name: "OBJECT_DELETE",
    signature: "OBJECT_DELETE(object, key [, ...]) -> OBJECT",
    description: "Returns an object without the given keys.",
    example: "SELECT OBJECT_DELETE(OBJECT_CONSTRUCT('a', 1, 'b', 2), 'a')",
    snippet: "OBJECT_DELETE($1, '$2')$0",
  },
  {
    name: "OBJECT_INSERT",
    signature: "OBJECT_INSERT(object, key, value [, update_flag]) -> OBJECT",
    description:
      "Returns an object with a key added. An existing key is replaced when the flag is true, and is an error otherwise.",
    example: "SELECT OBJECT_INSERT(OBJECT_CONSTRUCT('a', 1), 'b', 2)",
    snippet: "OBJECT_INSERT($1, '$2', $3)$0",
  },
  {
    name: "OBJECT_KEYS",
    signature: "OBJECT_KEYS(object) -> ARRAY",
    description: "Returns the outermost keys of an object as an array.",
    example: "SELECT OBJECT_KEYS(OBJECT_CONSTRUCT('a', 1, 'b', 2))",
    snippet: "OBJECT_KEYS($1)$0",
  },
  {
    name: "PARSE_JSON",
    signature: "PARSE_JSON(string_expr [, parameter]) -> VARIANT",
    description:
      "Reads JSON text into a VARIANT. Blank text gives NULL; malformed text is an error, as is a repeated key unless the parameter is 'd'.",
    example: 'SELECT PARSE_JSON(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "PARSE_JSON($1)$0",
  },
  {
    name: "TRY_PARSE_JSON",
    signature: "TRY_PARSE_JSON(string_expr [, parameter]) -> VARIANT | NULL",
    description:
      "Reads JSON text into a VARIANT. Malformed text gives NULL, as does a repeated key unless the parameter is 'd'.",
    example: 'SELECT TRY_PARSE_JSON(\'{"a": 1, "b": [2, 3]}\')',
    snippet: "TRY_PARSE_JSON($1)$0",
  },
  {
    name: "STRIP_NULL_VALUE",
    signature: "STRIP_NULL_VALUE(variant_expr) -> VARIANT",
    description: "Turns a JSON null into a SQL NULL and leaves every other value as it is.",
    example: "SELECT STRIP_NULL_VALUE(PARSE_JSON('null'))",
    snippet: "STRIP_NULL_VALUE($1)$0",
  },
  {
    name: "TO_ARRAY",
    signature: "TO_ARRAY(expr) -> ARRAY",
    description:
      "Returns an array as it is, and wraps any other value in an array of one element. A SQL or JSON null gives NULL.",
    example: "SELECT TO_ARRAY(42)",
    snippet: "TO_ARRAY($1)$0",
  },
  {
    name: "TO_JSON",
    signature: "TO_JSON(variant_expr) -> VARCHAR",
    description: "Writes a VARIANT as JSON text.",
    example: 'SELECT TO_JSON(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'))',
    snippet: "TO_JSON($1)$0",
  },
  {
    name: "TO_OBJECT",
    signature: "TO_OBJECT(variant_expr) -> OBJECT",
    description:
      "Returns the object that a VARIANT holds, and fails on any other value that is not null.",
    example: 'SELECT TO_OBJECT(PARSE_JSON(\'{"a": 1, "b": [2, 3]}\'))',
    snippet: "TO_OBJECT($1)$0",
  },
  {
    name: "TYPEOF",
    signature: "TYPEOF(variant_expr) -> VARCHAR",
    description: "Names the type of the value in a VARIANT, such as INTEGER, VARCHAR or OBJECT.",
    example: "SELECT TYPEOF(PARSE_JSON('42'))",
    snippet: "TYPEOF($1)$0",
  },
];
