/** Runs the main process's RPC server, from start-up until the application quits. */
import { RpcServer } from "@effect/rpc";
import { Context, Effect, Layer, ManagedRuntime, Schema } from "effect";
import { layerConsoleLogger } from "../../base/console-logger.ts";
import { DesktopRpcGroup } from "../../contract/desktop-contract/rpc-group.ts";
import { DesktopClerkBridge } from "../identity-tokens/clerk-bridge.ts";
import { DesktopRpcPortHandoff, layerRpcPortProtocol } from "./connection.ts";
import { type DesktopRpcServices, layerDesktopRpcHandlers } from "./operations.ts";
import { answerPortRequests, type PortRequestOptions } from "./port-requests.ts";
import { DesktopUpdateHub } from "./update-hub.ts";

/** How many handlers run at the same time. An open stream counts as one. */
const RPC_SERVER_CONCURRENCY = 32;

export class DesktopRpcServerNotStartedError extends Schema.TaggedError<DesktopRpcServerNotStartedError>()(
  "DesktopRpcServerNotStartedError",
  { message: Schema.String },
) {}

/**
 * Connects a new port with the server. Cancels token requests to the page that had the old port,
 * because nobody would answer them.
 */
class DesktopMainRpcBoundary extends Context.Tag("kelto/DesktopMainRpcBoundary")<
  DesktopMainRpcBoundary,
  { readonly bind: PortRequestOptions["bind"] }
>() {
  static readonly layer = Layer.effect(
    this,
    Effect.gen(function* () {
      const clerkBridge = yield* DesktopClerkBridge;
      const handoff = yield* DesktopRpcPortHandoff;
      return {
        bind: (port) => {
          Effect.runSync(clerkBridge.cancelAllPending());
          handoff.bind(port);
        },
      };
    }),
  );
}

export type DesktopRpcServerOptions = Omit<PortRequestOptions, "bind"> & {
  readonly services: DesktopRpcServices;
};

type ServerRuntime = ManagedRuntime.ManagedRuntime<DesktopUpdateHub | DesktopClerkBridge, never>;
let running: ServerRuntime | undefined;

/** Does nothing if the server has already been started. */
export async function startDesktopRpcServer(options: DesktopRpcServerOptions): Promise<void> {
  if (running !== undefined) return;
  running = ManagedRuntime.make(layerServer(options));
  await running.runPromise(Effect.void);
}

export async function disposeDesktopRpcServer(): Promise<void> {
  const disposed = running;
  running = undefined;
  await disposed?.dispose();
}

export const desktopUpdateHubFromRpcServer: Effect.Effect<typeof DesktopUpdateHub.Service> =
  Effect.suspend(() =>
    running === undefined
      ? Effect.die(
          new DesktopRpcServerNotStartedError({ message: "Desktop RPC server has not started" }),
        )
      : Effect.flatMap(running.runtimeEffect, (runtime) =>
          Effect.provide(DesktopUpdateHub, runtime),
        ),
  );

function layerServer({ services, ...requests }: DesktopRpcServerOptions) {
  const answeredRequests = Layer.scopedDiscard(
    Effect.flatMap(DesktopMainRpcBoundary, ({ bind }) =>
      Effect.acquireRelease(
        Effect.sync(() => answerPortRequests({ ...requests, bind })),
        (stop) => Effect.sync(stop),
      ),
    ),
  );
  const server = RpcServer.layer(DesktopRpcGroup, {
    concurrency: RPC_SERVER_CONCURRENCY,
    disableFatalDefects: true,
  });
  return Layer.mergeAll(server, answeredRequests).pipe(
    Layer.provide([layerDesktopRpcHandlers(services), DesktopMainRpcBoundary.layer]),
    Layer.provide(layerRpcPortProtocol),
    Layer.provideMerge(Layer.merge(DesktopUpdateHub.layer, DesktopClerkBridge.layer)),
    Layer.provide(layerConsoleLogger),
  );
}
