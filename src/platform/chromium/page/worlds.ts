/**
 * What runs inside the window. Each top document has two JavaScript worlds: the page's own and the
 * isolated one of the application's bridge script. They share the document's events but no objects.
 *
 * Each function here travels to the window as text, so it may use only its arguments and the
 * browser's globals.
 */
import type { PageBridge, PageMessage } from "../../page-bridge.ts";
import type { PackedValues, makeValuePacker } from "./values.ts";

type Fn = (...values: unknown[]) => unknown;

/** A value on its way to the other world; functions and promises stay behind and have a number. */
type Packed =
  | { readonly plain: unknown }
  | { readonly error: { readonly name: string; readonly message: string } }
  | { readonly fn: number }
  | { readonly promise: number }
  | { readonly group: readonly (readonly [name: string, member: Packed])[] };
type Outcome = { readonly returned: Packed } | { readonly thrown: Packed };
type WorldLetter =
  | { readonly call: number; readonly values: readonly Packed[] }
  | { readonly reply: Outcome }
  | { readonly settled: number; readonly outcome: Outcome }
  | { readonly dropped: number };

/**
 * Lets the two worlds call each other's functions. A call is one event there and one back, both
 * handled before `dispatchEvent` returns, so a call can return at once. Event details are copied,
 * bytes and files included.
 */
export function joinWorlds(outgoing: string, incoming: string, receive: Fn) {
  // The page may replace these later.
  const { Array, CustomEvent, Error, FinalizationRegistry, Map, Object, Promise, String } =
    window as never as typeof globalThis;
  const dispatch = document.dispatchEvent.bind(document);
  const own = new Map<number, Fn>([[0, receive]]);
  const waiting = new Map<number, { resolve: Fn; reject: Fn }>();
  const unused = new FinalizationRegistry<number>((fn) => send({ dropped: fn }));
  let last = 0;
  let reply: Outcome | undefined;

  const send = (letter: WorldLetter) =>
    void dispatch(new CustomEvent(outgoing, { detail: letter }));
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

  document.addEventListener(incoming, (event) => {
    const letter = (event as CustomEvent<WorldLetter | null>).detail;
    if (letter === null) return; // held something that cannot be copied
    if ("reply" in letter) reply = letter.reply;
    else if ("dropped" in letter) own.delete(letter.dropped);
    else if ("settled" in letter) {
      const promise = waiting.get(letter.settled);
      waiting.delete(letter.settled);
      if ("thrown" in letter.outcome) promise?.reject(unpack(letter.outcome.thrown));
      else promise?.resolve(unpack(letter.outcome.returned));
    } else {
      let outcome: Outcome;
      try {
        outcome = { returned: pack(own.get(letter.call)?.(...letter.values.map(unpack))) };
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

/** Runs in the page's world and puts there what the bridge script exposes. */
export function startPageWorld(
  join: typeof joinWorlds,
  names: { readonly toPage: string; readonly toBridge: string },
): void {
  join(names.toBridge, names.toPage, (name, value) => {
    Object.defineProperty(window, name as string, { value, enumerable: true });
  });
}

export interface BridgeWorldSettings {
  readonly toPage: string;
  readonly toBridge: string;
  /** Name of the function that hands a text to the main process. */
  readonly binding: string;
  readonly pageArguments: readonly string[];
}

/** Runs in the isolated world before the application's bridge script, which finds `pageBridge`. */
export function startBridgeWorld(
  join: typeof joinWorlds,
  makePacker: typeof makeValuePacker,
  settings: BridgeWorldSettings,
): void {
  const own = globalThis as unknown as Record<string, unknown>;
  const toMain = own[settings.binding] as (text: string) => void;
  const { pack, unpack } = makePacker();
  const { give } = join(settings.toPage, settings.toBridge, () => {});
  const calls = new Map<number, { resolve: Fn; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<{ call(message: PageMessage): void }>>();
  let lastCall = 0;

  const send = (head: readonly unknown[], values: readonly unknown[]) => {
    const { text, bytes } = pack(values);
    toMain(`${JSON.stringify([bytes.map((piece) => piece.toBase64()), ...head])}\n${text}`);
  };
  const handlers: Record<string, (head: never, values: readonly unknown[]) => void> = {
    answer: ([call]: [number], [result]) => {
      calls.get(call)?.resolve(result);
      calls.delete(call);
    },
    failure: ([call]: [number], [message]) => {
      calls.get(call)?.reject(new Error(String(message)));
      calls.delete(call);
    },
    push: ([channel]: [string], values) => {
      const message = { values, ports: [] };
      for (const entry of Array.from(listeners.get(channel) ?? [])) entry.call(message);
    },
  };
  own["fromMain"] = (head: string, text: string) => {
    const [pieces, kind, ...rest] = JSON.parse(head) as [string[], string, ...unknown[]];
    const bytes = pieces.map((piece) => Uint8Array.fromBase64(piece));
    handlers[kind]?.(rest as never, unpack({ text, bytes } satisfies PackedValues));
  };

  const bridge: PageBridge = {
    pageArguments: settings.pageArguments,
    invoke: (channel, ...values) =>
      new Promise((resolve, reject) => {
        send(["call", channel, ++lastCall], values);
        calls.set(lastCall, { resolve, reject });
      }),
    send: (channel, ...values) => send(["send", channel], values),
    on: (channel, listener) => {
      const entry = { call: listener }; // the same function may listen twice
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
    expose: (globalName, api) => void give(globalName, api),
    pathOfFile: () => Promise.resolve(""),
  };
  own["pageBridge"] = bridge;
}
