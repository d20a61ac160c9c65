/**
 * Watches the memory of the whole sandbox process. An isolate's own limit covers only the engine's
 * heap and plain buffers, but not date formatters, for instance. And the engine never frees the
 * memory of an isolate that it has abandoned. So a process that grows too large ends itself, and
 * the host starts a new one.
 */
import { OUT_OF_MEMORY_SIGNAL } from "../protocol.ts";

export const RUN_LIMIT_MB = 2_048;
const PROCESS_LIMIT_MB = 1_024;
const CHECK_EVERY_MS = 100;

let openRuns = 0;
let checks: NodeJS.Timeout | undefined;

/** Returns a function that must be called when the run ends. */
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

/** Also called after an isolate was lost, since the regular checks stop with the last run. */
export function endWhenTooLarge(): void {
  const limitMb = openRuns * RUN_LIMIT_MB + PROCESS_LIMIT_MB;
  if (process.memoryUsage.rss() / 2 ** 20 <= limitMb) return;
  console.error(`[dcp-sandbox-child] Plugins took more than ${limitMb} MB, so this process ends`);
  // Ends immediately, so that the next run starts in a new process.
  process.kill(process.pid, OUT_OF_MEMORY_SIGNAL);
}
