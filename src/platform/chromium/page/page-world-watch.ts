/**
 * Tells the guard of a frame when a script of the page calls a function that the browser refuses,
 * or `stopPropagation`. Only the page's own JavaScript world can notice these calls. The page can
 * forge or suppress the reports, so the guard does not rely on them. Sent to the page as source
 * text.
 */
export interface PageWorldSettings {
  /**
   * Name of the event on `performance` that reports a refused call. Its detail is the permission.
   */
  readonly denied: string;
  /**
   * Name of the event that reports `stopPropagation`. Its detail is true if the call was
   * `stopImmediatePropagation`.
   */
  readonly stopped: string;
  /** The refused functions, as paths from `window`, grouped by the permission that they need. */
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
