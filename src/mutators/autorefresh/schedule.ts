/**
 * Computes when a subscription to automatic refreshes is next due, after a change of its trigger
 * mode or schedule.
 */
import { Schema } from "effect";
import {
  type ScheduleConfig,
  intervalSchedule,
  scheduleIntervalSeconds,
} from "../../shared/refresh-schedule.ts";

export const TriggerMode = Schema.Literal("data_change", "interval", "both");
export type TriggerMode = typeof TriggerMode.Type;

export interface ScheduleArgs {
  readonly triggerMode?: TriggerMode | undefined;
  readonly intervalSeconds?: number | null | undefined;
  readonly scheduleConfig?: ScheduleConfig | null | undefined;
  readonly timestamp: number;
}

/** A schedule in both of its stored forms. */
export interface Schedule {
  readonly scheduleConfig: ScheduleConfig | null;
  readonly intervalSeconds: number | null;
}

export interface StoredSchedule extends Schedule {
  readonly triggerMode: TriggerMode | null;
  readonly hasNextDueAt: boolean;
}

/** Returns the schedule columns of a new subscription. */
export function scheduleForInsert(args: ScheduleArgs) {
  const { triggerMode = "interval", timestamp } = args;
  const schedule = normalizedSchedule(args) ?? { scheduleConfig: null, intervalSeconds: null };
  return {
    triggerMode,
    ...schedule,
    nextDueAt: dueTime(triggerMode, schedule.intervalSeconds, timestamp),
  };
}

/**
 * Returns the columns that change. Undefined leaves a column as it is. A client has no `stored`
 * schedule, and leaves the due time to the server.
 */
export function scheduleForUpdate(args: ScheduleArgs, stored: StoredSchedule | undefined) {
  const schedule = normalizedSchedule(args);
  // A subscription that refreshes only on data changes would ignore the new interval, so its
  // trigger mode changes too.
  const becomesTimed =
    stored?.triggerMode === "data_change" && typeof schedule?.intervalSeconds === "number";
  const triggerMode = args.triggerMode ?? (becomesTimed ? "interval" : undefined);
  return {
    triggerMode,
    ...schedule,
    nextDueAt: stored && nextDueAtForUpdate(stored, triggerMode, schedule, args.timestamp),
  };
}

/**
 * Returns undefined if the arguments do not change the schedule. `scheduleConfig` takes precedence
 * over `intervalSeconds`, even if it is null.
 */
function normalizedSchedule({
  scheduleConfig,
  intervalSeconds,
}: ScheduleArgs): Schedule | undefined {
  if (scheduleConfig !== undefined) {
    return { scheduleConfig, intervalSeconds: scheduleIntervalSeconds(scheduleConfig) };
  }
  if (intervalSeconds !== undefined) {
    return {
      intervalSeconds,
      scheduleConfig: intervalSeconds === null ? null : intervalSchedule(intervalSeconds),
    };
  }
  return undefined;
}

/**
 * Returns undefined if the due time does not change. If the interval gets shorter, the subscription
 * is due at once, and not at the end of the old interval.
 */
function nextDueAtForUpdate(
  stored: StoredSchedule,
  newMode: TriggerMode | undefined,
  newSchedule: Schedule | undefined,
  timestamp: number,
): number | null | undefined {
  const oldMode = stored.triggerMode ?? "both";
  const oldSeconds = scheduleIntervalSeconds(stored.scheduleConfig) ?? stored.intervalSeconds;
  const mode = newMode ?? oldMode;
  const seconds = newSchedule ? newSchedule.intervalSeconds : oldSeconds;
  const due = dueTime(mode, seconds, timestamp);
  if (seconds === oldSeconds) {
    const staysOnSchedule = mode === oldMode || (stored.hasNextDueAt && due !== null);
    return staysOnSchedule ? undefined : due;
  }
  const isShortened = seconds !== null && oldSeconds !== null && seconds < oldSeconds;
  return isShortened && mode !== "data_change" ? timestamp : due;
}

function dueTime(
  mode: TriggerMode,
  intervalSeconds: number | null,
  timestamp: number,
): number | null {
  return intervalSeconds && mode !== "data_change" ? timestamp + intervalSeconds * 1000 : null;
}
