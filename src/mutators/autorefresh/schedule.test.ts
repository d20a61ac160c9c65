/*
 * Runs `scheduleForInsert` and `scheduleForUpdate` over tables of changes and compares the columns
 * they return. An insert depends on its arguments alone, while an update is also given a stored
 * schedule, or undefined to stand for a client. No row touches a database, since both functions
 * compute their result from plain values.
 */
import { expect, it } from "vitest";
import {
  type ScheduleArgs,
  type StoredSchedule,
  scheduleForInsert,
  scheduleForUpdate,
} from "./schedule.ts";

type Change = Omit<ScheduleArgs, "timestamp">;
/**
 * Small but not zero, so that a result shows how it came about: 5 is due at once, and 3_600_005 is
 * an hour of 3600 * 1000 ms after the change.
 */
const timestamp = 5;
/**
 * `scheduleConfig` is null, so the old interval of 3600 has to come from `intervalSeconds`.
 */
const hourly: StoredSchedule = {
  triggerMode: "interval",
  intervalSeconds: 3600,
  scheduleConfig: null,
  hasNextDueAt: true,
};
/**
 * Has no old interval, so a new one of 60 does not count as shorter. It is due at 60_005 and not
 * at 5.
 */
const onChange: StoredSchedule = {
  triggerMode: "data_change",
  intervalSeconds: null,
  scheduleConfig: null,
  hasNextDueAt: false,
};

// `toMatchObject` compares just the columns that a row lists, so some rows leave out the mode or
// the config.
it.each<[Change, object]>([
  [
    { intervalSeconds: 3600 },
    {
      triggerMode: "interval",
      scheduleConfig: { type: "interval", intervalSeconds: 3600 },
      nextDueAt: 3_600_005,
    },
  ],
  // `scheduleConfig` takes precedence over `intervalSeconds`.
  [
    { intervalSeconds: 1, scheduleConfig: { type: "utc_daily" } },
    { intervalSeconds: 86_400, nextDueAt: 86_400_005 },
  ],
  [
    { intervalSeconds: 1, scheduleConfig: null },
    { intervalSeconds: null, nextDueAt: null },
  ],
  [
    { intervalSeconds: 1, triggerMode: "data_change" },
    { intervalSeconds: 1, nextDueAt: null },
  ],
])("schedules a new subscription with %j", (change, expected) => {
  expect(scheduleForInsert({ ...change, timestamp })).toMatchObject(expected);
});

it.each<
  [
    rule: string,
    stored: StoredSchedule | undefined,
    change: Change,
    triggerMode: string | undefined,
    nextDueAt: number | null | undefined,
  ]
>([
  ["a shorter interval makes it due now", hourly, { intervalSeconds: 600 }, undefined, 5],
  [
    "a longer interval makes it due after that interval",
    hourly,
    { intervalSeconds: 7200 },
    undefined,
    7_200_005,
  ],
  ["the same interval keeps the due time", hourly, { intervalSeconds: 3600 }, undefined, undefined],
  ["no schedule clears the due time", hourly, { scheduleConfig: null }, undefined, null],
  ["another timed mode keeps the due time", hourly, { triggerMode: "both" }, "both", undefined],
  [
    "another timed mode sets a missing due time",
    { ...hourly, hasNextDueAt: false },
    { triggerMode: "both" },
    "both",
    3_600_005,
  ],
  [
    "refreshing only on data changes clears the due time",
    hourly,
    { triggerMode: "data_change", intervalSeconds: 600 },
    "data_change",
    null,
  ],
  [
    "an interval also changes the mode to timed",
    onChange,
    { intervalSeconds: 60 },
    "interval",
    60_005,
  ],
  [
    "a client leaves the due time to the server",
    undefined,
    { intervalSeconds: 60 },
    undefined,
    undefined,
  ],
])("when a subscription is updated, %s", (_, stored, change, triggerMode, nextDueAt) => {
  // Here undefined is an expected result too: the update must leave that column as it is. Null, in
  // contrast, clears the due time.
  expect(scheduleForUpdate({ ...change, timestamp }, stored)).toMatchObject({
    triggerMode,
    nextDueAt,
  });
});
