/** Limits how often a vendor gets requests from all runs of the process together. */
import { type Clock, Effect } from "effect";

/** Delays requests with the same key, so that they start at least `intervalMs` apart. */
export function requestPacer(intervalMs: number): (key: string) => Effect.Effect<void> {
  // Each clock has its own schedule, so that tests with a fake clock do not affect real requests.
  const slots = new WeakMap<Clock.Clock, Map<string, number>>();
  return (key) =>
    Effect.clockWith((clock) => {
      const nextStart = slots.get(clock) ?? new Map<string, number>();
      slots.set(clock, nextStart);
      // This clock is monotonic. The one for milliseconds jumps when the system time is corrected.
      const now = Number(clock.unsafeCurrentTimeNanos()) / 1_000_000;
      const start = Math.max(now, nextStart.get(key) ?? now);
      nextStart.set(key, start + intervalMs);
      return Effect.sleep(Math.ceil(start - now));
    });
}
