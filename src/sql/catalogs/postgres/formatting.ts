/** The formatting functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Holds the entries for PostgreSQL's template-driven conversions, one writing text and three
 * reading it. The template is a string literal, so each snippet quotes its second stop and leaves
 * the value open for an expression. The date 2024-03-15 under 'DD Mon YYYY' gives 15 Mar 2024, and
 * '1,234.5' under '9,999.9' gives 1234.5. The snippet of TO_TIMESTAMP covers the form with a
 * template, not the one that takes a number.
 */
export const formattingFunctions: readonly FunctionEntry[] = [
  {
    name: "TO_CHAR",
    signature: "TO_CHAR(value, format) -> text",
    description:
      "Writes a timestamp, interval or number as text after a template such as YYYY-MM-DD or 999D99.",
    example: "SELECT TO_CHAR(DATE '2024-03-15', 'DD Mon YYYY')",
    snippet: "TO_CHAR($1, '$2')$0",
  },
  {
    name: "TO_DATE",
    signature: "TO_DATE(string, format) -> date",
    description: "Reads a date from a text after a template.",
    example: "SELECT TO_DATE('15.03.2024', 'DD.MM.YYYY')",
    snippet: "TO_DATE($1, '$2')$0",
  },
  {
    name: "TO_NUMBER",
    signature: "TO_NUMBER(string, format) -> numeric",
    description: "Reads a number from a text after a template.",
    example: "SELECT TO_NUMBER('1,234.5', '9,999.9')",
    snippet: "TO_NUMBER($1, '$2')$0",
  },
  {
    name: "TO_TIMESTAMP",
    signature: "TO_TIMESTAMP(string, format) -> timestamp with time zone",
    description:
      "Reads a timestamp from a text after a template. With a single number it converts Unix seconds.",
    example: "SELECT TO_TIMESTAMP('2024-03-15 10:30', 'YYYY-MM-DD HH24:MI')",
    snippet: "TO_TIMESTAMP($1, '$2')$0",
  },
];
