/**
 * Sees to the memory of the whole sandbox process. An isolate's own limit knows the engine's heap and plain
 * buffers only, not what a date formatter takes, for instance; and of an isolate that the engine has given
 * up nothing is ever freed. So a process that grows too large ends itself, and the host starts a new one.
 */
import { OUT_OF_MEMORY_SIGNAL } from "../protocol.ts";

export const RUN_LIMIT_MB = 2_048;
const PROCESS_LIMIT_MB = 1_024;
const CHECK_EVERY_MS = 100;

let openRuns = 0;
let checks: NodeJS.Timeout | undefined;

/** Gives the function to call at the run's end. */
export function watchMemoryOfRun(): () => void {
  openRuns += 1;
  checks ??= setInterval(endWhenTooLarge, CHECK_EVERY_MS);
  return () => {
    openRuns -= 1;
    if (openRuns > 0) return;
    clearInterval(checks);
    checks = undefined;
  };
}

/** Also for the moment after an isolate was lost, when no run may be open. */
export function endWhenTooLarge(): void {
  const limitMb = openRuns * RUN_LIMIT_MB + PROCESS_LIMIT_MB;
  if (process.memoryUsage.rss() / 2 ** 20 <= limitMb) return;
  console.error(`[dcp-sandbox-child] Plugins took more than ${limitMb} MB, so this process ends`);
  // At once: a run that begins now belongs into the next process.
  process.kill(process.pid, OUT_OF_MEMORY_SIGNAL);
}
