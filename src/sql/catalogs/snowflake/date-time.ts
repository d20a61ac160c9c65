/** The date and time functions of Snowflake. */
import type { FunctionEntry } from "../format.ts";

/**
 * Supplies the reference entries for Snowflake's date and time functions as plain data, with no
 * logic of its own. Each entry pairs text for a reader (signature, description and a runnable
 * example) with a snippet for insertion into an editor. In a signature, square brackets mark what
 * may be left out and the arrow leads to the result type. In a snippet, $1, $2 and so on are the
 * stops the user tabs through, and $0 is where the cursor ends up. The three texts of an entry
 * describe one call, so a change to its arguments has to be carried through all of them.
 */
export const dateTimeFunctions: readonly FunctionEntry[] = [
  {
    name: "ADD_MONTHS",
    signature: "ADD_MONTHS(date, months) -> DATE | TIMESTAMP",
    description:
      "Moves a date by a number of months, to the month's last day when the day does not exist there. The last day of a month stays the last day.",
    example: "SELECT ADD_MONTHS(DATE '2024-03-15', 2)",
    snippet: "ADD_MONTHS($1, $2)$0",
  },
  {
    name: "CONVERT_TIMEZONE",
    signature: "CONVERT_TIMEZONE([source_tz,] target_tz, timestamp) -> TIMESTAMP_TZ",
    description:
      "Shows a timestamp in another time zone. With a source zone it converts a local time and returns a TIMESTAMP_NTZ.",
    example: "SELECT CONVERT_TIMEZONE('Europe/Oslo', CURRENT_TIMESTAMP())",
    snippet: "CONVERT_TIMEZONE('$1', $2)$0",
  },
  {
    name: "CURRENT_DATE",
    signature: "CURRENT_DATE() -> DATE",
    description: "Returns today's date in the session's time zone.",
    example: "SELECT CURRENT_DATE()",
    snippet: "CURRENT_DATE()$0",
  },
  {
    name: "CURRENT_TIME",
    signature: "CURRENT_TIME() -> TIME",
    description: "Returns the current time of day in the session's time zone.",
    example: "SELECT CURRENT_TIME()",
    snippet: "CURRENT_TIME()$0",
  },
  {
    name: "CURRENT_TIMESTAMP",
    signature: "CURRENT_TIMESTAMP() -> TIMESTAMP_LTZ",
    description: "Returns the current date and time in the session's time zone.",
    example: "SELECT CURRENT_TIMESTAMP()",
    snippet: "CURRENT_TIMESTAMP()$0",
  },
  {
    name: "DATE_FROM_PARTS",
    signature: "DATE_FROM_PARTS(year, month, day) -> DATE",
    description:
      "Builds a date from its three numbers; those out of range run over into the next month or year.",
    example: "SELECT DATE_FROM_PARTS(2024, 3, 15)",
    snippet: "DATE_FROM_PARTS($1, $2, $3)$0",
  },
  {
    name: "DATE_PART",
    signature: "DATE_PART(part, timestamp) -> NUMBER",
    description: "Returns one field of a date or time, such as the year or the hour, as a number.",
    example: "SELECT DATE_PART('year', TIMESTAMP '2024-03-15 10:30:45')",
    snippet: "DATE_PART('$1', $2)$0",
  },
  {
    name: "DATE_TRUNC",
    signature: "DATE_TRUNC(unit, timestamp) -> same as input",
    description:
      "Returns the start of the unit, such as the day or the month, in which a time lies.",
    example: "SELECT DATE_TRUNC('month', TIMESTAMP '2024-03-15 10:30:45')",
    snippet: "DATE_TRUNC('$1', $2)$0",
  },
  {
    name: "DATEADD",
    signature: "DATEADD(date_or_time_part, value, date_or_time_expr) -> DATE | TIME | TIMESTAMP",
    description:
      "Adds a number of units such as days or months to a date or time; a negative number goes back.",
    example: "SELECT DATEADD('day', 7, DATE '2024-03-15')",
    snippet: "DATEADD('$1', $2, $3)$0",
  },
  {
    name: "DATEDIFF",
    signature: "DATEDIFF(date_or_time_part, start, end) -> NUMBER",
    description:
      "Counts the boundaries of the unit that are crossed from start to end; negative when the end is earlier.",
    example: "SELECT DATEDIFF('day', DATE '2024-03-01', DATE '2024-03-15')",
    snippet: "DATEDIFF('$1', $2, $3)$0",
  },
  {
    name: "DAYNAME",
    signature: "DAYNAME(date) -> VARCHAR",
    description: "Returns the three-letter English abbreviation of the date's weekday.",
    example: "SELECT DAYNAME(DATE '2024-03-15')",
    snippet: "DAYNAME($1)$0",
  },
  {
    name: "DAYOFMONTH",
    signature: "DAYOFMONTH(date) -> NUMBER",
    description: "Returns the day of the month, from 1 to 31.",
    example: "SELECT DAYOFMONTH(DATE '2024-03-15')",
    snippet: "DAYOFMONTH($1)$0",
    docPath: "sql-reference/functions/day",
  },
  {
    name: "DAYOFWEEK",
    signature: "DAYOFWEEK(date) -> NUMBER",
    description:
      "Returns the day of the week, by default from 0 for Sunday to 6; the parameter WEEK_START changes that.",
    example: "SELECT DAYOFWEEK(DATE '2024-03-15')",
    snippet: "DAYOFWEEK($1)$0",
  },
  {
    name: "DAYOFYEAR",
    signature: "DAYOFYEAR(date) -> NUMBER",
    description: "Returns the day of the year, from 1 to 366.",
    example: "SELECT DAYOFYEAR(DATE '2024-03-15')",
    snippet: "DAYOFYEAR($1)$0",
  },
  {
    name: "EXTRACT",
    signature: "EXTRACT(part FROM timestamp) -> NUMBER",
    description: "Returns one field of a date or time, such as YEAR or MONTH, as a number.",
    example: "SELECT EXTRACT(YEAR FROM DATE '2024-03-15')",
    snippet: "EXTRACT($1 FROM $2)$0",
  },
  {
    name: "LAST_DAY",
    signature: "LAST_DAY(date [, date_part]) -> DATE",
    description: "Returns the last day of the date's month, or of its week, quarter or year.",
    example: "SELECT LAST_DAY(DATE '2024-03-15')",
    snippet: "LAST_DAY($1)$0",
  },
  {
    name: "MONTHNAME",
    signature: "MONTHNAME(date) -> VARCHAR",
    description: "Returns the three-letter English abbreviation of the date's month.",
    example: "SELECT MONTHNAME(DATE '2024-03-15')",
    snippet: "MONTHNAME($1)$0",
  },
  {
    name: "NEXT_DAY",
    signature: "NEXT_DAY(date, weekday) -> DATE",
    description: "Returns the nearest date after the given one that falls on the named weekday.",
    example: "SELECT NEXT_DAY(DATE '2024-03-15', 'Monday')",
    snippet: "NEXT_DAY($1, '$2')$0",
  },
  {
    name: "PREVIOUS_DAY",
    signature: "PREVIOUS_DAY(date, weekday) -> DATE",
    description: "Returns the nearest date before the given one that falls on the named weekday.",
    example: "SELECT PREVIOUS_DAY(DATE '2024-03-15', 'Monday')",
    snippet: "PREVIOUS_DAY($1, '$2')$0",
  },
  {
    name: "SYSDATE",
    signature: "SYSDATE() -> TIMESTAMP_NTZ",
    description: "Returns the current date and time in UTC.",
    example: "SELECT SYSDATE()",
    snippet: "SYSDATE()$0",
  },
  {
    name: "TIMEADD",
    signature: "TIMEADD(time_part, value, time_or_timestamp) -> TIME | TIMESTAMP",
    description: "Adds a number of units such as hours or minutes to a time, like DATEADD.",
    example: "SELECT TIMEADD('hour', 2, TIMESTAMP '2024-03-15 10:30:45')",
    snippet: "TIMEADD('$1', $2, $3)$0",
    docPath: "sql-reference/functions/dateadd",
  },
  {
    name: "TIMEDIFF",
    signature: "TIMEDIFF(time_part, start, end) -> NUMBER",
    description:
      "Counts the boundaries of the unit that are crossed from start to end, like DATEDIFF.",
    example: "SELECT TIMEDIFF('hour', TIMESTAMP '2024-03-15 10:30:45', CURRENT_TIMESTAMP())",
    snippet: "TIMEDIFF('$1', $2, $3)$0",
    docPath: "sql-reference/functions/datediff",
  },
  {
    name: "TIMESTAMP_FROM_PARTS",
    signature:
      "TIMESTAMP_FROM_PARTS(year, month, day, hour, minute, second [, nanosecond] [, time_zone]) -> TIMESTAMP",
    description: "Builds a timestamp from numbers; those out of range run over into the next unit.",
    example: "SELECT TIMESTAMP_FROM_PARTS(2024, 3, 15, 10, 30, 45)",
    snippet: "TIMESTAMP_FROM_PARTS($1, $2, $3, $4, $5, $6)$0",
  },
  {
    name: "TO_DATE",
    signature: "TO_DATE(expr [, format]) -> DATE",
    description:
      "Reads a date from a text, after a format if one is given, or takes it from a timestamp. A text that is no date is an error.",
    example: "SELECT TO_DATE('15.03.2024', 'DD.MM.YYYY')",
    snippet: "TO_DATE($1, '$2')$0",
  },
  {
    name: "TO_TIMESTAMP",
    signature: "TO_TIMESTAMP(expr [, format | scale]) -> TIMESTAMP",
    description:
      "Converts a text, a date or Unix seconds to the kind of timestamp that TIMESTAMP_TYPE_MAPPING names. With scale 3 a number means milliseconds.",
    example: "SELECT TO_TIMESTAMP('2024-03-15 10:30', 'YYYY-MM-DD HH24:MI')",
    snippet: "TO_TIMESTAMP($1, '$2')$0",
  },
  {
    name: "TO_TIMESTAMP_LTZ",
    signature: "TO_TIMESTAMP_LTZ(expr [, format | scale]) -> TIMESTAMP_LTZ",
    description:
      "Converts a text, a date or Unix seconds to a timestamp that is shown in the session's time zone. With scale 3 a number means milliseconds.",
    example: "SELECT TO_TIMESTAMP_LTZ('2024-03-15 10:30:45')",
    snippet: "TO_TIMESTAMP_LTZ($1)$0",
    docPath: "sql-reference/functions/to_timestamp",
  },
  {
    name: "TO_TIMESTAMP_NTZ",
    signature: "TO_TIMESTAMP_NTZ(expr [, format | scale]) -> TIMESTAMP_NTZ",
    description:
      "Converts a text, a date or Unix seconds to a timestamp without a time zone. With scale 3 a number means milliseconds.",
    example: "SELECT TO_TIMESTAMP_NTZ('2024-03-15 10:30:45')",
    snippet: "TO_TIMESTAMP_NTZ($1)$0",
    docPath: "sql-reference/functions/to_timestamp",
  },
  {
    name: "TO_TIMESTAMP_TZ",
    signature: "TO_TIMESTAMP_TZ(expr [, format | scale]) -> TIMESTAMP_TZ",
    description:
      "Converts a text, a date or Unix seconds to a timestamp that keeps its own offset from UTC. With scale 3 a number means milliseconds.",
    example: "SELECT TO_TIMESTAMP_TZ('2024-03-15 10:30:45')",
    snippet: "TO_TIMESTAMP_TZ($1)$0",
    docPath: "sql-reference/functions/to_timestamp",
  },
  {
    name: "WEEK",
    signature: "WEEK(date) -> NUMBER",
    description:
      "Returns the week of the year, by ISO rules unless WEEK_OF_YEAR_POLICY or WEEK_START say otherwise.",
    example: "SELECT WEEK(DATE '2024-03-15')",
    snippet: "WEEK($1)$0",
  },
  {
    name: "WEEKOFYEAR",
    signature: "WEEKOFYEAR(date) -> NUMBER",
    description:
      "Returns the week of the year, by ISO rules unless WEEK_OF_YEAR_POLICY or WEEK_START say otherwise. Another name for WEEK.",
    example: "SELECT WEEKOFYEAR(DATE '2024-03-15')",
    snippet: "WEEKOFYEAR($1)$0",
  },
  {
    name: "YEAR",
    signature: "YEAR(date) -> NUMBER",
    description: "Returns the year of a date as a number.",
    example: "SELECT YEAR(DATE '2024-03-15')",
    snippet: "YEAR($1)$0",
  },
  {
    name: "YEAROFWEEK",
    signature: "YEAROFWEEK(date) -> NUMBER",
    description:
      "Returns the year to which the date's week belongs, which around New Year may differ from its own.",
    example: "SELECT YEAROFWEEK(DATE '2024-12-31')",
    snippet: "YEAROFWEEK($1)$0",
  },
];
