/** The conversion functions of Microsoft SQL Server. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions that turn a value into another type, in pairs of a failing form and a
 * TRY_ form that gives NULL: CAST('abc' AS INTEGER) is an error, TRY_CAST('abc' AS INTEGER) is
 * NULL. CAST and CONVERT carry a `docPath` because they share one page; the rule would derive
 * "cast-transact-sql" and "convert-transact-sql". The order of the arguments differs, and the tab
 * stops follow it: `$1` is the value in CAST and PARSE but the type in CONVERT. The snippets omit
 * the optional length, style and culture. CONVERT and TRY_CONVERT are also in the keyword list.
 */
export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "CAST(expression AS data_type [(length)]) -> data_type",
    description: "Converts a value to the named type and fails when that is not possible.",
    example: "SELECT CAST('42' AS INTEGER)",
    snippet: "CAST($1 AS $2)$0",
    docPath: "t-sql/functions/cast-and-convert-transact-sql",
  },
  {
    name: "CONVERT",
    signature: "CONVERT(data_type [(length)], expression [, style]) -> data_type",
    description:
      "Converts a value to a type, with a style number for the format of dates and numbers. It fails when the value does not fit.",
    example: "SELECT CONVERT(DATE, '15.03.2024', 104)",
    snippet: "CONVERT($1, $2)$0",
    docPath: "t-sql/functions/cast-and-convert-transact-sql",
  },
  {
    name: "PARSE",
    signature: "PARSE(string_value AS data_type [USING culture]) -> data_type",
    description:
      "Reads a date or number from a text as it is written in a culture. It fails when the text does not fit.",
    example: "SELECT PARSE('15.03.2024' AS DATE USING 'de-DE')",
    snippet: "PARSE($1 AS $2)$0",
  },
  {
    name: "TRY_CAST",
    signature: "TRY_CAST(expression AS data_type [(length)]) -> data_type",
    description:
      "Converts a value to the named type, giving NULL where the value does not fit. Types that never convert, such as int to xml, are still an error.",
    example: "SELECT TRY_CAST('abc' AS INTEGER)",
    snippet: "TRY_CAST($1 AS $2)$0",
  },
  {
    name: "TRY_CONVERT",
    signature: "TRY_CONVERT(data_type [(length)], expression [, style]) -> data_type",
    description:
      "Converts a value to a type, with a style number for the format of dates and numbers. A value that does not fit gives NULL, types that never convert an error.",
    example: "SELECT TRY_CONVERT(DATE, '15.03.2024', 104)",
    snippet: "TRY_CONVERT($1, $2)$0",
  },
  {
    name: "TRY_PARSE",
    signature: "TRY_PARSE(string_value AS data_type [USING culture]) -> data_type",
    description:
      "Reads a date or number from a text as it is written in a culture. It returns NULL when the text does not fit.",
    example: "SELECT TRY_PARSE('15.03.2024' AS DATE USING 'de-DE')",
    snippet: "TRY_PARSE($1 AS $2)$0",
  },
];
