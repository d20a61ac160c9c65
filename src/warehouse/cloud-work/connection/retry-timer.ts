/** Tries again what the cloud did not answer: ever more slowly, so that an outage brings no flood. */

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 30_000;

export class RetryTimer {
  #waitMs = FIRST_WAIT_MS;
  #timer: NodeJS.Timeout | undefined;

  /** Gives the wait. While a try is still to come, it stands for this one too, and there is none. */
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

  /** The next wait is short again. A try that is still to come stays. */
  succeeded(): void {
    this.#waitMs = FIRST_WAIT_MS;
  }

  reset(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waitMs = FIRST_WAIT_MS;
  }
}
