import { setImmediate } from "node:timers/promises";
import { expect, it } from "vitest";
import { createPortPair } from "../../platform/ports.ts";
import { closeBridgeClient, createBridgeClientState, sendBridgeRequest } from "./side-bridge.ts";

/** Creates a bridge that gets its port from `handOver`. `asked` lists the requests it has sent. */
function openBridge() {
  const [main, helper] = createPortPair();
  const state = createBridgeClientState();
  const asked: unknown[] = [];
  main.on("message", (question) => asked.push(question));
  main.start();
  const handOver = () => {
    state.port = helper;
    state.ready.resolve(helper);
  };
  const ask = (question: string) => sendBridgeRequest(state, "test", (id) => ({ id, question }));
  const close = () => closeBridgeClient({ state, stops: [], error: new Error("Bridge closed.") });
  return { state, asked, handOver, ask, close };
}

it("requests wait for the bridge's port, and each gets its own reply once", async () => {
  const { state, asked, handOver, ask } = openBridge();
  const answers = Promise.all([ask("a"), ask("b")]);
  await setImmediate();
  handOver();
  await expect.poll(() => asked).toHaveLength(2);
  expect(asked).toEqual([
    { id: "test-1", question: "a" },
    { id: "test-2", question: "b" },
  ]);
  state.pending.get("test-2")?.resolve("B");
  state.pending.get("test-1")?.resolve("A");
  state.pending.get("test-1")?.resolve("again");
  expect(await answers).toEqual(["A", "B"]);
  expect(state.pending.size).toBe(0);
});

it("closing a bridge rejects its waiting, running and later requests", async () => {
  const waiting = openBridge();
  const open = openBridge();
  const questions = [waiting.ask("a"), open.ask("b")].map((asked) => asked.catch(String));
  open.handOver();
  await expect.poll(() => open.asked).toHaveLength(1);
  for (const bridge of [waiting, open]) {
    bridge.close();
    questions.push(bridge.ask("c").catch(String));
  }
  expect(await Promise.all(questions)).toEqual(questions.map(() => "Error: Bridge closed."));
});

it("closing a bridge without requests causes no unhandled rejection", async () => {
  const lost: unknown[] = [];
  const note = (error: unknown) => lost.push(error);
  process.on("unhandledRejection", note);
  openBridge().close();
  await setImmediate();
  process.off("unhandledRejection", note);
  expect(lost).toEqual([]);
});
