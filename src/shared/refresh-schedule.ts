/** When an automatic refresh runs. */
import { Option, Schema } from "effect";

const DAY_SECONDS = 86_400;

export const ScheduleConfigSchema = Schema.Union(
  Schema.Struct({ type: Schema.Literal("interval"), intervalSeconds: Schema.Positive }),
  Schema.Struct({ type: Schema.Literal("utc_daily") }),
);
export type ScheduleConfig = typeof ScheduleConfigSchema.Type;

export function intervalSchedule(seconds: number): ScheduleConfig {
  return { type: "interval", intervalSeconds: seconds };
}

/** Returns null if there is no schedule, or if it is invalid. */
export function decodeScheduleConfig(value: unknown): ScheduleConfig | null {
  return Option.getOrNull(Schema.decodeUnknownOption(ScheduleConfigSchema)(value));
}

export function scheduleIntervalSeconds(
  schedule: ScheduleConfig | null | undefined,
): number | null {
  switch (schedule?.type) {
    case "interval":
      return schedule.intervalSeconds;
    case "utc_daily":
      return DAY_SECONDS;
    default:
      return null;
  }
}
