/**
 * Tells a frame's guard of two things that only the page's own world sees. The page can forge or
 * suppress both, so the guard takes them as hints. Travels to the window as text.
 */
export interface PageWorldSettings {
  /** Name of the event on `performance` for a refused call; its detail is the permission. */
  readonly denied: string;
  /** The same for a listener that stops an event; its detail is whether it does so immediately. */
  readonly stopped: string;
  /** Paths from `window`, by their permission. */
  readonly refusedCalls: Readonly<Record<string, readonly string[]>>;
}

export function watchPageWorld({ denied, stopped, refusedCalls }: PageWorldSettings): void {
  type Holder = Record<string, unknown> | undefined;
  const { CustomEvent, Reflect } = window as never as typeof globalThis; // the page may replace them
  const dispatch = performance.dispatchEvent.bind(performance);

  const tellOfCalls = (path: string, eventName: string, detail: unknown) => {
    const steps = path.split(".");
    const name = steps.pop() ?? "";
    const holder = steps.reduce((from, step) => from?.[step] as Holder, window as never as Holder);
    const original = holder?.[name];
    if (holder === undefined || typeof original !== "function") return; // not in every frame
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
