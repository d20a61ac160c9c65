/**
 * Asks the page for identity tokens over its RPC port. The page subscribes to the requests, and
 * submits the tokens.
 */
import { randomUUID } from "node:crypto";
import { Context, Deferred, Effect, Layer, PubSub, Stream } from "effect";

const ANSWER_TIME_LIMIT = "5 seconds";

interface TokenRequest {
  readonly requestId: string;
  readonly orgId: string;
}

export class DesktopClerkBridge extends Context.Tag("kelto/DesktopClerkBridge")<
  DesktopClerkBridge,
  {
    /** Returns null if the page has no token or does not answer in time. */
    readonly requestToken: (orgId: string) => Effect.Effect<string | null>;
    readonly submitToken: (
      answer: TokenRequest & { readonly token: string | null },
    ) => Effect.Effect<void>;
    readonly requests: Stream.Stream<TokenRequest>;
    readonly cancelAllPending: () => Effect.Effect<void>;
  }
>() {
  static readonly layer = Layer.scoped(
    this,
    Effect.gen(function* () {
      const published = yield* Effect.acquireRelease(
        PubSub.unbounded<TokenRequest>(),
        PubSub.shutdown,
      );
      /** The open request of each organisation. Concurrent callers share its answer. */
      const pending = new Map<
        string,
        { requestId: string; answer: Deferred.Deferred<string | null> }
      >();

      const ask = Effect.fnUntraced(function* (orgId: string) {
        const request = { requestId: randomUUID(), answer: yield* Deferred.make<string | null>() };
        pending.set(orgId, request);
        yield* PubSub.publish(published, { requestId: request.requestId, orgId });
        return yield* Deferred.await(request.answer).pipe(
          Effect.timeoutTo({
            duration: ANSWER_TIME_LIMIT,
            onSuccess: (token) => token,
            onTimeout: () => null,
          }),
          Effect.ensuring(
            Effect.suspend(() => {
              if (pending.get(orgId) === request) pending.delete(orgId);
              return Deferred.succeed(request.answer, null);
            }),
          ),
        );
      });
      const cancelAllPending = () =>
        Effect.suspend(() => {
          const requests = [...pending.values()];
          pending.clear();
          return Effect.forEach(requests, ({ answer }) => Deferred.succeed(answer, null), {
            discard: true,
          });
        });
      yield* Effect.addFinalizer(cancelAllPending);

      return {
        requestToken: (orgId) =>
          Effect.suspend(() => {
            const joined = pending.get(orgId);
            return joined === undefined ? ask(orgId) : Deferred.await(joined.answer);
          }).pipe(Effect.withSpan("desktop.rpc.requestClerkTokenViaRpc")),
        submitToken: ({ requestId, orgId, token }) =>
          Effect.suspend(() => {
            const request = pending.get(orgId);
            return request?.requestId === requestId
              ? Deferred.succeed(request.answer, token)
              : Effect.void;
          }).pipe(Effect.withSpan("desktop.rpc.submitClerkToken")),
        requests: Stream.fromPubSub(published),
        cancelAllPending,
      };
    }),
  );
}
