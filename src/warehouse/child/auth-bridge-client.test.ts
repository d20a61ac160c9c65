import { Effect, Layer } from "effect";
import { expect, it } from "vitest";
import type { ParentMessage } from "../../platform/desktop.ts";
import { Listeners } from "../../platform/listeners.ts";
import { createPortPair } from "../../platform/ports.ts";
import { layerAuthBridgeClient, snowflakeCredRead } from "./auth-bridge-client.ts";

it("requests wait for the auth bridge, get their own replies, and fail if it closes", async () => {
  const parent = new Listeners<{ message: ParentMessage }>();
  const [main, given] = createPortPair();
  const asked: unknown[] = [];
  main.on("message", (request) => asked.push(request));
  main.start();
  const ask = (key: string) =>
    snowflakeCredRead(key).catch(({ name, message }: Error) => `${name}: ${message}`);
  let answers: Promise<unknown>[] = [];

  const converse = async () => {
    answers = ["a", "b", "c"].map(ask);
    for (const ports of [[], [given], createPortPair()])
      parent.emit("message", { data: { kind: "auth-bridge-port" }, ports });
    await expect
      .poll(() => asked[2])
      .toEqual({ id: "bridge-3", op: "snowflakeCredRead", args: { key: "c" } });
    for (const noise of [
      null,
      { id: 1 },
      { id: "other", ok: true },
      { kind: "auth-bridge-policy-update" },
    ])
      main.postMessage(noise);
    main.postMessage({
      id: "bridge-2",
      ok: false,
      error: { name: "MainsOwnError", message: "No" },
    });
    main.postMessage({ id: "bridge-1", ok: true, result: "A" });
    await answers[0];
  };
  const bridge = layerAuthBridgeClient({
    postMessage() {},
    on: (event, listener) => parent.on(event, listener),
  });
  await Effect.runPromise(Effect.scoped(Effect.andThen(Layer.build(bridge), converse)));

  expect(await Promise.all([...answers, ask("d")])).toEqual([
    "A",
    "MainsOwnError: No",
    "AuthBridgeRemoteError: Auth bridge closed.",
    "AuthBridgeParentPortMissingError: Auth bridge Layer has not been started.",
  ]);
});
