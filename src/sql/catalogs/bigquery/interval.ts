/** The interval functions of Google BigQuery. */
import type { FunctionEntry } from "../format.ts";

/**
 * Describes functions that normalize or build INTERVAL values. The JUSTIFY entries differ in which
 * units they carry over: 35 days become 1 month 5 days, and 27 hours become 1 day 3 hours.
 * JUSTIFY_INTERVAL does both steps, so 800 hours are first 33 days 8 hours and then 1 month 3 days
 * 8 hours. The MAKE_INTERVAL template offers just the first three positions, year, month and day,
 * which leaves the time parts at 0.
 */
export const intervalFunctions: readonly FunctionEntry[] = [
  {
    name: "JUSTIFY_DAYS",
    signature: "JUSTIFY_DAYS(interval_expression) -> INTERVAL",
    description: "Rewrites an interval so that each 30 days become a month.",
    example: "SELECT JUSTIFY_DAYS(INTERVAL 35 DAY)",
    snippet: "JUSTIFY_DAYS($1)$0",
  },
  {
    name: "JUSTIFY_HOURS",
    signature: "JUSTIFY_HOURS(interval_expression) -> INTERVAL",
    description: "Rewrites an interval so that each 24 hours become a day.",
    example: "SELECT JUSTIFY_HOURS(INTERVAL 27 HOUR)",
    snippet: "JUSTIFY_HOURS($1)$0",
  },
  {
    name: "JUSTIFY_INTERVAL",
    signature: "JUSTIFY_INTERVAL(interval_expression) -> INTERVAL",
    description:
      "Rewrites an interval so that each 24 hours become a day and each 30 days a month.",
    example: "SELECT JUSTIFY_INTERVAL(INTERVAL 800 HOUR)",
    snippet: "JUSTIFY_INTERVAL($1)$0",
  },
  {
    name: "MAKE_INTERVAL",
    signature: "MAKE_INTERVAL([year][, month][, day][, hour][, minute][, second]) -> INTERVAL",
    description: "Builds an interval from numbers, each 0 unless given.",
    example: "SELECT MAKE_INTERVAL(1, 6, 15); -- 1-6 15 0:0:0",
    snippet: "MAKE_INTERVAL($1, $2, $3)$0",
  },
];
