/**
 * The HTTP client for uploads, loaded for the first of them. The one over `fetch` would send a file
 * without its length, which presigned storage refuses.
 */
import { HttpClient } from "@effect/platform";
import { Context, Effect, Layer } from "effect";

export const layerUploadClient = Layer.scoped(
  HttpClient.HttpClient,
  Effect.gen(function* () {
    const scope = yield* Effect.scope;
    const loaded = yield* Effect.promise(() => import("@effect/platform-node/NodeHttpClient")).pipe(
      Effect.flatMap(({ layerUndici }) => Layer.buildWithScope(layerUndici, scope)),
      Effect.map(Context.get(HttpClient.HttpClient)),
      Effect.cached,
    );
    // An interrupted load would be kept as the answer for all later uploads.
    const client = Effect.uninterruptible(loaded);
    return HttpClient.makeWith(
      Effect.flatMap((request) => Effect.flatMap(client, (real) => real.execute(request))),
      Effect.succeed,
    ) as HttpClient.HttpClient;
  }),
);
