import { fileURLToPath } from "node:url";
import { RpcClient } from "@effect/rpc";
import { describe, expect, it } from "@effect/vitest";
import { Cause, Effect, Exit, Fiber, Layer, TestClock } from "effect";
import type { HelperProcess } from "../../platform/desktop.ts";
import { createPortPair } from "../../platform/ports.ts";
import { startHelper } from "../../platform/system/helper-process.ts";
import { TestCalls } from "./testing/calls.ts";
import { layerUtilityProcessWorker } from "./worker.ts";

const SCRIPT = fileURLToPath(new URL("./testing/calls-helper.ts", import.meta.url));

const started: HelperProcess[] = [];
const exits: number[] = [];

/** Starts a helper. Once it is ready, sends it a port, and answers its questions there. */
function start(script = SCRIPT): HelperProcess {
  const helper = startHelper({ script, serviceName: "Test", env: {} });
  started.push(helper);
  helper.on("exit", (code) => exits.push(code));
  let isGreeted = false;
  helper.on("message", () => {
    if (isGreeted) return;
    isGreeted = true;
    const [port, given] = createPortPair();
    port.on("message", (asked) => {
      const { id, question } = asked as { id: string; question: string };
      port.postMessage({ id, result: `${question}: yes (${id})` });
    });
    port.start();
    helper.postMessage({ kind: "test-bridge-port" }, [given]);
  });
  return helper;
}

const connect = (starter: () => HelperProcess = start) =>
  RpcClient.layerProtocolWorker({ size: 1, concurrency: 100 }).pipe(
    Layer.provide(layerUtilityProcessWorker(starter)),
    Layer.build,
    Effect.flatMap((protocol) => Effect.provide(RpcClient.make(TestCalls), protocol)),
  );

const until = (isTrue: () => boolean) => Effect.promise(() => expect.poll(isTrue).toBe(true));

describe("the connection to a helper process", () => {
  it.scoped(
    "carries several calls at once, and a call that crashes does not disturb the others",
    () =>
      Effect.gen(function* () {
        const client = yield* connect();
        const waiting = yield* Effect.fork(client.WaitForRelease());
        const broken = yield* Effect.exit(client.Break());
        expect(Exit.isFailure(broken) && Cause.isDie(broken.cause)).toBe(true);
        const answers = yield* Effect.forEach([1, 2, 3], (n) => client.Echo({ text: `${n}` }), {
          concurrency: "unbounded",
        });
        expect(answers).toEqual(["1", "2", "3"]);
        yield* client.Release();
        expect(yield* Fiber.join(waiting)).toBe("released");
      }),
  );

  it.scoped(
    "lets the helper process send requests to the main process as soon as it answers calls",
    () =>
      Effect.gen(function* () {
        const client = yield* connect();
        const ask = (question: string) => client.AskMain({ question });
        const answers = yield* Effect.all([ask("a"), ask("b")], { concurrency: "unbounded" });
        expect(answers.toSorted()).toEqual(["a: yes (test-1)", "b: yes (test-2)"]);
      }),
  );

  it.scoped(
    "fails the running calls when the helper process dies, and starts a new one for later calls",
    () =>
      Effect.gen(function* () {
        const client = yield* connect();
        const inFlight = yield* Effect.fork(Effect.exit(client.WaitForRelease()));
        yield* client.Echo({ text: "ready" });
        yield* Effect.fork(client.Crash());
        const failed = yield* Fiber.join(inFlight);
        expect(Exit.isFailure(failed) && JSON.stringify(failed.cause)).toContain(
          "utilityProcess exited with code 3",
        );
        yield* TestClock.adjust("1 second"); // Effect waits before it starts a new helper process
        expect(yield* client.Echo({ text: "again" })).toBe("again");
      }),
  );

  it.scoped.each([
    {
      way: "cannot be started",
      starter: () => {
        throw new Error("no memory");
      },
    },
    { way: "ends at once", starter: () => start("/no/such/helper.js") },
  ])("fails calls quickly if the helper process $way", ({ starter }) =>
    Effect.gen(function* () {
      const client = yield* connect(starter);
      expect(Exit.isFailure(yield* Effect.exit(client.Echo({ text: "?" })))).toBe(true);
    }),
  );

  it.effect("asks the helper process to end, and kills it if it does not", () =>
    Effect.gen(function* () {
      exits.length = 0;
      yield* Effect.scoped(Effect.flatMap(connect(), (client) => client.Echo({ text: "" })));
      expect(exits).toEqual([0]);

      const deaf = () => {
        const helper = start();
        return { ...helper, postMessage: () => {} };
      };
      const ending = yield* Effect.fork(Effect.scoped(connect(deaf)));
      yield* until(() => exits.length === 1);
      yield* TestClock.adjust("5 seconds");
      yield* Fiber.join(ending);
      yield* until(() => exits.length === 2);
      expect(exits[1]).toBe(128 + 9);
    }),
  );
});
