/**
 * Reports two things to the guard of a frame: calls that the browser refuses, and listeners that
 * stop an event. Only the page's own JavaScript world sees them. The page can forge or suppress
 * these reports, so the guard does not rely on them. Sent to the page as source text.
 */
export interface PageWorldSettings {
  /** Name of the event on `performance` for a refused call; its detail is the permission. */
  readonly denied: string;
  /**
   * Name of the event for a listener that stops an event. Its detail is true for an immediate stop.
   */
  readonly stopped: string;
  /** The functions that are refused, as paths from `window`, by the permission that they need. */
  readonly refusedCalls: Readonly<Record<string, readonly string[]>>;
}

export function watchPageWorld({ denied, stopped, refusedCalls }: PageWorldSettings): void {
  type Holder = Record<string, unknown> | undefined;
  const { CustomEvent, Reflect } = window as never as typeof globalThis; // the page may change them
  const dispatch = performance.dispatchEvent.bind(performance);

  const tellOfCalls = (path: string, eventName: string, detail: unknown) => {
    const steps = path.split(".");
    const name = steps.pop() ?? "";
    const holder = steps.reduce((from, step) => from?.[step] as Holder, window as never as Holder);
    const original = holder?.[name];
    // Some frames do not have every function.
    if (holder === undefined || typeof original !== "function") return;
    holder[name] = new Proxy(original, {
      apply(call, self, values) {
        dispatch(new CustomEvent(eventName, { detail }));
        return Reflect.apply(call, self, values) as unknown;
      },
    });
  };
  for (const [permission, paths] of Object.entries(refusedCalls)) {
    for (const path of paths) tellOfCalls(path, denied, permission);
  }
  tellOfCalls("Event.prototype.stopPropagation", stopped, false);
  tellOfCalls("Event.prototype.stopImmediatePropagation", stopped, true);
}
