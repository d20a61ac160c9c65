import { describe, expect, it } from "@effect/vitest";
import { Effect, Fiber, Stream, TestClock } from "effect";
import { DesktopClerkBridge } from "./clerk-bridge.ts";

/** Starts a page that records the token requests it gets. */
const watched = Effect.gen(function* () {
  const bridge = yield* DesktopClerkBridge;
  const asked: { requestId: string; orgId: string }[] = [];
  yield* Effect.forkScoped(
    Stream.runForEach(bridge.requests, (request) => Effect.sync(() => asked.push(request))),
  );
  yield* Effect.yieldNow();
  const ask = (orgId: string) => Effect.tap(Effect.fork(bridge.requestToken(orgId)), settle);
  return { bridge, asked, ask };
});
const settle = TestClock.adjust(0);

describe("DesktopClerkBridge", () => {
  it.scoped("sends one token request per organisation, and accepts only the matching answer", () =>
    Effect.gen(function* () {
      const { bridge, asked, ask } = yield* watched;
      const [first, second, other] = [yield* ask("a"), yield* ask("a"), yield* ask("b")];
      expect(asked.map(({ orgId }) => orgId)).toEqual(["a", "b"]);
      const { requestId } = asked[0]!;
      yield* bridge.submitToken({ requestId, orgId: "b", token: "wrong" });
      yield* bridge.submitToken({ requestId, orgId: "a", token: "token" });
      expect([yield* Fiber.join(first), yield* Fiber.join(second)]).toEqual(["token", "token"]);
      yield* bridge.cancelAllPending();
      expect(yield* Fiber.join(other)).toBeNull();
    }).pipe(Effect.provide(DesktopClerkBridge.layer)),
  );

  it.scoped("returns no token after five seconds, and sends a new request the next time", () =>
    Effect.gen(function* () {
      const { asked, ask } = yield* watched;
      const request = yield* ask("a");
      yield* TestClock.adjust("5 seconds");
      expect(yield* Fiber.join(request)).toBeNull();
      yield* ask("a");
      expect(asked).toHaveLength(2);
    }).pipe(Effect.provide(DesktopClerkBridge.layer)),
  );
});
