/**
 * Sees to the memory of the whole sandbox process. An isolate's own limit knows the engine's heap and plain
 * buffers only, not what a date formatter takes, for instance; and of an isolate that the engine has given
 * up nothing is ever freed. So a process that grows too large ends itself, and the host starts a new one.
 */
export const RUN_LIMIT_MB = 2_048;
const PROCESS_LIMIT_MB = 1_024;
const CHECK_EVERY_MS = 100;
/** In which the answers of the open runs leave the process. */
const LAST_ANSWERS_MS = 250;

const openRuns = new Set<(reason: Error) => void>();
let checks: NodeJS.Timeout | undefined;

/** Gives the function to call at the run's end. */
export function watchMemoryOfRun(fail: (reason: Error) => void): () => void {
  openRuns.add(fail);
  checks ??= setInterval(endWhenTooLarge, CHECK_EVERY_MS);
  return () => {
    openRuns.delete(fail);
    if (openRuns.size > 0) return;
    clearInterval(checks);
    checks = undefined;
  };
}

/** Also for the moment after an isolate was lost, when no run may be open. */
export function endWhenTooLarge(): void {
  const limitMb = openRuns.size * RUN_LIMIT_MB + PROCESS_LIMIT_MB;
  if (process.memoryUsage.rss() / 2 ** 20 <= limitMb) return;
  console.error(`[dcp-sandbox-child] Plugins took more than ${limitMb} MB, so this process ends`);
  for (const fail of openRuns) fail(new Error("The running plugins took too much memory"));
  // Not process.exit(): an isolate in an endless loop would hold it up.
  setTimeout(() => process.kill(process.pid, "SIGKILL"), LAST_ANSWERS_MS);
}
