/** A log for what is tried again and again. A night without the cloud must not push out all else. */

export class OutageLog {
  /** The kinds of failure that the log has. */
  readonly #told = new Set<string>();
  #isAway = false;

  /** Tells each kind of failure once. */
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

  /** The next failure belongs to another outage. */
  forget(): void {
    this.#told.clear();
  }
}
