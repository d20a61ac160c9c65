/**
 * Speaks the DevTools protocol with a browser process over two pipes. Messages are JSON, each ended
 * by a zero byte. Each page has a session of its own on the same pipes.
 */
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { Stop } from "../desktop.ts";
import { Listeners } from "../listeners.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** Controls the browser as a whole, or one of its pages. */
export interface DevToolsSession {
  send<C extends keyof Commands>(
    command: C,
    ...params: Commands[C]["paramsType"]
  ): Promise<Commands[C]["returnType"]>;
  /** Sends a command and ignores its failure, which only means that the page or browser is gone. */
  tell<C extends keyof Commands>(command: C, ...params: Commands[C]["paramsType"]): void;
  on<E extends keyof Events>(event: E, listener: (event: Events[E][0]) => void): Stop;
  /** Returns the session that a `Target.attachedToTarget` event has announced. */
  attached(sessionId: string): DevToolsSession;
}

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
}
interface Waiting {
  readonly command: string;
  readonly sessionId: string | undefined;
  readonly resolve: (result: never) => void;
  readonly reject: (error: Error) => void;
}

/** Size limit for messages to the browser, which would exit at one of 100 MiB. */
const MAX_SENT_BYTES = 96 * 2 ** 20;
/**
 * Size limit for messages from the browser. It is below the longest string that Node.js allows. The
 * longest message that a page can send fits, even if JSON escapes each of its characters.
 */
const MAX_RECEIVED_BYTES = 400 * 2 ** 20;

/** Returns the session for the browser as a whole. */
export function openDevToolsPipe(toBrowser: Writable, fromBrowser: Readable): DevToolsSession {
  const waiting = new Map<number, Waiting>();
  const sessions = new Map<string | undefined, ReturnType<typeof makeSession>>();
  let lastId = 0;
  let hasEnded = false;

  const makeSession = (sessionId: string | undefined) => {
    const listeners = new Listeners<Record<string, never>>();
    const send: DevToolsSession["send"] = (command, ...[params]) =>
      new Promise((resolve, reject) => {
        if (hasEnded) return reject(new Error(`${command}: the browser has ended`));
        const id = ++lastId;
        const message = Buffer.from(
          `${JSON.stringify({ id, method: command, params, sessionId })}\0`,
        );
        if (message.length > MAX_SENT_BYTES) return reject(new Error(`${command}: too large`));
        waiting.set(id, { command, sessionId, resolve, reject });
        toBrowser.write(message);
      });
    const session: DevToolsSession = {
      send,
      tell: (...command) => void send(...command).catch(() => {}),
      on: (event, listener) => listeners.on(event, listener),
      attached: (id) => sessionOf(id).session,
    };
    return { session, listeners };
  };
  const sessionOf = (sessionId: string | undefined) => {
    const known = sessions.get(sessionId) ?? makeSession(sessionId);
    sessions.set(sessionId, known);
    return known;
  };

  /** Rejects the calls that will get no answer any more. */
  const fail = (isLost: (call: Waiting) => boolean, reason: string) => {
    for (const [id, call] of waiting) {
      if (!isLost(call)) continue;
      waiting.delete(id);
      call.reject(new Error(`${call.command}: ${reason}`));
    }
  };
  const receive = ({ id, method, params, result, error, sessionId }: Message) => {
    if (id === undefined) {
      sessions.get(sessionId)?.listeners.emit(method ?? "", params as never);
      if (method === "Target.detachedFromTarget") {
        const { sessionId: detached } = params as { sessionId: string };
        sessions.delete(detached);
        fail((call) => call.sessionId === detached, "the page has closed");
      }
      return;
    }
    const call = waiting.get(id);
    waiting.delete(id);
    if (error) call?.reject(new Error(`${call.command}: ${error.message}`));
    else call?.resolve(result as never);
  };

  /** Handles a message that is too large: an event is dropped, and an answer rejects its call. */
  const drop = (beginning: string) => {
    const id = /^\{"id":(\d+)/.exec(beginning)?.[1];
    if (id !== undefined) return receive({ id: Number(id), error: { message: "too large" } });
    const event = /^\{"method":"([\w.]+)"/.exec(beginning)?.[1];
    console.warn("[renderer] an oversized event of the browser was dropped:", event);
  };

  let pieces: Buffer[] = []; // of an incomplete message, joined when its end arrives
  let size = 0;
  const gather = (piece: Buffer) => {
    size += piece.length;
    if (size <= MAX_RECEIVED_BYTES) pieces.push(piece);
    else pieces = [Buffer.concat(pieces, 100)];
  };
  fromBrowser.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      gather(chunk.subarray(start, end));
      const text = Buffer.concat(pieces).toString();
      const isWhole = size <= MAX_RECEIVED_BYTES;
      [pieces, size, start] = [[], 0, end + 1];
      if (isWhole) receive(JSON.parse(text) as Message);
      else drop(text);
    }
    if (start < chunk.length) gather(chunk.subarray(start));
  });
  const end = () => {
    hasEnded = true;
    fail(() => true, "the browser has ended");
  };
  fromBrowser.on("close", end).on("error", end);
  toBrowser.on("error", end); // something was written after the browser's end

  return sessionOf(undefined).session;
}
