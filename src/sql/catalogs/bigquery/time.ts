/** The time functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * A constant list of help records for times of day without a date. Where a function takes a unit,
 * stop 1 of its snippet is a choice list, although the unit stands last in the call; the lists end
 * at HOUR because a time of day has no larger unit.
 */
export const timeFunctions: readonly FunctionEntry[] = [
  {
    name: "CURRENT_TIME",
    signature: "CURRENT_TIME([time_zone]) -> TIME",
    description: "Returns the current time of day in the given time zone, or in UTC.",
    example: "SELECT CURRENT_TIME()",
    snippet: "CURRENT_TIME()$0",
  },
  {
    name: "FORMAT_TIME",
    signature: "FORMAT_TIME(format_string, time_expression) -> STRING",
    description: "Writes a time of day as text after a format with % codes, which comes first.",
    example: "SELECT FORMAT_TIME('%R', TIME '10:30:45'); -- 10:30",
    snippet: "FORMAT_TIME($1, $2)$0",
  },
  {
    name: "PARSE_TIME",
    signature: "PARSE_TIME(format_string, time_string) -> TIME",
    description: "Reads a time of day from a text after a format with % codes, which comes first.",
    example: "SELECT PARSE_TIME('%R', '10:30')",
    snippet: "PARSE_TIME($1, $2)$0",
  },
  {
    name: "TIME",
    signature: "TIME(hour, minute, second) -> TIME",
    description:
      "Builds a time of day from its three numbers, or takes it from a single datetime or timestamp.",
    example: "SELECT TIME(10, 30, 45); -- 10:30:45",
    snippet: "TIME($1, $2, $3)$0",
  },
  {
    name: "TIME_ADD",
    signature: "TIME_ADD(time_expression, INTERVAL int64_expression part) -> TIME",
    description: "Moves a time of day forward by an interval, wrapping around at midnight.",
    example: "SELECT TIME_ADD(TIME '10:30:45', INTERVAL 2 HOUR); -- 12:30:45",
    snippet: "TIME_ADD($3, INTERVAL $2 ${1|HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIME_DIFF",
    signature: "TIME_DIFF(end_time, start_time, part) -> INT64",
    description:
      "Counts the boundaries of the unit between two times of day, positive when the first is later.",
    example: "SELECT TIME_DIFF(TIME '10:30:00', TIME '10:00:00', MINUTE); -- 30",
    snippet: "TIME_DIFF($2, $3, ${1|HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIME_SUB",
    signature: "TIME_SUB(time_expression, INTERVAL int64_expression part) -> TIME",
    description: "Moves a time of day back by an interval, wrapping around at midnight.",
    example: "SELECT TIME_SUB(TIME '10:30:45', INTERVAL 2 HOUR); -- 08:30:45",
    snippet: "TIME_SUB($3, INTERVAL $2 ${1|HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
  {
    name: "TIME_TRUNC",
    signature: "TIME_TRUNC(time_expression, part) -> TIME",
    description: "Returns the start of the unit in which a time of day lies.",
    example: "SELECT TIME_TRUNC(TIME '10:30:45', HOUR)",
    snippet: "TIME_TRUNC($2, ${1|HOUR,MINUTE,SECOND,MILLISECOND,MICROSECOND|})$0",
  },
];
