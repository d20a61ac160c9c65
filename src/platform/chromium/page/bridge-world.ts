/**
 * The page's end of the connection to the main process. Runs in the isolated world of each top
 * document, before the application's bridge script. Sent there as source text.
 */
import type { PageBridge, PageMessage } from "../../page-bridge.ts";
import type { makeValuePacker } from "../../page-values.ts";
import type { PortMessage } from "../../port-relay.ts";
import type { joinWorlds } from "./worlds.ts";

export interface BridgeWorldSettings {
  readonly toPage: string;
  readonly toBridge: string;
  /** Name of the function that sends a text to the main process. */
  readonly binding: string;
  readonly pageArguments: readonly string[];
}

/** Bytes for the page: as base64, or the address from which the page fetches them. */
export type SentBytes = string | { readonly url: string; readonly length: number };

export function startBridgeWorld(
  join: typeof joinWorlds,
  makePacker: typeof makeValuePacker,
  settings: BridgeWorldSettings,
): void {
  const world = globalThis as unknown as Record<string, (text: string) => void>;
  const toMain = world[settings.binding] as (text: string) => void;
  const { pack, unpack } = makePacker();
  const { give } = join(settings.toPage, settings.toBridge, () => {});
  const documentId = Math.random(); // distinguishes its messages from those of an earlier document
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  const files = new Map<number, File>();
  const ports = new Map<number, MessagePort>();
  const listeners = new Map<string, Set<{ call(message: PageMessage): void }>>();
  const missingBytes = new Map<string, (part: Uint8Array) => void>();
  let lastCall = 0;
  // Resolves when the newest message was handled. Undefined while no message waits for its bytes.
  let lastMessage: Promise<void> | undefined;

  const MAX_MESSAGE_SIZE = 2 ** 26; // a page must not fill the main process's memory

  const send = (head: readonly unknown[], values: readonly unknown[]) => {
    const { text, bytes } = pack(values);
    const size = bytes.reduce((sum, piece) => sum + piece.length, text.length);
    if (size > MAX_MESSAGE_SIZE) throw new Error("This is too large for the desktop");
    toMain(
      `${JSON.stringify([documentId, bytes.map((piece) => piece.toBase64()), ...head])}\n${text}`,
    );
  };
  const call = (kind: string, values: readonly unknown[], ...head: readonly unknown[]) => {
    const outcome = Promise.withResolvers<unknown>();
    send([kind, ++lastCall, ...head], values);
    calls.set(lastCall, outcome);
    return outcome.promise;
  };

  const deliver = (channel: string, message: PageMessage) => {
    for (const entry of Array.from(listeners.get(channel) ?? [])) {
      try {
        entry.call(message);
      } catch (error) {
        reportError(error);
      }
    }
  };
  const handlers: Record<string, (head: never, values: readonly unknown[]) => void> = {
    answer: ([id]: [number], [result]) => {
      calls.get(id)?.resolve(result);
      calls.delete(id);
    },
    failure: ([id]: [number], [message]) => {
      calls.get(id)?.reject(new Error(String(message)));
      calls.delete(id);
    },
    push: ([channel]: [string], values) => deliver(channel, { values, ports: [] }),
    port: ([channel, id]: [string, number], values) => {
      const { port1, port2 } = new MessageChannel();
      ports.set(id, port1);
      const post = (message: PortMessage) => send(["portLetter"], [message]);
      const end = () => {
        if (ports.delete(id)) post({ "port:number": id, isClosed: true });
      };
      port1.addEventListener("message", ({ data }) => {
        try {
          post({ "port:number": id, value: data });
        } catch {
          port1.close(); // raises "close" only at the other end of the port
          end();
        }
      });
      port1.addEventListener("close", end);
      port1.start();
      deliver(channel, { values, ports: [port2] });
    },
    portLetter: (_head, [message]) => {
      const { "port:number": id, value, isClosed } = message as PortMessage;
      if (isClosed !== true) return ports.get(id)?.postMessage(value);
      ports.get(id)?.close();
      ports.delete(id);
    },
  };

  const fetchBytes = async ({ url, length }: Exclude<SentBytes, string>) => {
    try {
      const bytes = new Uint8Array(await (await fetch(url)).arrayBuffer());
      if (bytes.length !== length) throw new Error("Some bytes are missing");
      send(["bytesTaken", url], []);
      return bytes;
    } catch {
      // The fetch fails if a content policy or a missing permission forbids it, or if the page
      // stopped loading.
      return askForParts(url, length);
    }
  };
  const askForParts = (url: string, length: number) =>
    new Promise<Uint8Array<ArrayBuffer>>((resolve) => {
      const bytes = new Uint8Array(length);
      let filled = 0;
      missingBytes.set(url, (part) => {
        bytes.set(part, filled);
        filled += part.length;
        if (filled < length) return;
        missingBytes.delete(url);
        resolve(bytes);
      });
      send(["bytesMissing", url], []);
    });
  /**
   * Called by the main process. If `text` is empty, it was too long, and the last byte array in
   * `head` contains it.
   */
  const receive = (head: string, text: string) => {
    const [pieces, kind, ...rest] = JSON.parse(head) as [SentBytes[], string, ...unknown[]];
    const open = (bytes: readonly Uint8Array<ArrayBuffer>[]) =>
      handlers[kind]?.(
        rest as never,
        unpack({ text: text || new TextDecoder().decode(bytes.at(-1)), bytes }),
      );
    const inText = pieces.filter((piece) => typeof piece === "string");
    if (!lastMessage && inText.length === pieces.length) {
      open(inText.map((piece) => Uint8Array.fromBase64(piece)));
      return;
    }
    const bytes = Promise.all(
      pieces.map(async (piece) =>
        typeof piece === "string" ? Uint8Array.fromBase64(piece) : fetchBytes(piece),
      ),
    );
    const message: Promise<void> = Promise.all([bytes, lastMessage])
      .then(([arrived]) => open(arrived))
      .catch(reportError)
      .then(() => {
        if (lastMessage === message) lastMessage = undefined;
      });
    lastMessage = message;
  };

  const pageBridge: PageBridge = {
    pageArguments: settings.pageArguments,
    invoke: async (channel, ...values) => call("call", values, channel),
    send: (channel, ...values) => send(["send", channel], values),
    on: (channel, listener) => {
      // A new object, because the same function may be added twice.
      const entry = { call: listener };
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },
    expose: (globalName, api) => void give(globalName, api),
    pathOfFile: (file) => {
      files.set(lastCall + 1, file);
      return call("file", []) as Promise<string>;
    },
  };
  Object.assign(world, {
    pageBridge, // for the application's bridge script
    receive, // the main process calls this and the functions below
    receivePart: (url: string, base64: string) =>
      missingBytes.get(url)?.(Uint8Array.fromBase64(base64)),
    takeFile: (id: number) => {
      const file = files.get(id);
      files.delete(id);
      return file;
    },
  });
  send(["hello"], []);
}
