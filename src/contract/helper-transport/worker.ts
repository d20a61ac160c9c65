/**
 * The main process's end of the RPC connection to a helper process. The messages are `[0]` (the
 * helper is ready), `[0, request]`, `[1, response]` and `[1]` (the helper must end). If a helper
 * dies, its running calls fail, and Effect starts a new helper for later calls.
 */
import { Worker } from "@effect/platform";
import { WorkerError } from "@effect/platform/WorkerError";
import { RpcClientError } from "@effect/rpc/RpcClientError";
import { Deferred, Effect, Either, Exit, Layer, Scope } from "effect";
import type { HelperProcess } from "../../platform/desktop.ts";

/** Time limit for a helper process to end by itself. After that it is killed. */
const SHUTDOWN = "5 seconds";

/** `start` must start a new process each time it is called. It may throw. */
export const layerUtilityProcessWorker = (
  start: () => HelperProcess,
): Layer.Layer<Worker.PlatformWorker | Worker.Spawner> =>
  Layer.merge(
    Layer.succeed(Worker.PlatformWorker, platform),
    // Returns `start` without calling it, because Effect does not recover if this function throws.
    Worker.layerSpawner(() => start),
  );

/**
 * Returns the real reason if a call failed because its process could not start or has died. Effect
 * itself only says "Error in worker". Returns any other error unchanged.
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
      const unsent: unknown[] = []; // messages that were sent before the helper could receive them
      const port = {
        started,
        unsent,
        postMessage: (frame: unknown): void => void unsent.push(frame),
      };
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
      // Tell Effect at once that the helper is ready. Otherwise Effect would wait for ever for a
      // helper that never starts.
      emit([0]);
      if (Either.isLeft(port.started)) return fail("spawn", port.started.left.error);
      const helper = port.started.right;
      helper.on("message", (frame) => {
        if (!Array.isArray(frame) || frame[0] !== 0) return emit(frame);
        port.postMessage = (next) => helper.postMessage(next);
        port.unsent.splice(0).forEach(port.postMessage);
      });
      helper.on("fatalError", ({ type, location, report }) =>
        fail("unknown", `utilityProcess fatal error: ${type} at ${location}\n${report}`),
      );
      helper.on("exit", (code) => fail("unknown", `utilityProcess exited with code ${code}`));
    }),
});

/**
 * Returns an effect that asks the helper to end, and kills it if it does not. Must be called right
 * after the start, so that it notices every exit.
 */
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
