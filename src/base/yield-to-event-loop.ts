import { setTimeout as delay, setImmediate as endOfRound } from "node:timers/promises";

/**
 * Parts two long steps. `setImmediate` alone comes before the timers that wait, and a timer that is set
 * in a timer can come before the input that waits.
 */
export async function yieldToEventLoop(): Promise<void> {
  await endOfRound();
  await delay(1);
}
