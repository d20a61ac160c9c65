/** Schedules retries of calls to the cloud, with growing pauses to spare it after an outage. */

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 30_000;

export class RetryTimer {
  #waitMs = FIRST_WAIT_MS;
  #timer: NodeJS.Timeout | undefined;

  /**
   * Schedules a retry and returns the pause before it. Returns undefined if a retry is already
   * scheduled, which then serves for this failure too.
   */
  schedule(retry: () => void): number | undefined {
    if (this.#timer !== undefined) return undefined;
    const waitMs = this.#waitMs;
    this.#waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS);
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      retry();
    }, waitMs);
    return waitMs;
  }

  /** Makes the next pause short again. A scheduled retry stays. */
  succeeded(): void {
    this.#waitMs = FIRST_WAIT_MS;
  }

  reset(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waitMs = FIRST_WAIT_MS;
  }
}
