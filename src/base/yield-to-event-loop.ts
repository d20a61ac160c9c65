import { setTimeout as delay, setImmediate as endOfRound } from "node:timers/promises";

/**
 * Lets timers and input be handled between two long steps. `setImmediate` alone returns before
 * waiting timers have run, and a timer alone can return before waiting input is handled.
 */
export async function yieldToEventLoop(): Promise<void> {
  await endOfRound();
  await delay(1);
}
