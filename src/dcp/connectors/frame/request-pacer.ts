/** The pace that a vendor allows, kept by all runs of the process together. */
import { type Clock, Effect } from "effect";

/** Lets requests of one key start at least `intervalMs` apart, in the order in which they ask. */
export function requestPacer(intervalMs: number): (key: string) => Effect.Effect<void> {
  // Each clock has slots of its own, so that a test clock neither waits for real requests nor holds them up.
  const slots = new WeakMap<Clock.Clock, Map<string, number>>();
  return (key) =>
    Effect.clockWith((clock) => {
      const nextStart = slots.get(clock) ?? new Map<string, number>();
      slots.set(clock, nextStart);
      // These nanoseconds go on evenly when the computer's time is corrected; its milliseconds don't.
      const now = Number(clock.unsafeCurrentTimeNanos()) / 1_000_000;
      const start = Math.max(now, nextStart.get(key) ?? now);
      nextStart.set(key, start + intervalMs);
      return Effect.sleep(Math.ceil(start - now));
    });
}
