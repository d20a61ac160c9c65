import { Effect } from "effect";
import { expect, it } from "vitest";
import { createDcpSecretResolver, createDcpSecretResolverFromRecord } from "./secret-resolver.ts";

it("a resolver knows only the secrets that have a value", async () => {
  const secrets = createDcpSecretResolverFromRecord({ a: "x", b: "", constructor: "y" });
  expect(secrets.keys()).toEqual(["a", "constructor"]);
  expect(await Effect.runPromise(secrets.toEnv(["a", "c", "toString"]))).toEqual({ a: "x" });
  expect(await Effect.runPromise(Effect.flip(secrets.require("b")))).toMatchObject({
    _tag: "MissingDcpSecretError",
    message: "Missing DCP secret: b",
    key: "b",
  });
});

it("a resolver requests only its own keys, one after another", async () => {
  const asked: string[] = [];
  const secrets = createDcpSecretResolver({
    keys: ["b", "a", "b"],
    resolve: (key) =>
      Effect.sync(() => asked.push(`${key} begins`)).pipe(
        Effect.zipRight(Effect.yieldNow()),
        Effect.zipRight(Effect.sync(() => asked.push(`${key} ends`))),
        Effect.as(undefined),
      ),
  });
  await Effect.runPromise(secrets.get("other"));
  await Effect.runPromise(secrets.toEnv());
  expect(asked).toEqual(["b begins", "b ends", "a begins", "a ends"]);
});
