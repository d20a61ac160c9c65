/** The datetime functions of Amazon Redshift. */
import type { FunctionEntry } from "../format.ts";

/**
 * Catalogs the date and time functions as data, from arithmetic and comparison to time zones and
 * parsing. CURRENT_DATE and SYSDATE are written without parentheses, so their snippets are the
 * bare name and $0, while GETDATE() and TIMEOFDAY() keep an empty pair. Quotes in a snippet follow
 * the syntax: DATE_TRUNC takes its unit as a string, '$1', but DATEADD and DATEDIFF take a bare
 * datepart, $1. The CONVERT_TIMEZONE snippet is the form with two arguments, whose source is UTC,
 * so 10:30:45 in mid-March becomes 06:30:45 in New York, four hours back under daylight saving
 * time. TRUNC is the form for timestamps, hence its docPath r_TRUNC_date.
 */
export const datetimeFunctions: readonly FunctionEntry[] = [
  {
    name: "ADD_MONTHS",
    signature: "ADD_MONTHS(date, months) -> TIMESTAMP",
    description:
      "Moves a date by a number of months, to the month's last day when the day does not exist there. The last day of a month stays the last day.",
    example: "SELECT ADD_MONTHS(DATE '2024-03-15', 2)",
    snippet: "ADD_MONTHS($1, $2)$0",
  },
  {
    name: "CONVERT_TIMEZONE",
    signature: "CONVERT_TIMEZONE(['source_zone',] 'target_zone', timestamp) -> TIMESTAMP",
    description: "Converts a local time from one time zone, by default UTC, to another.",
    example:
      "SELECT CONVERT_TIMEZONE('America/New_York', TIMESTAMP '2024-03-15 10:30:45'); -- 2024-03-15 06:30:45",
    snippet: "CONVERT_TIMEZONE('$1', $2)$0",
    docPath: "CONVERT_TIMEZONE",
  },
  {
    name: "CURRENT_DATE",
    signature: "CURRENT_DATE -> DATE",
    description: "Returns today's date in the session's time zone.",
    example: "SELECT CURRENT_DATE",
    snippet: "CURRENT_DATE$0",
    docPath: "r_CURRENT_DATE_function",
  },
  {
    name: "DATE_CMP",
    signature: "DATE_CMP(date1, date2) -> INTEGER",
    description:
      "Compares two dates and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example: "SELECT DATE_CMP(DATE '2024-03-15', DATE '2024-01-01'); -- 1",
    snippet: "DATE_CMP($1, $2)$0",
  },
  {
    name: "DATE_CMP_TIMESTAMP",
    signature: "DATE_CMP_TIMESTAMP(date, timestamp) -> INTEGER",
    description:
      "Compares a date with a timestamp and returns -1, 0 or 1 when the date is earlier, the same or later.",
    example: "SELECT DATE_CMP_TIMESTAMP(DATE '2024-01-01', TIMESTAMP '2024-03-15 10:30:45'); -- -1",
    snippet: "DATE_CMP_TIMESTAMP($1, $2)$0",
  },
  {
    name: "DATE_CMP_TIMESTAMPTZ",
    signature: "DATE_CMP_TIMESTAMPTZ(date, timestamptz) -> INTEGER",
    description:
      "Compares a date with a timestamp with time zone and returns -1, 0 or 1 when the date is earlier, the same or later.",
    example:
      "SELECT DATE_CMP_TIMESTAMPTZ(DATE '2024-01-01', '2024-06-01 12:00:00+00'::TIMESTAMPTZ); -- -1",
    snippet: "DATE_CMP_TIMESTAMPTZ($1, $2)$0",
  },
  {
    name: "DATEADD",
    signature:
      "DATEADD(datepart, interval, {date|time|timetz|timestamp}) -> TIMESTAMP | TIME | TIMETZ",
    description:
      "Adds a number of units such as days or months to a date or time; a negative number goes back.",
    example: "SELECT DATEADD(day, 7, '2024-03-15')",
    snippet: "DATEADD($1, $2, $3)$0",
    docPath: "r_DATEADD_function",
  },
  {
    name: "DATEDIFF",
    signature: "DATEDIFF(datepart, start, end) -> BIGINT",
    description:
      "Counts the boundaries of the unit that are crossed from start to end; negative when the end is earlier.",
    example: "SELECT DATEDIFF(day, '2024-03-01', '2024-03-15'); -- 14",
    snippet: "DATEDIFF($1, $2, $3)$0",
    docPath: "r_DATEDIFF_function",
  },
  {
    name: "DATE_PART",
    signature: "DATE_PART(datepart, {date|timestamp}) -> DOUBLE PRECISION",
    description: "Returns one field of a date or time, such as the year or the hour, as a number.",
    example: "SELECT DATE_PART(year, TIMESTAMP '2024-03-15 10:30:45'); -- 2024",
    snippet: "DATE_PART($1, $2)$0",
    docPath: "r_DATE_PART_function",
  },
  {
    name: "DATE_PART_YEAR",
    signature: "DATE_PART_YEAR(date) -> INTEGER",
    description: "Returns the year of a date as a number.",
    example: "SELECT DATE_PART_YEAR(DATE '2024-03-15'); -- 2024",
    snippet: "DATE_PART_YEAR($1)$0",
  },
  {
    name: "DATE_TRUNC",
    signature: "DATE_TRUNC('unit', timestamp) -> TIMESTAMP",
    description:
      "Returns the start of the unit, such as the day or the month, in which a time lies. A week begins on Monday.",
    example: "SELECT DATE_TRUNC('month', TIMESTAMP '2024-03-15 10:30:45')",
    snippet: "DATE_TRUNC('$1', $2)$0",
  },
  {
    name: "EXTRACT",
    signature: "EXTRACT(part FROM timestamp) -> INTEGER | DOUBLE PRECISION",
    description: "Returns one field of a date or time, such as YEAR or MONTH, as a number.",
    example: "SELECT EXTRACT(YEAR FROM DATE '2024-03-15'); -- 2024",
    snippet: "EXTRACT($1 FROM $2)$0",
    docPath: "r_EXTRACT_function",
  },
  {
    name: "GETDATE",
    signature: "GETDATE() -> TIMESTAMP",
    description:
      "Returns the time at which the current statement began, in the session's time zone.",
    example: "SELECT GETDATE()",
    snippet: "GETDATE()$0",
  },
  {
    name: "INTERVAL_CMP",
    signature: "INTERVAL_CMP(interval1, interval2) -> INTEGER",
    description:
      "Compares two intervals and returns -1, 0 or 1 when the first is shorter, equal or longer.",
    example: "SELECT INTERVAL_CMP('36 hours', '2 days'); -- -1",
    snippet: "INTERVAL_CMP($1, $2)$0",
  },
  {
    name: "LAST_DAY",
    signature: "LAST_DAY(date) -> DATE",
    description: "Returns the last day of the month in which the date lies.",
    example: "SELECT LAST_DAY(DATE '2024-03-15'); -- 2024-03-31",
    snippet: "LAST_DAY($1)$0",
  },
  {
    name: "MONTHS_BETWEEN",
    signature: "MONTHS_BETWEEN(date1, date2) -> FLOAT8",
    description:
      "Returns the first date minus the second in months, with a fraction when their days of the month differ, unless both are the last of their months.",
    example: "SELECT MONTHS_BETWEEN(DATE '2024-03-15', DATE '2024-01-15'); -- 2",
    snippet: "MONTHS_BETWEEN($1, $2)$0",
    docPath: "r_MONTHS_BETWEEN_function",
  },
  {
    name: "NEXT_DAY",
    signature: "NEXT_DAY(date, 'weekday') -> DATE",
    description: "Returns the nearest date after the given one that falls on the named weekday.",
    example: "SELECT NEXT_DAY(DATE '2024-03-15', 'Monday'); -- 2024-03-18",
    snippet: "NEXT_DAY($1, '$2')$0",
  },
  {
    name: "SYSDATE",
    signature: "SYSDATE -> TIMESTAMP",
    description:
      "Returns the time at which the current transaction began, in the session's time zone.",
    example: "SELECT SYSDATE",
    snippet: "SYSDATE$0",
  },
  {
    name: "TIMEOFDAY",
    signature: "TIMEOFDAY() -> VARCHAR",
    description: "Returns the current weekday, date and time as a text.",
    example: "SELECT TIMEOFDAY()",
    snippet: "TIMEOFDAY()$0",
    docPath: "r_TIMEOFDAY_function",
  },
  {
    name: "TIMESTAMP_CMP",
    signature: "TIMESTAMP_CMP(timestamp1, timestamp2) -> INTEGER",
    description:
      "Compares a timestamp with another and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example: "SELECT TIMESTAMP_CMP(TIMESTAMP '2024-03-15 10:30:45', GETDATE()); -- -1",
    snippet: "TIMESTAMP_CMP($1, $2)$0",
  },
  {
    name: "TIMESTAMP_CMP_DATE",
    signature: "TIMESTAMP_CMP_DATE(timestamp, date) -> INTEGER",
    description:
      "Compares a timestamp with a date and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example: "SELECT TIMESTAMP_CMP_DATE(TIMESTAMP '2024-03-15 10:30:45', CURRENT_DATE); -- -1",
    snippet: "TIMESTAMP_CMP_DATE($1, $2)$0",
  },
  {
    name: "TIMESTAMP_CMP_TIMESTAMPTZ",
    signature: "TIMESTAMP_CMP_TIMESTAMPTZ(timestamp, timestamptz) -> INTEGER",
    description:
      "Compares a timestamp with one that has a time zone and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example:
      "SELECT TIMESTAMP_CMP_TIMESTAMPTZ(TIMESTAMP '2024-03-15 10:30:45', '2024-06-01 12:00:00+00'::TIMESTAMPTZ); -- -1",
    snippet: "TIMESTAMP_CMP_TIMESTAMPTZ($1, $2)$0",
  },
  {
    name: "TIMESTAMPTZ_CMP",
    signature: "TIMESTAMPTZ_CMP(timestamptz1, timestamptz2) -> INTEGER",
    description:
      "Compares a timestamp that has a time zone with another and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example:
      "SELECT TIMESTAMPTZ_CMP('2024-06-01 12:00:00+00'::TIMESTAMPTZ, '2024-03-15 10:30:45+00'); -- 1",
    snippet: "TIMESTAMPTZ_CMP($1, $2)$0",
  },
  {
    name: "TIMESTAMPTZ_CMP_DATE",
    signature: "TIMESTAMPTZ_CMP_DATE(timestamptz, date) -> INTEGER",
    description:
      "Compares a timestamp that has a time zone with a date and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example:
      "SELECT TIMESTAMPTZ_CMP_DATE('2024-06-01 12:00:00+00'::TIMESTAMPTZ, DATE '2024-03-15'); -- 1",
    snippet: "TIMESTAMPTZ_CMP_DATE($1, $2)$0",
  },
  {
    name: "TIMESTAMPTZ_CMP_TIMESTAMP",
    signature: "TIMESTAMPTZ_CMP_TIMESTAMP(timestamptz, timestamp) -> INTEGER",
    description:
      "Compares a timestamp that has a time zone with one without and returns -1, 0 or 1 when the first is earlier, the same or later.",
    example:
      "SELECT TIMESTAMPTZ_CMP_TIMESTAMP('2024-06-01 12:00:00+00'::TIMESTAMPTZ, TIMESTAMP '2024-03-15 10:30:45'); -- 1",
    snippet: "TIMESTAMPTZ_CMP_TIMESTAMP($1, $2)$0",
  },
  {
    name: "TIMEZONE",
    signature: "TIMEZONE('timezone', {timestamp|timestamptz}) -> TIMESTAMPTZ | TIMESTAMP",
    description:
      "Gives the instant that a local time means in a zone, or an instant's local time there.",
    example: "SELECT TIMEZONE('UTC', TIMESTAMP '2024-03-15 10:30:45')",
    snippet: "TIMEZONE('$1', $2)$0",
  },
  {
    name: "TO_TIMESTAMP",
    signature: "TO_TIMESTAMP(string, 'format' [, is_strict]) -> TIMESTAMPTZ",
    description:
      "Reads a timestamp from a text after a template. Unless strict, a field beyond its range runs over into the next.",
    example: "SELECT TO_TIMESTAMP('2024-03-15 10:30', 'YYYY-MM-DD HH24:MI')",
    snippet: "TO_TIMESTAMP($1, '$2')$0",
  },
  {
    name: "TRUNC",
    signature: "TRUNC(timestamp) -> DATE",
    description: "Returns the date of a timestamp, without its time of day.",
    example: "SELECT TRUNC(TIMESTAMP '2024-03-15 10:30:45'); -- 2024-03-15",
    snippet: "TRUNC($1)$0",
    docPath: "r_TRUNC_date",
  },
];
