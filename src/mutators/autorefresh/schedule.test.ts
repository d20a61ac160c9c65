import { expect, it } from "vitest";
import {
  type ScheduleArgs,
  type StoredSchedule,
  scheduleForInsert,
  scheduleForUpdate,
} from "./schedule.ts";

type Change = Omit<ScheduleArgs, "timestamp">;
const timestamp = 5;
const hourly: StoredSchedule = {
  triggerMode: "interval",
  intervalSeconds: 3600,
  scheduleConfig: null,
  hasNextDueAt: true,
};
const onChange: StoredSchedule = {
  triggerMode: "data_change",
  intervalSeconds: null,
  scheduleConfig: null,
  hasNextDueAt: false,
};

it.each<[Change, object]>([
  [
    { intervalSeconds: 3600 },
    {
      triggerMode: "interval",
      scheduleConfig: { type: "interval", intervalSeconds: 3600 },
      nextDueAt: 3_600_005,
    },
  ],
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
])("a new subscription with %j", (change, expected) => {
  expect(scheduleForInsert({ ...change, timestamp })).toMatchObject(expected);
});

it.each<
  [string, StoredSchedule | undefined, Change, string | undefined, number | null | undefined]
>([
  ["a shorter interval is due now", hourly, { intervalSeconds: 600 }, undefined, 5],
  ["a longer one in one interval", hourly, { intervalSeconds: 7200 }, undefined, 7_200_005],
  ["the same one keeps the time", hourly, { intervalSeconds: 3600 }, undefined, undefined],
  ["none is never due", hourly, { scheduleConfig: null }, undefined, null],
  ["another timed mode keeps the time", hourly, { triggerMode: "both" }, "both", undefined],
  [
    "or sets one that is missing",
    { ...hourly, hasNextDueAt: false },
    { triggerMode: "both" },
    "both",
    3_600_005,
  ],
  [
    "following the data clears it",
    hourly,
    { triggerMode: "data_change", intervalSeconds: 600 },
    "data_change",
    null,
  ],
  ["an interval makes it timed", onChange, { intervalSeconds: 60 }, "interval", 60_005],
  ["a client leaves it to the server", undefined, { intervalSeconds: 60 }, undefined, undefined],
])("in an update %s", (_, stored, change, triggerMode, nextDueAt) => {
  expect(scheduleForUpdate({ ...change, timestamp }, stored)).toMatchObject({
    triggerMode,
    nextDueAt,
  });
});
