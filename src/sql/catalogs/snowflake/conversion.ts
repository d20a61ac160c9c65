/** The conversion functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

/**
 * Many conversions come in pairs: the plain form fails on unfit text, while the TRY_ form gives
 * NULL and shows "| NULL" in its return type, so a change to one description usually concerns its
 * partner. TRY_CAST('abc' AS INTEGER) gives NULL where CAST would fail. The decimal snippets leave
 * $2 and $3 unquoted because they stand for precision and scale, skipping the optional format:
 * '12.345' with 10, 2 becomes 12.35. Where $2 is a format, as in TO_CHAR, TO_NUMBER and
 * TRY_TO_DATE, the snippet supplies the quotes; TO_NUMBER('1,234', '9,999') reads the comma
 * through that format and gives 1234.
 */
export const conversionFunctions: readonly FunctionEntry[] = [
  {
    name: "CAST",
    signature: "CAST(expr AS type) -> type",
    description: "Converts a value to the named type and fails when that is not possible.",
    example: "SELECT CAST('42' AS INTEGER)",
    snippet: "CAST($1 AS $2)$0",
  },
  {
    name: "TRY_CAST",
    signature: "TRY_CAST(expr AS type) -> type | NULL",
    description: "Converts a text to the named type, giving NULL where the text does not fit.",
    example: "SELECT TRY_CAST('abc' AS INTEGER)",
    snippet: "TRY_CAST($1 AS $2)$0",
  },
  {
    name: "TO_BOOLEAN",
    signature: "TO_BOOLEAN(expr) -> BOOLEAN",
    description:
      "Converts texts such as 'yes', 'off' or '1' to a boolean. Any other text is an error. A number is true unless it is 0.",
    example: "SELECT TO_BOOLEAN('yes')",
    snippet: "TO_BOOLEAN($1)$0",
  },
  {
    name: "TO_CHAR",
    signature: "TO_CHAR(expr [, format]) -> VARCHAR",
    description: "Converts a value to text, dates and numbers after an optional format.",
    example: "SELECT TO_CHAR(DATE '2024-03-15', 'DD MON YYYY')",
    snippet: "TO_CHAR($1, '$2')$0",
  },
  {
    name: "TO_DECIMAL",
    signature: "TO_DECIMAL(expr [, format] [, precision [, scale]]) -> DECIMAL",
    description:
      "Converts a text to a fixed-point number, rounded to the scale, which is 0 unless given. A text that is no number is an error.",
    example: "SELECT TO_DECIMAL('12.345', 10, 2)",
    snippet: "TO_DECIMAL($1, $2, $3)$0",
  },
  {
    name: "TO_DOUBLE",
    signature: "TO_DOUBLE(expr [, format]) -> FLOAT",
    description:
      "Converts a text, number or VARIANT to a floating-point number. A text that is no number is an error.",
    example: "SELECT TO_DOUBLE('1.5e3')",
    snippet: "TO_DOUBLE($1)$0",
  },
  {
    name: "TO_NUMBER",
    signature: "TO_NUMBER(expr [, format] [, precision [, scale]]) -> NUMBER",
    description:
      "Converts a text, float or VARIANT to a fixed-point number, rounded to the scale, which is 0 unless given.",
    example: "SELECT TO_NUMBER('1,234', '9,999')",
    snippet: "TO_NUMBER($1, '$2')$0",
  },
  {
    name: "TO_NUMERIC",
    signature: "TO_NUMERIC(expr [, format] [, precision [, scale]]) -> NUMBER",
    description:
      "Converts a text to a fixed-point number like TO_NUMBER. A text that is no number is an error.",
    example: "SELECT TO_NUMERIC('42')",
    snippet: "TO_NUMERIC($1)$0",
  },
  {
    name: "TO_TIME",
    signature: "TO_TIME(expr [, format]) -> TIME",
    description: "Reads a time of day from a text, or takes it from a timestamp.",
    example: "SELECT TO_TIME('10:30:45')",
    snippet: "TO_TIME($1)$0",
  },
  {
    name: "TO_VARIANT",
    signature: "TO_VARIANT(expr) -> VARIANT",
    description: "Wraps a value in a VARIANT as it is; a text is not parsed as JSON.",
    example: "SELECT TO_VARIANT(42)",
    snippet: "TO_VARIANT($1)$0",
  },
  {
    name: "TRY_TO_BOOLEAN",
    signature: "TRY_TO_BOOLEAN(string_expr) -> BOOLEAN | NULL",
    description:
      "Converts texts such as 'yes', 'off' or '1' to a boolean. Any other text gives NULL.",
    example: "SELECT TRY_TO_BOOLEAN('yes')",
    snippet: "TRY_TO_BOOLEAN($1)$0",
  },
  {
    name: "TRY_TO_DATE",
    signature: "TRY_TO_DATE(string_expr [, format]) -> DATE | NULL",
    description:
      "Reads a date from a text, after a format if one is given. A text that is no date gives NULL.",
    example: "SELECT TRY_TO_DATE('15.03.2024', 'DD.MM.YYYY')",
    snippet: "TRY_TO_DATE($1, '$2')$0",
  },
  {
    name: "TRY_TO_DECIMAL",
    signature: "TRY_TO_DECIMAL(string_expr [, format] [, precision [, scale]]) -> DECIMAL | NULL",
    description:
      "Converts a text to a fixed-point number, rounded to the scale, which is 0 unless given. A text that is no number gives NULL.",
    example: "SELECT TRY_TO_DECIMAL('12.345', 10, 2)",
    snippet: "TRY_TO_DECIMAL($1, $2, $3)$0",
  },
  {
    name: "TRY_TO_DOUBLE",
    signature: "TRY_TO_DOUBLE(string_expr [, format]) -> FLOAT | NULL",
    description: "Converts a text to a floating-point number. A text that is no number gives NULL.",
    example: "SELECT TRY_TO_DOUBLE('1.5e3')",
    snippet: "TRY_TO_DOUBLE($1)$0",
  },
  {
    name: "TRY_TO_NUMBER",
    signature: "TRY_TO_NUMBER(string_expr [, format] [, precision [, scale]]) -> NUMBER | NULL",
    description:
      "Converts a text to a fixed-point number like TO_NUMBER. A text that is no number gives NULL.",
    example: "SELECT TRY_TO_NUMBER('42')",
    snippet: "TRY_TO_NUMBER($1)$0",
  },
  {
    name: "TRY_TO_TIMESTAMP",
    signature: "TRY_TO_TIMESTAMP(string_expr [, format]) -> TIMESTAMP_NTZ | NULL",
    description: "Reads a timestamp from a text, giving NULL when the text does not fit.",
    example: "SELECT TRY_TO_TIMESTAMP('2024-03-15 10:30:45')",
    snippet: "TRY_TO_TIMESTAMP($1)$0",
  },
];
