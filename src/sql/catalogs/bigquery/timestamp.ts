/** The timestamp functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for instants: reading and writing them as text, shifting,
 * comparing and truncating them, and converting them to and from numbers counted from 1970. An
 * instant has no time zone of its own, so a zone matters only where text or calendar units are
 * involved, and UTC applies when none is given. The snippets leave out that optional zone.
 * CURRENT_TIMESTAMP takes no argument, so its snippet has no stop but $0.
 */
export const timestampFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_TIMESTAMP",
    signature: "CURRENT_TIMESTAMP() -> TIMESTAMP",
    description: "Returns the current date and time, the same throughout the statement.",
    example: "SELECT CURRENT_TIMESTAMP()",
    snippet: "CURRENT_TIMESTAMP()$0",
  },
  {
    name: "FORMAT_TIMESTAMP",
    signature: "FORMAT_TIMESTAMP(format_string, timestamp_expression[, time_zone]) -> STRING",
    description: "Writes an instant as text after a format with % codes, which comes first.",
    example: "SELECT FORMAT_TIMESTAMP('%R', TIMESTAMP '2024-03-15 10:30:45'); -- 10:30",
    snippet: "FORMAT_TIMESTAMP($1, $2)$0",
  },
  {
    name: "PARSE_TIMESTAMP",
    signature: "PARSE_TIMESTAMP(format_string, timestamp_string[, time_zone]) -> TIMESTAMP",
    description: "Reads an instant from a text after a format with % codes, which comes first.",
    example: "SELECT PARSE_TIMESTAMP('%F %X', '2024-03-15 10:30:45')",
    snippet: "PARSE_TIMESTAMP($1, $2)$0",
  },
  {
    name: "STRING",
    signature: "STRING(timestamp_expression[, time_zone]) -> STRING",
    description: "Writes an instant as text with its offset, in the given time zone or in UTC.",
    example: "SELECT STRING(TIMESTAMP '2024-03-15 10:30:45', 'UTC'); -- 2024-03-15 10:30:45+00",
    snippet: "STRING($1)$0",
  },
  {
    name: "TIMESTAMP",
    signature: "TIMESTAMP(expression[, time_zone]) -> TIMESTAMP",
    description:
      "Converts a text, date or datetime to an instant, reading it in the given time zone or in UTC.",
    example: "SELECT TIMESTAMP('2024-03-15 10:30:45', 'Europe/Oslo'); -- 2024-03-15 09:30:45 UTC",
    snippet: "TIMESTAMP($1)$0",
  },
  {
    name: "TIMESTAMP_ADD",
    signature:
      "TIMESTAMP_ADD(timestamp_expression, INTERVAL int64_expression date_part) -> TIMESTAMP",
    description: "Moves an instant forward by an interval, where a day is always 24 hours.",
    example:
      "SELECT TIMESTAMP_ADD(TIMESTAMP '2024-03-15 10:30:45', INTERVAL 2 HOUR); -- 2024-03-15 12:30:45 UTC",
    snippet:
      "TIMESTAMP_ADD($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIMESTAMP_DIFF",
    signature: "TIMESTAMP_DIFF(end_timestamp, start_timestamp, part) -> INT64",
    description:
      "Returns the first instant minus the second in whole units, of which DAY is the largest that timestamps allow.",
    example:
      "SELECT TIMESTAMP_DIFF(TIMESTAMP '2024-03-15 10:30:45', TIMESTAMP '2024-03-15', HOUR); -- 10",
    snippet: "TIMESTAMP_DIFF($2, $3, ${1|DAY,HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIMESTAMP_MICROS",
    signature: "TIMESTAMP_MICROS(int64_expression) -> TIMESTAMP",
    description:
      "Returns the instant that lies the given number of microseconds after the start of 1970 in UTC.",
    example: "SELECT TIMESTAMP_MICROS(1710498645000000); -- 2024-03-15 10:30:45 UTC",
    snippet: "TIMESTAMP_MICROS($1)$0",
  },
  {
    name: "TIMESTAMP_MILLIS",
    signature: "TIMESTAMP_MILLIS(int64_expression) -> TIMESTAMP",
    description:
      "Returns the instant that lies the given number of milliseconds after the start of 1970 in UTC.",
    example: "SELECT TIMESTAMP_MILLIS(1710498645000); -- 2024-03-15 10:30:45 UTC",
    snippet: "TIMESTAMP_MILLIS($1)$0",
  },
  {
    name: "TIMESTAMP_SECONDS",
    signature: "TIMESTAMP_SECONDS(int64_expression) -> TIMESTAMP",
    description:
      "Returns the instant that lies the given number of seconds after the start of 1970 in UTC.",
    example: "SELECT TIMESTAMP_SECONDS(1710498645); -- 2024-03-15 10:30:45 UTC",
    snippet: "TIMESTAMP_SECONDS($1)$0",
  },
  {
    name: "TIMESTAMP_SUB",
    signature:
      "TIMESTAMP_SUB(timestamp_expression, INTERVAL int64_expression date_part) -> TIMESTAMP",
    description: "Moves an instant back by an interval, where a day is always 24 hours.",
    example:
      "SELECT TIMESTAMP_SUB(TIMESTAMP '2024-03-15 10:30:45', INTERVAL 2 HOUR); -- 2024-03-15 08:30:45 UTC",
    snippet:
      "TIMESTAMP_SUB($3, INTERVAL $2 ${1|DAY,HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIMESTAMP_TRUNC",
    signature: "TIMESTAMP_TRUNC(timestamp_expression, part[, time_zone]) -> TIMESTAMP",
    description:
      "Returns the start of the unit in which an instant lies, in the given time zone or in UTC.",
    example: "SELECT TIMESTAMP_TRUNC(TIMESTAMP '2024-03-15 10:30:45', DAY)",
    snippet:
      "TIMESTAMP_TRUNC($2, ${1|DAY,HOUR,MINUTE,SECOND,WEEK,ISOWEEK,MONTH,QUARTER,YEAR,ISOYEAR,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "UNIX_MICROS",
    signature: "UNIX_MICROS(timestamp_expression) -> INT64",
    description: "Returns the whole microseconds from the start of 1970 in UTC to an instant.",
    example: "SELECT UNIX_MICROS(TIMESTAMP '2024-03-15 10:30:45'); -- 1710498645000000",
    snippet: "UNIX_MICROS($1)$0",
  },
  {
    name: "UNIX_MILLIS",
    signature: "UNIX_MILLIS(timestamp_expression) -> INT64",
    description: "Returns the whole milliseconds from the start of 1970 in UTC to an instant.",
    example: "SELECT UNIX_MILLIS(TIMESTAMP '2024-03-15 10:30:45'); -- 1710498645000",
    snippet: "UNIX_MILLIS($1)$0",
  },
  {
    name: "UNIX_SECONDS",
    signature: "UNIX_SECONDS(timestamp_expression) -> INT64",
    description: "Returns the whole seconds from the start of 1970 in UTC to an instant.",
    example: "SELECT UNIX_SECONDS(TIMESTAMP '2024-03-15 10:30:45'); -- 1710498645",
    snippet: "UNIX_SECONDS($1)$0",
  },
];
