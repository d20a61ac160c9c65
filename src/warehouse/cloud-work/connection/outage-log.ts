/**
 * Logs the failures of repeated attempts, each kind once per outage. Otherwise a night without the
 * cloud would push everything else out of the log.
 */

export class OutageLog {
  /** The kinds of failure that were logged in this outage. */
  readonly #told = new Set<string>();
  #isAway = false;

  /** Logs a failure, unless its kind was already logged in this outage. */
  failed(kind: string, reason: string): void {
    if (this.#told.has(kind)) return;
    this.#told.add(kind);
    this.#isAway = true;
    console.warn(`[desktop-zero] ${kind}: ${reason}`);
  }

  recovered(): void {
    if (!this.#isAway) return;
    this.#isAway = false;
    console.info("[desktop-zero] Connected to the cloud again");
  }

  /** Must be called when an outage is over, so that the next one is logged again. */
  forget(): void {
    this.#told.clear();
  }
}
