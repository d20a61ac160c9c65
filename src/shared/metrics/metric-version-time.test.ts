/*
 * Checks that the next version time is the largest of the current time and the two saved times
 * plus 1 ms, each truncated first: 1500.7 gives 1501.
 */
import { expect, it } from "vitest";
import { nextVersionTimestampMs } from "./metric-version-time.ts";

it.each([
  { now: 1000, updated: 1500.7, created: 1200, next: 1501 },
  { now: 1000, updated: 900, created: 1000, next: 1001 },
  { now: 2000.9, updated: 1500, created: 1200, next: 2000 },
])(
  "now $now, last change $updated, last version $created: the next version gets $next",
  (times) => {
    expect(
      nextVersionTimestampMs({
        nowMs: times.now,
        metricUpdatedAtMs: times.updated,
        latestVersionCreatedAtMs: times.created,
      }),
    ).toBe(times.next);
  },
);
