/** The conversion functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions that turn a value of one type into another, each with its text, an
 * example and a snippet. CAST and TRY_CAST separate value and type by AS, whereas CONVERT takes
 * the type first, so their placeholders are not interchangeable. Where a format is a string
 * literal, the snippet already has the quotes around $2 and only the template itself is typed.
 * Optional arguments such as is_strict are left out of the snippets. The TEXT_TO_NUMERIC_ALT
 * example passes 38 and 1 because the default scale of 0 could not keep the .5 of 1.5. Expected
 * results follow the statement as SQL comments, which keeps the example runnable.
 */
export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "CAST(expression AS type) -> type",
    description: "Converts a value to the named type and fails when that is not possible.",
    example: "SELECT CAST('42' AS INTEGER); -- 42",
    snippet: "CAST($1 AS $2)$0",
    docPath: "r_CAST_function",
  },
  {
    name: "CONVERT",
    signature: "CONVERT(type, expression) -> type",
    description: "Converts a value to the type named first, like CAST.",
    example: "SELECT CONVERT(INTEGER, '42'); -- 42",
    snippet: "CONVERT($1, $2)$0",
    docPath: "r_CONVERT_function",
  },
  {
    name: "TRY_CAST",
    signature: "TRY_CAST(expression AS type) -> type",
    description:
      "Converts a value to the named type, giving NULL where the value does not fit. Types that never convert, such as BOOLEAN to TIMESTAMP, are still an error.",
    example: "SELECT TRY_CAST('abc' AS INTEGER); -- NULL",
    snippet: "TRY_CAST($1 AS $2)$0",
  },
  {
    name: "TO_CHAR",
    signature: "TO_CHAR(timestamp_expression | numeric_expression, 'format') -> VARCHAR",
    description:
      "Writes a timestamp or number as text after a template such as YYYY-MM-DD or 999D99.",
    example: "SELECT TO_CHAR(TIMESTAMP '2024-03-15 10:30:45', 'YYYY/MM'); -- 2024/03",
    snippet: "TO_CHAR($1, '$2')$0",
  },
  {
    name: "TO_DATE",
    signature: "TO_DATE(string, 'format' [, is_strict]) -> DATE",
    description:
      "Reads a date from a text after a template. Unless strict, a day beyond the month's end runs over into the next.",
    example: "SELECT TO_DATE('15.03.2024', 'DD.MM.YYYY'); -- 2024-03-15",
    snippet: "TO_DATE($1, '$2')$0",
    docPath: "r_TO_DATE_function",
  },
  {
    name: "TO_NUMBER",
    signature: "TO_NUMBER(string, 'format') -> DECIMAL",
    description: "Reads a number from a text after a template.",
    example: "SELECT TO_NUMBER('1,234.5', '9,999.9'); -- 1234.5",
    snippet: "TO_NUMBER($1, '$2')$0",
  },
  {
    name: "TEXT_TO_INT_ALT",
    signature: "TEXT_TO_INT_ALT(expression [, 'format']) -> INTEGER",
    description:
      "Reads an integer from a text with Teradata's formatting rules, cutting off any fraction.",
    example: "SELECT TEXT_TO_INT_ALT('42.9'); -- 42",
    snippet: "TEXT_TO_INT_ALT($1)$0",
  },
  {
    name: "TEXT_TO_NUMERIC_ALT",
    signature: "TEXT_TO_NUMERIC_ALT(expression [, 'format'] [, precision, scale]) -> NUMERIC",
    description:
      "Reads a decimal number from a text with Teradata's formatting rules, by default with precision 38 and scale 0.",
    example: "SELECT TEXT_TO_NUMERIC_ALT('1.5', 38, 1); -- 1.5",
    snippet: "TEXT_TO_NUMERIC_ALT($1)$0",
  },
];
