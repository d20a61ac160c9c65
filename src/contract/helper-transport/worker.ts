/**
 * The main process's end of the RPC connection to a helper process. Frames: `[0]` the helper is ready,
 * `[0, request]`, `[1, response]` and `[1]` shut down. A helper that dies fails the calls in flight, and
 * the framework starts a new one for later calls.
 */
import { Worker } from "@effect/platform";
import { WorkerError } from "@effect/platform/WorkerError";
import { RpcClientError } from "@effect/rpc/RpcClientError";
import { Deferred, Effect, Either, Exit, Layer, Scope } from "effect";
import type { HelperProcess } from "../../platform/desktop.ts";

/** How long a helper may take to end in order. */
const SHUTDOWN = "5 seconds";

/** `start` starts one process each time it is called; it may throw. */
export const layerUtilityProcessWorker = (
  start: () => HelperProcess,
): Layer.Layer<Worker.PlatformWorker | Worker.Spawner> =>
  Layer.merge(
    Layer.succeed(Worker.PlatformWorker, platform),
    // The framework never recovers when this function throws, so it only hands on the starter.
    Worker.layerSpawner(() => start),
  );

/**
 * Why a call failed whose process was refused or has died: the framework only says "Error in worker".
 * Any other failure stays as it is.
 */
export function helperFailure<Failure>(error: Failure): Failure | Error {
  if (!(error instanceof RpcClientError && error.cause instanceof WorkerError)) return error;
  const reason = error.cause.cause;
  return reason instanceof Error ? reason : new Error(String(reason));
}

const platform = Worker.makePlatform<() => HelperProcess>()({
  setup: ({ worker: start, scope }) =>
    Effect.gen(function* () {
      const started = yield* Effect.either(Effect.try(start));
      const held: unknown[] = []; // frames from before the helper was ready, which it would not hear
      const port = { started, held, postMessage: (frame: unknown): void => void held.push(frame) };
      if (Either.isRight(started)) {
        yield* Scope.addFinalizer(
          scope,
          end(started.right, () => port.postMessage([1])),
        );
      }
      return port;
    }),
  listen: ({ port, emit, deferred }) =>
    Effect.sync(() => {
      const fail = (reason: "spawn" | "unknown", cause: unknown) =>
        Deferred.unsafeDone(deferred, Exit.fail(new WorkerError({ reason, cause })));
      // Ready is reported at once: the framework waits for it without any end.
      emit([0]);
      if (Either.isLeft(port.started)) return fail("spawn", port.started.left.error);
      const helper = port.started.right;
      helper.on("message", (frame) => {
        if (!Array.isArray(frame) || frame[0] !== 0) return emit(frame);
        port.postMessage = (next) => helper.postMessage(next);
        port.held.splice(0).forEach(port.postMessage);
      });
      helper.on("fatalError", ({ type, location, report }) =>
        fail("unknown", `utilityProcess fatal error: ${type} at ${location}\n${report}`),
      );
      helper.on("exit", (code) => fail("unknown", `utilityProcess exited with code ${code}`));
    }),
});

/** Watches for the exit from now on. The effect asks the helper to end, and kills it when it doesn't. */
function end(helper: HelperProcess, askToEnd: () => void): Effect.Effect<void> {
  let isRunning = true;
  const exited = new Promise<void>((resolve) => {
    helper.on("exit", () => {
      isRunning = false;
      resolve();
    });
  });
  return Effect.promise(() => {
    if (isRunning) askToEnd();
    return exited;
  }).pipe(
    Effect.interruptible,
    Effect.timeout(SHUTDOWN),
    Effect.catchAllCause(() => Effect.sync(() => helper.kill())),
  );
}
