/**
 * The road between the main process and the bridge world of a page's present document. Letters of
 * one direction arrive in the order in which they were sent.
 */
import { randomUUID } from "node:crypto";
import type { Stop } from "../desktop.ts";
import { Listeners } from "../listeners.ts";
import type { DevToolsSession } from "./devtools-pipe.ts";
import { makeValuePacker } from "./page/values.ts";
import { joinWorlds, startBridgeWorld, startPageWorld } from "./page/worlds.ts";

export interface PageLink {
  /** Lost when the page has no document with a bridge. */
  send(head: readonly [kind: string, ...unknown[]], values: readonly unknown[]): void;
  on(kind: string, listener: (letter: Letter) => void): Stop;
  /** Runs a function, which travels as text, in the bridge world and answers its result. */
  run<V extends readonly unknown[], R>(fn: (...values: V) => R, ...values: V): Promise<Awaited<R>>;
}

export interface Letter {
  readonly head: readonly unknown[];
  readonly values: readonly unknown[];
}

export interface BridgeSettings {
  readonly bridgeScript: string;
  readonly pageArguments: readonly string[];
}

const WORLD = "bridge";
const { pack, unpack } = makeValuePacker();

/** Answers when every later document of the page will have its bridge. */
export async function openPageLink(
  { targetId, devTools }: { readonly targetId: string; readonly devTools: DevToolsSession },
  { bridgeScript, pageArguments }: BridgeSettings,
): Promise<PageLink> {
  const [toPage, toBridge, binding] = [randomUUID(), randomUUID(), randomUUID()];
  const letters = new Listeners<Record<string, Letter>>();
  /** The bridge world of the present document. The top frame has the number of its page. */
  let context: { readonly id: number; readonly uniqueId: string } | undefined;

  devTools.on("Runtime.executionContextCreated", ({ context: { id, uniqueId, name, auxData } }) => {
    if (name === WORLD && auxData?.["frameId"] === targetId) context = { id, uniqueId };
  });
  devTools.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId }) => {
    if (context?.uniqueId === executionContextUniqueId) context = undefined;
  });
  devTools.on("Runtime.executionContextsCleared", () => {
    context = undefined;
  });
  devTools.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== binding || executionContextId !== context?.id) return;
    const headEnd = payload.indexOf("\n");
    const [pieces, kind, ...head] = JSON.parse(payload.slice(0, headEnd)) as [
      string[],
      string,
      ...unknown[],
    ];
    const bytes = pieces.map((piece) => Uint8Array.from(Buffer.from(piece, "base64")));
    const values = unpack({ text: payload.slice(headEnd + 1), bytes });
    letters.emit(kind, { head, values });
  });

  const names = { toPage, toBridge };
  const pageWorld = callText(startPageWorld, joinWorlds, names);
  const settings = { ...names, binding, pageArguments };
  const bridgeWorld = `${callText(startBridgeWorld, joinWorlds, makeValuePacker, settings)};
(() => { ${bridgeScript}\n})();`;
  const inTopFrame = (source: string) => `if (window === window.top) { ${source} }`;
  await Promise.all([
    devTools.send("Page.enable"),
    devTools.send("Runtime.enable"),
    devTools.send("Runtime.addBinding", { name: binding, executionContextName: WORLD }),
    devTools.send("Page.addScriptToEvaluateOnNewDocument", { source: inTopFrame(pageWorld) }),
    devTools.send("Page.addScriptToEvaluateOnNewDocument", {
      worldName: WORLD,
      source: inTopFrame(bridgeWorld),
    }),
  ]);

  const callInContext = (functionDeclaration: string, values: readonly unknown[]) => {
    if (!context) return Promise.reject(new Error("The page has no document with a bridge"));
    return devTools.send("Runtime.callFunctionOn", {
      functionDeclaration,
      uniqueContextId: context.uniqueId,
      arguments: values.map((value) => ({ value })),
      awaitPromise: true,
      returnByValue: true,
    });
  };
  return {
    send: (head, values) => {
      const { text, bytes } = pack(values);
      const pieces = bytes.map((piece) => Buffer.from(piece).toString("base64"));
      const letter = [JSON.stringify([pieces, ...head]), text];
      void callInContext("(head, text) => fromMain(head, text)", letter).catch(() => {});
    },
    on: (kind, listener) => letters.on(kind, listener),
    run: async (fn, ...values) => {
      const { result, exceptionDetails } = await callInContext(String(fn), values);
      if (exceptionDetails) {
        throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      }
      return result.value as never;
    },
  };
}

/** Script text that calls a function with plain values and other functions. */
function callText<V extends readonly unknown[]>(fn: (...values: V) => void, ...values: V): string {
  const texts = values.map((value) =>
    typeof value === "function" ? String(value) : JSON.stringify(value),
  );
  return `(${String(fn)})(${texts.join(", ")})`;
}
