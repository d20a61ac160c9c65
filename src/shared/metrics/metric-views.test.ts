/*
 * Checks the values used when a metric configuration leaves fields out, and the window lookup for
 * an unknown preset.
 */
import { expect, it } from "vitest";
import {
  calculationViewPresetWindow,
  effectiveMetricTimeGrain,
  metricPeriodComparisonPreset,
} from "./metric-views.ts";

it("uses defaults where a configuration sets nothing", () => {
  expect(effectiveMetricTimeGrain({ inferredTimeGrain: "day", timeGrainOverride: "week" })).toBe(
    "week",
  );
  expect(effectiveMetricTimeGrain({ inferredTimeGrain: "day" })).toBe("day");
  expect(metricPeriodComparisonPreset(undefined)).toBe("previous_period");
  expect(metricPeriodComparisonPreset({ visualizationDefaults: {} })).toBe("previous_period");
  // Plain objects inherit `constructor`, so indexing the table without an own-key check would
  // return a function.
  expect(calculationViewPresetWindow("constructor")).toBeUndefined();
});
