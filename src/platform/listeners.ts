/** The event listeners of one object. */
import type { Cancelable, Stop } from "./desktop.ts";

export class Listeners<Events extends object> {
  readonly #added = new Map<keyof Events, Set<{ call(event: never): void }>>();

  on<E extends keyof Events>(event: E, listener: (event: Events[E]) => void): Stop {
    const entry = { call: listener }; // a new object, because the same function may be added twice
    const entries = this.#added.get(event) ?? new Set();
    this.#added.set(event, entries.add(entry));
    return () => void entries.delete(entry);
  }

  /** If a listener throws, the others still run. The error is thrown later, as an uncaught one. */
  emit<E extends keyof Events>(event: E, value: Events[E]): void {
    for (const entry of Array.from(this.#added.get(event) ?? [])) {
      try {
        entry.call(value as never);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  /** Returns whether a listener cancelled what the event announces. */
  emitCancelable<E extends keyof Events>(
    event: E,
    value: Omit<Events[E], keyof Cancelable>,
  ): boolean {
    let isCanceled = false;
    let isOpen = true;
    const cancel = () => {
      isCanceled ||= isOpen;
    };
    this.emit(event, { ...value, cancel } as Events[E]);
    isOpen = false;
    return isCanceled;
  }
}
