import { setTimeout as delay } from "node:timers/promises";

/** Parts two long steps. `setImmediate` would not: it comes before the timers and input that wait. */
export const letOthersRun = (): Promise<void> => delay(1);
