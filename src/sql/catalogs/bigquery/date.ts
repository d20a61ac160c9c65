/** The date functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the date functions as data, in alphabetical order. Where a snippet offers a list of
 * units, the list is tab stop 1 wherever it stands in the text, so the unit is picked before the
 * other arguments are typed. The lists differ by function: adding and subtracting leave out
 * ISOWEEK and ISOYEAR, which DATE_DIFF and DATE_TRUNC offer, and EXTRACT adds DAYOFWEEK and
 * DAYOFYEAR. DATE_DIFF counts crossed boundaries, so 2024-03-31 to 2024-04-01 is 1 in MONTH though
 * only a day apart. UNIX_DATE and DATE_FROM_UNIX_DATE are inverses, as 19797 and 2024-03-15 show
 * in both examples.
 */
export const dateFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_DATE",
    signature: "CURRENT_DATE([time_zone]) -> DATE",
    description: "Returns the current date in the given time zone, or in UTC.",
    example: "SELECT CURRENT_DATE()",
    snippet: "CURRENT_DATE()$0",
  },
  {
    name: "DATE",
    signature: "DATE(year, month, day) -> DATE",
    description:
      "Builds a date from its three numbers, or takes it from a single datetime or timestamp.",
    example: "SELECT DATE(2024, 3, 15); -- 2024-03-15",
    snippet: "DATE($1, $2, $3)$0",
  },
  {
    name: "DATE_ADD",
    signature: "DATE_ADD(date_expression, INTERVAL int64_expression date_part) -> DATE",
    description:
      "Moves a date forward by an interval, to the month's last day when the day does not exist there.",
    example: "SELECT DATE_ADD(DATE '2024-03-15', INTERVAL 5 DAY); -- 2024-03-20",
    snippet: "DATE_ADD($3, INTERVAL $2 ${1|DAY,WEEK,MONTH,QUARTER,YEAR|})$0",
  },
  {
    name: "DATE_DIFF",
    signature: "DATE_DIFF(end_date, start_date, part) -> INT64",
    description:
      "Counts the boundaries of the unit between two dates, positive when the first is later.",
    example: "SELECT DATE_DIFF(DATE '2024-03-15', DATE '2024-03-01', DAY); -- 14",
    snippet: "DATE_DIFF($2, $3, ${1|DAY,WEEK,ISOWEEK,MONTH,QUARTER,YEAR,ISOYEAR|})$0",
  },
  {
    name: "DATE_FROM_UNIX_DATE",
    signature: "DATE_FROM_UNIX_DATE(days) -> DATE",
    description: "Returns the date that lies the given number of days after 1970-01-01.",
    example: "SELECT DATE_FROM_UNIX_DATE(19797); -- 2024-03-15",
    snippet: "DATE_FROM_UNIX_DATE($1)$0",
  },
  {
    name: "DATE_SUB",
    signature: "DATE_SUB(date_expression, INTERVAL int64_expression date_part) -> DATE",
    description:
      "Moves a date back by an interval, to the month's last day when the day does not exist there.",
    example: "SELECT DATE_SUB(DATE '2024-03-15', INTERVAL 5 DAY); -- 2024-03-10",
    snippet: "DATE_SUB($3, INTERVAL $2 ${1|DAY,WEEK,MONTH,QUARTER,YEAR|})$0",
  },
  {
    name: "DATE_TRUNC",
    signature: "DATE_TRUNC(date_expression, part) -> DATE",
    description:
      "Returns the start of the unit in which a date lies, where a WEEK begins on Sunday and an ISOWEEK on Monday.",
    example: "SELECT DATE_TRUNC(DATE '2024-03-15', MONTH)",
    snippet: "DATE_TRUNC($2, ${1|DAY,WEEK,ISOWEEK,MONTH,QUARTER,YEAR,ISOYEAR|})$0",
  },
  {
    name: "EXTRACT",
    signature: "EXTRACT(part FROM timestamp) -> INT64",
    description: "Returns one field of a date or time, such as YEAR or MONTH, as a number.",
    example: "SELECT EXTRACT(YEAR FROM DATE '2024-03-15'); -- 2024",
    snippet:
      "EXTRACT(${1|YEAR,QUARTER,MONTH,WEEK,ISOWEEK,DAY,DAYOFWEEK,DAYOFYEAR,ISOYEAR|} FROM $2)$0",
  },
  {
    name: "FORMAT_DATE",
    signature: "FORMAT_DATE(format_string, date_expression) -> STRING",
    description: "Writes a date as text after a format with % codes, which comes first.",
    example: "SELECT FORMAT_DATE('%Y-%m', DATE '2024-03-15'); -- 2024-03",
    snippet: "FORMAT_DATE($1, $2)$0",
  },
  {
    name: "LAST_DAY",
    signature: "LAST_DAY(date_expression[, date_part]) -> DATE",
    description: "Returns the last day of the date's month, or of its week, quarter or year.",
    example: "SELECT LAST_DAY(DATE '2024-03-15'); -- 2024-03-31",
    snippet: "LAST_DAY($1)$0",
  },
  {
    name: "PARSE_DATE",
    signature: "PARSE_DATE(format_string, date_string) -> DATE",
    description: "Reads a date from a text after a format with % codes, which comes first.",
    example: "SELECT PARSE_DATE('%F', '2024-03-15')",
    snippet: "PARSE_DATE($1, $2)$0",
  },
  {
    name: "UNIX_DATE",
    signature: "UNIX_DATE(date_expression) -> INT64",
    description: "Returns the number of days from 1970-01-01 to a date.",
    example: "SELECT UNIX_DATE(DATE '2024-03-15'); -- 19797",
    snippet: "UNIX_DATE($1)$0",
  },
];
