/** The datetime functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes the functions on dates with a time but no zone, as data in alphabetical order. It
 * follows the pattern of the date catalog, with units from HOUR down to MICROSECOND added, and the
 * unit is again tab stop 1 although it comes last in the call. ISOWEEK and ISOYEAR are offered for
 * DATETIME_DIFF and DATETIME_TRUNC but not for DATETIME_ADD and DATETIME_SUB, so the lists must
 * not be copied from one pair to the other. DATETIME_DIFF counts crossed boundaries: from 10:59 to
 * 11:00 is 1 in HOUR, though only a minute passes.
 */
export const datetimeFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_DATETIME",
    signature: "CURRENT_DATETIME([time_zone]) -> DATETIME",
    description: "Returns the current date and time in the given time zone, or in UTC.",
    example: "SELECT CURRENT_DATETIME()",
    snippet: "CURRENT_DATETIME()$0",
  },
  {
    name: "DATETIME",
    signature: "DATETIME(year, month, day, hour, minute, second) -> DATETIME",
    description:
      "Builds a date and time without a zone from six numbers, or from a date and a time, or from a timestamp.",
    example: "SELECT DATETIME(2024, 3, 15, 10, 30, 45); -- 2024-03-15T10:30:45",
    snippet: "DATETIME($1, $2, $3, $4, $5, $6)$0",
  },
  {
    name: "DATETIME_ADD",
    signature: "DATETIME_ADD(datetime_expression, INTERVAL int64_expression part) -> DATETIME",
    description: "Moves a datetime forward by an interval.",
    example:
      "SELECT DATETIME_ADD(DATETIME '2024-03-15 10:30:45', INTERVAL 2 HOUR); -- 2024-03-15T12:30:45",
    snippet:
      "DATETIME_ADD($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,WEEK,MONTH,QUARTER,YEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "DATETIME_DIFF",
    signature: "DATETIME_DIFF(end_datetime, start_datetime, part) -> INT64",
    description:
      "Counts the boundaries of the unit between two datetimes, positive when the first is later.",
    example: "SELECT DATETIME_DIFF(DATETIME '2024-03-15', DATETIME '2024-03-01', DAY); -- 14",
    snippet:
      "DATETIME_DIFF($2, $3, ${1|DAY,HOUR,MINUTE,SECOND,WEEK,ISOWEEK,MONTH,QUARTER,YEAR,ISOYEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "DATETIME_SUB",
    signature: "DATETIME_SUB(datetime_expression, INTERVAL int64_expression part) -> DATETIME",
    description: "Moves a datetime back by an interval.",
    example:
      "SELECT DATETIME_SUB(DATETIME '2024-03-15 10:30:45', INTERVAL 2 HOUR); -- 2024-03-15T08:30:45",
    snippet:
      "DATETIME_SUB($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,WEEK,MONTH,QUARTER,YEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "DATETIME_TRUNC",
    signature: "DATETIME_TRUNC(datetime_expression, part) -> DATETIME",
    description:
      "Returns the start of the unit in which a datetime lies, where a WEEK begins on Sunday and an ISOWEEK on Monday.",
    example: "SELECT DATETIME_TRUNC(DATETIME '2024-03-15 10:30:45', DAY)",
    snippet:
      "DATETIME_TRUNC($2, ${1|DAY,HOUR,MINUTE,SECOND,WEEK,ISOWEEK,MONTH,QUARTER,YEAR,ISOYEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "FORMAT_DATETIME",
    signature: "FORMAT_DATETIME(format_string, datetime_expression) -> STRING",
    description: "Writes a datetime as text after a format with % codes, which comes first.",
    example: "SELECT FORMAT_DATETIME('%R', DATETIME '2024-03-15 10:30:45'); -- 10:30",
    snippet: "FORMAT_DATETIME($1, $2)$0",
  },
  {
    name: "PARSE_DATETIME",
    signature: "PARSE_DATETIME(format_string, datetime_string) -> DATETIME",
    description: "Reads a datetime from a text after a format with % codes, which comes first.",
    example: "SELECT PARSE_DATETIME('%F %X', '2024-03-15 10:30:45')",
    snippet: "PARSE_DATETIME($1, $2)$0",
  },
];
