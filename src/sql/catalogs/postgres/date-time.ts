/** The date and time functions of PostgreSQL. */
import type { FunctionEntry } from "../format.ts";

/**
 * Catalogs the PostgreSQL functions that read the clock, build dates and times, take them apart,
 * and shift or round them. The entries are independent constant records, and none is computed from
 * another. Where an argument is optional, the signature puts it in square brackets, and the
 * snippet may leave it out: DATE_ADD, DATE_SUBTRACT and MAKE_TIMESTAMPTZ insert no stop for the
 * zone, so the inserted call uses the session's zone. AGE does offer its optional start, as the
 * second stop.
 */
export const dateTimeFunctions: readonly FunctionEntry[] = [
  {
    name: "AGE",
    signature: "AGE(end[, start]) -> interval",
    description:
      "Returns the time from start to end in years, months and days. With one argument it measures from that to today.",
    example: "SELECT AGE(DATE '2024-03-15', DATE '2000-01-01')",
    snippet: "AGE($1, $2)$0",
  },
  {
    name: "CLOCK_TIMESTAMP",
    signature: "CLOCK_TIMESTAMP() -> timestamp with time zone",
    description: "Returns the time of this very call, which advances during a statement.",
    example: "SELECT CLOCK_TIMESTAMP()",
    snippet: "CLOCK_TIMESTAMP()$0",
  },
  {
    name: "STATEMENT_TIMESTAMP",
    signature: "STATEMENT_TIMESTAMP() -> timestamp with time zone",
    description: "Returns the time at which the current statement began.",
    example: "SELECT STATEMENT_TIMESTAMP()",
    snippet: "STATEMENT_TIMESTAMP()$0",
  },
  {
    name: "TRANSACTION_TIMESTAMP",
    signature: "TRANSACTION_TIMESTAMP() -> timestamp with time zone",
    description: "Returns the time at which the current transaction began.",
    example: "SELECT TRANSACTION_TIMESTAMP()",
    snippet: "TRANSACTION_TIMESTAMP()$0",
  },
  {
    name: "NOW",
    signature: "NOW() -> timestamp with time zone",
    description: "Returns the time at which the current transaction began.",
    example: "SELECT NOW()",
    snippet: "NOW()$0",
  },
  {
    name: "CURRENT_DATE",
    signature: "CURRENT_DATE -> date",
    description: "Returns today's date in the session's time zone.",
    example: "SELECT CURRENT_DATE",
    snippet: "CURRENT_DATE$0",
  },
  {
    name: "CURRENT_TIME",
    signature: "CURRENT_TIME -> time with time zone",
    description: "Returns the current time of day in the session's time zone.",
    example: "SELECT CURRENT_TIME",
    snippet: "CURRENT_TIME$0",
  },
  {
    name: "CURRENT_TIMESTAMP",
    signature: "CURRENT_TIMESTAMP -> timestamp with time zone",
    description: "Returns the time at which the current transaction began.",
    example: "SELECT CURRENT_TIMESTAMP",
    snippet: "CURRENT_TIMESTAMP$0",
  },
  {
    name: "LOCALTIME",
    signature: "LOCALTIME -> time",
    description: "Returns the time of day at which the transaction began, without a time zone.",
    example: "SELECT LOCALTIME",
    snippet: "LOCALTIME$0",
  },
  {
    name: "LOCALTIMESTAMP",
    signature: "LOCALTIMESTAMP -> timestamp",
    description: "Returns the date and time at which the transaction began, without a time zone.",
    example: "SELECT LOCALTIMESTAMP",
    snippet: "LOCALTIMESTAMP$0",
  },
  {
    name: "DATE_ADD",
    signature: "DATE_ADD(timestamp, interval[, zone]) -> timestamp with time zone",
    description:
      "Moves a timestamp forward by an interval, following the daylight saving rules of the given or the session's zone.",
    example: "SELECT DATE_ADD(NOW(), INTERVAL '1 day', 'UTC')",
    snippet: "DATE_ADD($1, $2)$0",
  },
  {
    name: "DATE_SUBTRACT",
    signature: "DATE_SUBTRACT(timestamp, interval[, zone]) -> timestamp with time zone",
    description:
      "Moves a timestamp back by an interval, following the daylight saving rules of the given or the session's zone.",
    example: "SELECT DATE_SUBTRACT(NOW(), INTERVAL '1 day', 'UTC')",
    snippet: "DATE_SUBTRACT($1, $2)$0",
  },
  {
    name: "DATE_BIN",
    signature: "DATE_BIN(stride, timestamp, origin) -> timestamp",
    description:
      "Returns the start of the bin in which a timestamp lies, with bins of the given length counted from the origin.",
    example:
      "SELECT DATE_BIN('15 minutes', TIMESTAMP '2024-03-15 10:30:45', TIMESTAMP '2024-01-01')",
    snippet: "DATE_BIN('$1', $2, $3)$0",
  },
  {
    name: "DATE_PART",
    signature: "DATE_PART(part, timestamp) -> double precision",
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
    name: "EXTRACT",
    signature: "EXTRACT(part FROM timestamp) -> numeric",
    description: "Returns one field of a date or time, such as YEAR or MONTH, as a number.",
    example: "SELECT EXTRACT(YEAR FROM DATE '2024-03-15')",
    snippet: "EXTRACT($1 FROM $2)$0",
  },
  {
    name: "ISFINITE",
    signature: "ISFINITE(value) -> boolean",
    description: "Tells whether a date, timestamp or interval is other than infinity.",
    example: "SELECT ISFINITE(DATE '2024-03-15')",
    snippet: "ISFINITE($1)$0",
  },
  {
    name: "JUSTIFY_DAYS",
    signature: "JUSTIFY_DAYS(interval) -> interval",
    description: "Rewrites an interval so that each 30 days become a month.",
    example: "SELECT JUSTIFY_DAYS(INTERVAL '35 days 27 hours')",
    snippet: "JUSTIFY_DAYS($1)$0",
  },
  {
    name: "JUSTIFY_HOURS",
    signature: "JUSTIFY_HOURS(interval) -> interval",
    description: "Rewrites an interval so that each 24 hours become a day.",
    example: "SELECT JUSTIFY_HOURS(INTERVAL '35 days 27 hours')",
    snippet: "JUSTIFY_HOURS($1)$0",
  },
  {
    name: "JUSTIFY_INTERVAL",
    signature: "JUSTIFY_INTERVAL(interval) -> interval",
    description:
      "Rewrites an interval so that 24 hours become a day, 30 days a month, and all parts have one sign.",
    example: "SELECT JUSTIFY_INTERVAL(INTERVAL '35 days 27 hours')",
    snippet: "JUSTIFY_INTERVAL($1)$0",
  },
  {
    name: "MAKE_DATE",
    signature: "MAKE_DATE(year, month, day) -> date",
    description: "Builds a date from its three numbers.",
    example: "SELECT MAKE_DATE(2024, 3, 15)",
    snippet: "MAKE_DATE($1, $2, $3)$0",
  },
  {
    name: "MAKE_INTERVAL",
    signature:
      "MAKE_INTERVAL([years[, months[, weeks[, days[, hours[, mins[, secs]]]]]]]) -> interval",
    description: "Builds an interval from numbers, each 0 unless given.",
    example: "SELECT MAKE_INTERVAL(days => 10)",
    snippet: "MAKE_INTERVAL($1, $2, $3, $4)$0",
  },
  {
    name: "MAKE_TIME",
    signature: "MAKE_TIME(hour, minute, second) -> time",
    description: "Builds a time of day from its three numbers.",
    example: "SELECT MAKE_TIME(10, 30, 45.5)",
    snippet: "MAKE_TIME($1, $2, $3)$0",
  },
  {
    name: "MAKE_TIMESTAMP",
    signature: "MAKE_TIMESTAMP(year, month, day, hour, minute, second) -> timestamp",
    description: "Builds a timestamp from its six numbers.",
    example: "SELECT MAKE_TIMESTAMP(2024, 3, 15, 10, 30, 0)",
    snippet: "MAKE_TIMESTAMP($1, $2, $3, $4, $5, $6)$0",
  },
  {
    name: "MAKE_TIMESTAMPTZ",
    signature:
      "MAKE_TIMESTAMPTZ(year, month, day, hour, minute, second[, zone]) -> timestamp with time zone",
    description:
      "Builds a timestamp from its six numbers, read in the given or the session's time zone.",
    example: "SELECT MAKE_TIMESTAMPTZ(2024, 3, 15, 10, 30, 0)",
    snippet: "MAKE_TIMESTAMPTZ($1, $2, $3, $4, $5, $6)$0",
  },
  {
    name: "TIMEOFDAY",
    signature: "TIMEOFDAY() -> text",
    description: "Returns the time of this very call as a formatted text.",
    example: "SELECT TIMEOFDAY()",
    snippet: "TIMEOFDAY()$0",
  },
  {
    name: "TIMEZONE",
    signature: "TIMEZONE(zone, timestamp) -> timestamp | timestamp with time zone",
    description:
      "Works like AT TIME ZONE: gives an instant's local time in the zone, or the instant that a local time there means.",
    example: "SELECT TIMEZONE('UTC', NOW())",
    snippet: "TIMEZONE('$1', $2)$0",
  },
];
