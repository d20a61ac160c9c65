/**
 * Logs the failures of repeated attempts, each kind once per outage. Otherwise a night without the
 * cloud would push everything else out of the log.
 */

export class OutageLog {
  /** The kinds of failure that were logged in this outage. */
  readonly #logged = new Set<string>();
  #isDown = false;

  /** Logs a failure, unless its kind was already logged in this outage. */
  failed(kind: string, reason: string): void {
    if (this.#logged.has(kind)) return;
    this.#logged.add(kind);
    this.#isDown = true;
    console.warn(`[desktop-zero] ${kind}: ${reason}`);
  }

  recovered(): void {
    if (!this.#isDown) return;
    this.#isDown = false;
    console.info("[desktop-zero] Connected to the cloud again");
  }

  /** Must be called when an outage is over, so that the next one is logged again. */
  forget(): void {
    this.#logged.clear();
  }
}
