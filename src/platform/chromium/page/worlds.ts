/**
 * Connects the two JavaScript worlds of a top document: the page's own and the isolated one, in
 * which the application's bridge script runs. They share events but no objects.
 *
 * Each function in this folder is sent to the page as source text, so it may use only its arguments
 * and the browser's globals.
 */
type Fn = (...values: unknown[]) => unknown;

/** A value as it is sent to the other world. A function or promise is replaced by a number. */
type Packed =
  | { readonly plain: unknown }
  | { readonly error: { readonly name: string; readonly message: string } }
  | { readonly fn: number }
  | { readonly promise: number }
  | { readonly group: readonly (readonly [name: string, member: Packed])[] };
type Outcome = { readonly returned: Packed } | { readonly thrown: Packed };
type WorldMessage =
  | { readonly call: number; readonly values: readonly Packed[] }
  | { readonly reply: Outcome }
  | { readonly settled: number; readonly outcome: Outcome }
  | { readonly dropped: number };

/**
 * Lets the two worlds call each other's functions. A call is one event to the other world and one
 * back. Both are handled before `dispatchEvent` returns, so calls are synchronous. The details of
 * events are copied, bytes and files included.
 */
export function joinWorlds(outgoing: string, incoming: string, receive: Fn) {
  // The page may replace these later.
  const { Array, CustomEvent, Error, FinalizationRegistry, Map, Object, Promise, String } =
    window as never as typeof globalThis;
  // The events are on `performance`. The document and the window would lose their listeners at
  // `document.open()`.
  const dispatch = performance.dispatchEvent.bind(performance);
  const own = new Map<number, Fn>([[0, receive]]);
  const waiting = new Map<number, { resolve: Fn; reject: Fn }>();
  const unused = new FinalizationRegistry<number>((fn) => send({ dropped: fn }));
  let last = 0;
  let reply: Outcome | undefined;

  const send = (message: WorldMessage) =>
    void dispatch(new CustomEvent(outgoing, { detail: message }));
  const pack = (value: unknown): Packed => {
    if (typeof value === "function") {
      own.set(++last, value as Fn);
      return { fn: last };
    }
    if (value instanceof Promise) {
      const promise = ++last;
      value.then(
        (result) => send({ settled: promise, outcome: { returned: pack(result) } }),
        (error: unknown) => send({ settled: promise, outcome: { thrown: pack(error) } }),
      );
      return { promise };
    }
    return value instanceof Error
      ? { error: { name: String(value.name), message: String(value.message) } }
      : { plain: value };
  };
  const packGroup = (value: unknown): Packed =>
    typeof value === "object" && value !== null && !Array.isArray(value)
      ? { group: Object.entries(value).map(([name, member]) => [name, packGroup(member)]) }
      : pack(value);
  const unpack = (packed: Packed): unknown => {
    if ("plain" in packed) return packed.plain;
    if ("error" in packed) {
      return Object.assign(new Error(packed.error.message), { name: packed.error.name });
    }
    if ("promise" in packed) {
      return new Promise((resolve, reject) => waiting.set(packed.promise, { resolve, reject }));
    }
    if ("group" in packed) {
      return Object.freeze(
        Object.fromEntries(packed.group.map(([name, member]) => [name, unpack(member)])),
      );
    }
    const proxy = (...values: unknown[]) => call(packed.fn, values.map(pack));
    unused.register(proxy, packed.fn);
    return proxy;
  };
  const call = (fn: number, values: readonly Packed[]) => {
    reply = undefined;
    send({ call: fn, values });
    const outcome = reply as Outcome | undefined;
    if (outcome === undefined) throw new Error("These values cannot be handed to the desktop");
    if ("thrown" in outcome) throw unpack(outcome.thrown);
    return unpack(outcome.returned);
  };

  performance.addEventListener(incoming, (event) => {
    const message = (event as CustomEvent<WorldMessage | null>).detail;
    if (message === null) return; // the message contained something that cannot be copied
    if ("reply" in message) reply = message.reply;
    else if ("dropped" in message) own.delete(message.dropped);
    else if ("settled" in message) {
      const promise = waiting.get(message.settled);
      waiting.delete(message.settled);
      if ("thrown" in message.outcome) promise?.reject(unpack(message.outcome.thrown));
      else promise?.resolve(unpack(message.outcome.returned));
    } else {
      let outcome: Outcome;
      try {
        outcome = { returned: pack(own.get(message.call)?.(...message.values.map(unpack))) };
      } catch (error) {
        outcome = { thrown: pack(error) };
      }
      send({ reply: outcome });
    }
  });
  /** Calls `receive` of the other world. */
  const give = (name: string, api: object) => call(0, [pack(name), packGroup(api)]);
  return { give };
}

/** Runs in the page's own world, and defines there what the bridge script exposes. */
export function startPageWorld(
  join: typeof joinWorlds,
  names: { readonly toPage: string; readonly toBridge: string },
): void {
  join(names.toBridge, names.toPage, (name, value) => {
    Object.defineProperty(window, name as string, { value, enumerable: true });
  });
}
