/**
 * Publishes the update state. Each subscriber gets the current state first, then every later one.
 */
import { Context, Effect, Layer, PubSub, Stream } from "effect";
import {
  IDLE_UPDATE_STATE,
  type DesktopUpdateState,
} from "../../contract/desktop-contract/updates.ts";

export class DesktopUpdateHub extends Context.Tag("kelto/DesktopUpdateHub")<
  DesktopUpdateHub,
  {
    readonly setState: (state: DesktopUpdateState) => Effect.Effect<void>;
    readonly changes: Stream.Stream<DesktopUpdateState>;
  }
>() {
  static readonly layer = Layer.scoped(
    this,
    Effect.gen(function* () {
      const queue = yield* Effect.acquireRelease(
        PubSub.unbounded<DesktopUpdateState>(),
        PubSub.shutdown,
      );
      // Without the lock, a subscriber could miss a change between reading the current state and
      // subscribing.
      const lock = yield* Effect.makeSemaphore(1);
      let current = IDLE_UPDATE_STATE;
      return {
        setState: (state) =>
          lock.withPermits(1)(
            Effect.suspend(() => {
              current = state;
              return PubSub.publish(queue, state);
            }),
          ),
        changes: Stream.unwrapScoped(
          lock.withPermits(1)(
            Effect.map(Stream.fromPubSub(queue, { scoped: true }), (later) =>
              Stream.concat(Stream.make(current), later),
            ),
          ),
        ),
      };
    }),
  );
}
