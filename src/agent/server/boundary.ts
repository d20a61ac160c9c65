/**
 * Starts the loopback server, and stops it together with its turns when the service's scope closes.
 */
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer";
import { Effect, Exit, Scope } from "effect";
import { listenOnLoopback } from "./listener.ts";
import { LocalAgentOperations, LoopbackAuthTokenError } from "./operations.ts";
import { localAgentHttpApp } from "./routes.ts";

export interface LocalAgentServerConfig {
  readonly authToken: string;
}

export class LocalAgentBoundary extends Effect.Service<LocalAgentBoundary>()(
  "kelto/LocalAgentBoundary",
  {
    dependencies: [LocalAgentOperations.Default],
    scoped: Effect.gen(function* () {
      const operations = yield* LocalAgentOperations;
      const oneAtATime = (yield* Effect.makeSemaphore(1)).withPermits(1);
      let serverScope: Scope.CloseableScope | undefined;

      const serve = Effect.fnUntraced(
        function* (authToken: string) {
          yield* Effect.addFinalizer(() => Effect.sync(() => operations.setConnectionInfo(null)));
          const handler = yield* NodeHttpServer.makeHandler(localAgentHttpApp);
          operations.setConnectionInfo({ baseUrl: yield* listenOnLoopback(handler), authToken });
        },
        Effect.provideService(LocalAgentOperations, operations),
      );

      /** If the server is already running, it keeps its token. */
      const start = Effect.fnUntraced(function* ({ authToken }: LocalAgentServerConfig) {
        if (serverScope !== undefined) return yield* operations.connectionInfo;
        if (!authToken) {
          const message = "[LocalAgentServer] Missing loopback auth token";
          return yield* new LoopbackAuthTokenError({ message });
        }
        const scope = yield* Scope.make();
        yield* serve(authToken).pipe(
          Scope.extend(scope),
          Effect.onError(() => Scope.close(scope, Exit.void)),
        );
        serverScope = scope;
        return yield* operations.connectionInfo;
      }, oneAtATime);

      // Ends the turns first. A turn that loses its runtime would be saved as failed, not as
      // interrupted.
      yield* Effect.addFinalizer(() =>
        oneAtATime(
          Effect.gen(function* () {
            yield* operations.interruptTurns;
            if (serverScope !== undefined) yield* Scope.close(serverScope, Exit.void);
          }),
        ),
      );
      return { operations, start };
    }),
  },
) {}
