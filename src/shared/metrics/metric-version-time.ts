/**
 * Returns the time of a new metric version in milliseconds. It is later than the metric's last
 * change and its latest version, even if a computer whose clock is ahead saved them.
 */
export function nextVersionTimestampMs(times: {
  readonly nowMs: number;
  readonly metricUpdatedAtMs: number;
  /** The time of the metric's last change if it has no version yet. */
  readonly latestVersionCreatedAtMs: number;
}): number {
  return Math.max(
    Math.trunc(times.nowMs),
    Math.trunc(times.metricUpdatedAtMs) + 1,
    Math.trunc(times.latestVersionCreatedAtMs) + 1,
  );
}
