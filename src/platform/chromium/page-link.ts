/**
 * Carries messages between the main process and the bridge world of a page's current document, in
 * the order in which they are sent. The browser tells which page a message comes from.
 */
import { randomUUID } from "node:crypto";
import type { Port } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import type { LinkMessage, LinkMessages, MessageHead } from "../page-channels.ts";
import { makeValuePacker } from "../page-values.ts";
import { PortRelay } from "../port-relay.ts";
import type { BrowserWindow } from "./browser-windows.ts";
import { serveLargeBytes } from "./large-bytes.ts";
import { startBridgeWorld, type SentBytes } from "./page/bridge-world.ts";
import { joinWorlds, startPageWorld } from "./page/worlds.ts";
import { scriptText } from "./script-text.ts";

export interface PageLink extends LinkMessages {
  /** Returns false if the page currently has no document with a bridge. */
  send(head: MessageHead, values: readonly unknown[]): boolean;
  /**
   * Returns false in the same case as `send`. The port closes when the page leaves its document.
   */
  givePort(channel: string, value: unknown, port: Port): boolean;
  /** Runs a function in the bridge world and resolves to its result. It is sent as source text. */
  run<V extends readonly unknown[], R>(fn: (...values: V) => R, ...values: V): Promise<Awaited<R>>;
}

export interface BridgeSettings {
  readonly bridgeScript: string;
  readonly pageArguments: readonly string[];
}

/** The bridge world of the current document, as DevTools identifies it. */
interface Context {
  readonly id: number;
  readonly uniqueId: string;
  /**
   * Chosen by the document itself. `id` does not identify the document, because the browser's
   * processes can use the same ids.
   */
  documentId?: number;
}

/**
 * Name of the isolated JavaScript world that our scripts have in each frame. In the top frame, the
 * application's bridge script runs there too.
 */
export const BRIDGE_WORLD = "bridge";
/**
 * The page fetches larger byte arrays from `large-bytes.ts`. Smaller ones are part of the message.
 */
const LARGE_BYTES = 16 * 1024;
/** A longer text is sent as bytes. */
const LONGEST_TEXT = 4 * 2 ** 20;
/**
 * Size of the parts in which bytes are sent if the page cannot fetch them. Parts of a megabyte
 * would take the browser twice as long.
 */
const PART_BYTES = 96 * 1024;
const { pack, unpack } = makeValuePacker();

/** Resolves when every document that the page loads from now on will have its bridge. */
export async function openPageLink(
  { targetId, devTools, closed }: BrowserWindow,
  { bridgeScript, pageArguments }: BridgeSettings,
): Promise<PageLink> {
  const [toPage, toBridge, binding] = [randomUUID(), randomUUID(), randomUUID()];
  const messages = new Listeners<Record<string, LinkMessage>>();
  const ports = new PortRelay((message) => send(["portLetter"], [message]));
  const largeValues = serveLargeBytes();
  let context: Context | undefined;
  let lastPort = 0;

  const leaveDocument = () => {
    if (!context) return;
    context = undefined;
    largeValues.withdrawAll();
    ports.closeAll();
  };
  devTools.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, name, auxData } }) => {
    // The top frame has the same id as its page.
    if (name !== BRIDGE_WORLD || auxData?.["frameId"] !== targetId) return;
    leaveDocument();
    context = { id, uniqueId };
  });
  devTools.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId }) => {
    if (context?.uniqueId === executionContextUniqueId) leaveDocument();
  });
  devTools.on("Runtime.executionContextsCleared", leaveDocument);
  devTools.on("Inspector.targetCrashed", leaveDocument);
  void closed.then(() => {
    leaveDocument();
    largeValues.close();
  });

  const send = (head: MessageHead, values: readonly unknown[]) => {
    if (context) sendTo(context, head, values);
    return context !== undefined;
  };
  const sendTo = (to: Context, head: MessageHead, values: readonly unknown[]) => {
    const { text, bytes } = pack(values);
    const isLong = text.length > LONGEST_TEXT;
    const pieces = (isLong ? [...bytes, new TextEncoder().encode(text)] : bytes).map(
      (piece): SentBytes =>
        piece.length > LARGE_BYTES
          ? largeValues.offer(piece)
          : Buffer.from(piece).toString("base64"),
    );
    const texts = [JSON.stringify([pieces, ...head]), isLong ? "" : text];
    tell(to, "(head, text) => receive(head, text)", texts);
  };
  const tell = (to: Context, functionDeclaration: string, texts: readonly string[]) => {
    devTools.tell("Runtime.callFunctionOn", {
      functionDeclaration,
      uniqueContextId: to.uniqueId,
      arguments: texts.map((value) => ({ value })),
    });
  };

  devTools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    const from = context;
    if (name !== binding || !from || executionContextId !== from.id) return;
    const headEnd = payload.indexOf("\n");
    const [documentId, pieces, kind, ...head] = JSON.parse(payload.slice(0, headEnd)) as [
      number,
      string[],
      string,
      ...unknown[],
    ];
    if (kind === "hello") from.documentId = documentId;
    if (from.documentId !== documentId) return;
    const bytes = pieces.map((piece) => Uint8Array.from(Buffer.from(piece, "base64")));
    const values = unpack({ text: payload.slice(headEnd + 1), bytes });
    messages.emit(kind, {
      head,
      values,
      reply: (...answer) => {
        if (context === from) sendTo(from, ...answer);
      },
    });
  });
  messages.on("bytesMissing", ({ head: [url] }) => {
    const bytes = largeValues.withdraw(String(url));
    if (!context || !bytes) return;
    const whole = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
    for (let at = 0; at < whole.length; at += PART_BYTES) {
      const texts = [String(url), whole.toString("base64", at, at + PART_BYTES)];
      tell(context, "(url, base64) => receivePart(url, base64)", texts);
    }
  });
  messages.on("bytesTaken", ({ head: [url] }) => largeValues.withdraw(String(url)));
  messages.on("portLetter", ({ values: [message] }) => ports.receive(message));
  messages.on("file", async ({ head: [call], reply }) => {
    reply(["answer", call], [await pathOfFile(Number(call)).catch(() => "")]);
  });
  const pathOfFile = async (call: number) => {
    const { result } = await devTools.send("Runtime.evaluate", {
      expression: `takeFile(${call})`,
      ...(context && { uniqueContextId: context.uniqueId }),
    });
    const { objectId = "" } = result;
    const { path } = await devTools.send("DOM.getFileInfo", { objectId });
    devTools.tell("Runtime.releaseObject", { objectId });
    return path;
  };

  const names = { toPage, toBridge };
  const pageWorld = scriptText(startPageWorld, joinWorlds, names);
  const settings = { ...names, binding, pageArguments };
  const bridgeWorld = `${scriptText(startBridgeWorld, joinWorlds, makeValuePacker, settings)};
(() => { ${bridgeScript}\n})();`;
  const inTopFrame = (source: string) => `if (window === window.top) { ${source} }`;
  await Promise.all([
    largeValues.listening,
    devTools.send("Page.enable"),
    devTools.send("Runtime.enable"),
    devTools.send("Runtime.addBinding", { name: binding, executionContextName: BRIDGE_WORLD }),
    devTools.send("Page.addScriptToEvaluateOnNewDocument", { source: inTopFrame(pageWorld) }),
    devTools.send("Page.addScriptToEvaluateOnNewDocument", {
      worldName: BRIDGE_WORLD,
      // The comment at the end gives the script a name in the console.
      source: `${inTopFrame(bridgeWorld)}\n//# sourceURL=bridge.js`,
    }),
  ]);

  return {
    send,
    givePort: (channel, value, port) => {
      const isGiven = send(["port", channel, ++lastPort], [value]);
      if (isGiven) ports.join(lastPort, port);
      return isGiven;
    },
    on: (kind, listener) => messages.on(kind, listener),
    run: async (fn, ...values) => {
      if (!context) throw new Error("The page has no document with a bridge");
      const { result, exceptionDetails } = await devTools.send("Runtime.callFunctionOn", {
        functionDeclaration: String(fn),
        uniqueContextId: context.uniqueId,
        arguments: values.map((value) => ({ value })),
        awaitPromise: true,
        returnByValue: true,
        userGesture: true, // counts as a click, which a file chooser needs
      });
      if (exceptionDetails) {
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      }
      return result.value as never;
    },
  };
}
