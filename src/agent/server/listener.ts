/** Opens and closes the server's port on loopback. */
import { once } from "node:events";
import { createServer, type RequestListener, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { Effect } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { attempt } from "../runtimes/failures.ts";

const HOST = "127.0.0.1";
const PREFERRED_PORT = 4098;

/**
 * Returns the base URL. All connections are cut when the scope closes. Otherwise the server would
 * wait until its clients close them.
 */
export const listenOnLoopback = Effect.fnUntraced(function* (handler: RequestListener) {
  const server = yield* Effect.acquireRelease(
    listen(handler, PREFERRED_PORT).pipe(
      Effect.catchIf(
        ({ cause }) => hasErrorCode(cause, "EADDRINUSE"),
        () =>
          Effect.logWarning(
            `[LocalAgentServer] Port ${PREFERRED_PORT} in use, using an ephemeral port...`,
          ).pipe(Effect.zipRight(listen(handler, 0))),
      ),
      Effect.tapError((error) => Effect.logError("[LocalAgentServer] Server error:", error)),
    ),
    close,
  );
  const baseUrl = `http://${HOST}:${(server.address() as AddressInfo).port}`;
  yield* Effect.log(`[LocalAgentServer] Listening on ${baseUrl}`);
  return baseUrl;
});

const listen = (handler: RequestListener, port: number) =>
  attempt(async () => {
    const server = createServer(handler).listen(port, HOST);
    await once(server, "listening");
    return server.on("error", (error) => console.error("[LocalAgentServer] Server error:", error));
  });

const close = (server: Server) =>
  Effect.async<void>((resume) => {
    server.close(() => resume(Effect.void));
    server.closeAllConnections();
  });
