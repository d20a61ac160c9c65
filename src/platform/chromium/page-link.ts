/**
 * The road between the main process and the bridge world of a page's present document. Letters of
 * one direction arrive in the order in which they were sent. Where a letter comes from is known from
 * the browser, never from the letter.
 */
import { randomUUID } from "node:crypto";
import type { Port } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import type { Letter, LetterHead, Letters } from "../page-channels.ts";
import { makeValuePacker } from "../page-values.ts";
import { PortRelay } from "../port-relay.ts";
import type { BrowserWindow } from "./browser-windows.ts";
import { callText } from "./call-text.ts";
import { serveLargeValues } from "./large-values.ts";
import { startBridgeWorld, type SentBytes } from "./page/bridge-world.ts";
import { joinWorlds, startPageWorld } from "./page/worlds.ts";

export interface PageLink extends Letters {
  /** Answers false when the page has no document with a bridge. */
  send(head: LetterHead, values: readonly unknown[]): boolean;
  /** As `send`. The port ends with the document that it is given to. */
  givePort(channel: string, value: unknown, port: Port): boolean;
  /** Runs a function, which travels as text, in the bridge world and answers its result. */
  run<V extends readonly unknown[], R>(fn: (...values: V) => R, ...values: V): Promise<Awaited<R>>;
}

export interface BridgeSettings {
  readonly bridgeScript: string;
  readonly pageArguments: readonly string[];
}

/** The bridge world of the present document. */
interface Context {
  readonly id: number;
  readonly uniqueId: string;
  /** What the document calls itself: the numbers of contexts can repeat in another process. */
  documentId?: number;
}

/** The isolated world of each frame; in the top one the application's bridge script runs too. */
export const BRIDGE_WORLD = "bridge";
/** Larger bytes take the quick road, smaller ones travel within the letter. */
const LARGE_BYTES = 16 * 1024;
/** A longer text travels as bytes. */
const LONGEST_TEXT = 4 * 2 ** 20;
/** Without the quick road bytes go in parts. The browser takes twice as long for parts of a megabyte. */
const PART_BYTES = 96 * 1024;
const { pack, unpack } = makeValuePacker();

/** Answers when every later document of the page will have its bridge. */
export async function openPageLink(
  { targetId, devTools, closed }: BrowserWindow,
  { bridgeScript, pageArguments }: BridgeSettings,
): Promise<PageLink> {
  const [toPage, toBridge, binding] = [randomUUID(), randomUUID(), randomUUID()];
  const letters = new Listeners<Record<string, Letter>>();
  const ports = new PortRelay((letter) => send(["portLetter"], [letter]));
  const largeValues = serveLargeValues();
  let context: Context | undefined;
  let lastPort = 0;

  const leaveDocument = () => {
    if (!context) return;
    context = undefined;
    largeValues.withdrawAll();
    ports.closeAll();
  };
  devTools.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, name, auxData } }) => {
    // The top frame has the number of its page.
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

  const send = (head: LetterHead, values: readonly unknown[]) => {
    if (context) sendTo(context, head, values);
    return context !== undefined;
  };
  const sendTo = (to: Context, head: LetterHead, values: readonly unknown[]) => {
    const { text, bytes } = pack(values);
    const isLong = text.length > LONGEST_TEXT;
    const pieces = (isLong ? [...bytes, new TextEncoder().encode(text)] : bytes).map(
      (piece): SentBytes =>
        piece.length > LARGE_BYTES
          ? largeValues.offer(piece)
          : Buffer.from(piece).toString("base64"),
    );
    const letter = [JSON.stringify([pieces, ...head]), isLong ? "" : text];
    tell(to, "(head, text) => receive(head, text)", letter);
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
    letters.emit(kind, {
      head,
      values,
      reply: (...answer) => {
        if (context === from) sendTo(from, ...answer);
      },
    });
  });
  letters.on("bytesMissing", ({ head: [url] }) => {
    const bytes = largeValues.withdraw(String(url));
    if (!context || !bytes) return;
    const whole = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
    for (let at = 0; at < whole.length; at += PART_BYTES) {
      const texts = [String(url), whole.toString("base64", at, at + PART_BYTES)];
      tell(context, "(url, base64) => receivePart(url, base64)", texts);
    }
  });
  letters.on("bytesTaken", ({ head: [url] }) => largeValues.withdraw(String(url)));
  letters.on("portLetter", ({ values: [letter] }) => ports.receive(letter));
  letters.on("file", async ({ head: [call], reply }) => {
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
  const pageWorld = callText(startPageWorld, joinWorlds, names);
  const settings = { ...names, binding, pageArguments };
  const bridgeWorld = `${callText(startBridgeWorld, joinWorlds, makeValuePacker, settings)};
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
      source: `${inTopFrame(bridgeWorld)}\n//# sourceURL=bridge.js`, // names it in the console
    }),
  ]);

  return {
    send,
    givePort: (channel, value, port) => {
      const isGiven = send(["port", channel, ++lastPort], [value]);
      if (isGiven) ports.join(lastPort, port);
      return isGiven;
    },
    on: (kind, listener) => letters.on(kind, listener),
    run: async (fn, ...values) => {
      if (!context) throw new Error("The page has no document with a bridge");
      const { result, exceptionDetails } = await devTools.send("Runtime.callFunctionOn", {
        functionDeclaration: String(fn),
        uniqueContextId: context.uniqueId,
        arguments: values.map((value) => ({ value })),
        awaitPromise: true,
        returnByValue: true,
        userGesture: true, // a file chooser opens only for a user
      });
      if (exceptionDetails) {
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      }
      return result.value as never;
    },
  };
}
