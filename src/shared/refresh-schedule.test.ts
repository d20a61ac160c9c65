import { expect, it } from "vitest";
import { decodeScheduleConfig, scheduleIntervalSeconds } from "./refresh-schedule.ts";

it.each([
  { stored: { type: "interval", intervalSeconds: 60, note: "x" }, seconds: 60 },
  { stored: { type: "interval", intervalSeconds: 0 }, seconds: null },
  { stored: { type: "utc_daily" }, seconds: 86_400 },
  { stored: null, seconds: null },
])("the schedule $stored runs every $seconds seconds", ({ stored, seconds }) => {
  expect(scheduleIntervalSeconds(decodeScheduleConfig(stored))).toBe(seconds);
});
