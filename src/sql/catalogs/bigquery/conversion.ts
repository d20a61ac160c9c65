/** The conversion functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions that turn a value into another type, as data in alphabetical order. CAST
 * and SAFE_CAST share their arguments and differ only on a value that does not fit: 'abc' as INT64
 * is an error in the first and NULL in the second. Their snippets put the type name at tab stop 2
 * and leave out the optional FORMAT clause. The parsers take a trailing sign, so '1,234.5-' loses
 * its comma and becomes -1234.5.
 */
export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "CAST(expression AS typename [FORMAT format_string]) -> typename",
    description: "Converts a value to the named type and fails when the value does not fit.",
    example: "SELECT CAST('42' AS INT64); -- 42",
    snippet: "CAST($1 AS $2)$0",
  },
  {
    name: "PARSE_BIGNUMERIC",
    signature: "PARSE_BIGNUMERIC(string_expression) -> BIGNUMERIC",
    description:
      "Reads a BIGNUMERIC from a text that may hold blanks, commas, an exponent and a sign at either end.",
    example: "SELECT PARSE_BIGNUMERIC('1,234.5-'); -- -1234.5",
    snippet: "PARSE_BIGNUMERIC($1)$0",
  },
  {
    name: "PARSE_NUMERIC",
    signature: "PARSE_NUMERIC(string_expression) -> NUMERIC",
    description:
      "Reads a NUMERIC from a text that may hold blanks, commas, an exponent and a sign at either end.",
    example: "SELECT PARSE_NUMERIC('1,234.5-'); -- -1234.5",
    snippet: "PARSE_NUMERIC($1)$0",
  },
  {
    name: "SAFE_CAST",
    signature: "SAFE_CAST(expression AS typename [FORMAT format_string]) -> typename",
    description: "Converts a value to the named type or gives NULL when the value does not fit.",
    example: "SELECT SAFE_CAST('abc' AS INT64); -- NULL",
    snippet: "SAFE_CAST($1 AS $2)$0",
  },
];
