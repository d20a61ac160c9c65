/**
 * Limits log lines about refused requests. A hostile frame could cause thousands of them a second,
 * and fill the log.
 */

const BETWEEN_LINES_MS = 1_000;

/**
 * Logs the first refusal at once. After that, logs at most once a second: the newest refusal, and
 * how many there were since the last line.
 */
export function logOncePerSecond<Refusal>(
  log: (newest: Refusal, count: number) => void,
): (refusal: Refusal) => void {
  let newest: { readonly refusal: Refusal } | undefined;
  let count = 0;
  let pause: NodeJS.Timeout | undefined;
  const write = () => {
    pause = undefined;
    if (newest === undefined) return;
    log(newest.refusal, count);
    newest = undefined;
    count = 0;
    pause = setTimeout(write, BETWEEN_LINES_MS).unref();
  };
  return (refusal) => {
    newest = { refusal };
    count += 1;
    if (pause === undefined) write();
  };
}
