/**
 * The helper process's end of the RPC connection to the main process. It reports that the helper is
 * ready as soon as it can receive requests. Then the main process also sends other messages, such
 * as the port for a side bridge (`side-bridge.ts`). So the code that needs such a port must already
 * be listening.
 */
import { WorkerError } from "@effect/platform/WorkerError";
import { PlatformRunner, PlatformRunnerTypeId } from "@effect/platform/WorkerRunner";
import { Cause, Context, Deferred, Effect, Exit, FiberSet, Layer, Runtime, Scope } from "effect";
import type { ParentChannel } from "../../platform/desktop.ts";

export const layerUtilityProcessRunner = (
  parent: ParentChannel | undefined,
): Layer.Layer<PlatformRunner> =>
  Layer.succeed(
    PlatformRunner,
    PlatformRunner.of({
      [PlatformRunnerTypeId]: PlatformRunnerTypeId,
      start: <I, O>(stopped: Deferred.Deferred<void, WorkerError>) =>
        parent === undefined
          ? new WorkerError({ reason: "spawn", cause: new Error("There is no parent channel") })
          : Effect.succeed({
              run: <A, E, R>(
                handler: (port: number, request: I) => Effect.Effect<A, E, R> | void,
              ) => serve(parent, stopped, handler),
              send: (_port: number, response: O) =>
                Effect.sync(() => parent.postMessage([1, response])),
            }),
    }),
  );

const serve = Effect.fnUntraced(function* <I, A, E, R>(
  parent: ParentChannel,
  stopped: Deferred.Deferred<void, WorkerError>,
  handler: (port: number, request: I) => Effect.Effect<A, E, R> | void,
) {
  const context = yield* Effect.interruptible(Effect.runtime<R | Scope.Scope>());
  const runFork = Runtime.runFork(
    Runtime.updateContext(context, Context.omit(Scope.Scope)) as Runtime.Runtime<R>,
  );
  const tasks = yield* FiberSet.make<A, E>();
  const stopAfterDefect = (exit: Exit.Exit<A, E>) => {
    if (Exit.isFailure(exit) && !Cause.isInterruptedOnly(exit.cause)) {
      Deferred.unsafeDone(stopped, Exit.die(Cause.squash(exit.cause)));
    }
  };

  const stopListening = parent.on("message", ({ data: frame }) => {
    if (!Array.isArray(frame)) return; // not an RPC message, but a port for a side bridge
    // `worker.ts` describes the messages.
    if (frame[0] !== 0) return Deferred.unsafeDone(stopped, Exit.void);
    const work = handler(0, frame[1] as I);
    if (!Effect.isEffect(work)) return;
    const task = runFork(work);
    task.addObserver(stopAfterDefect);
    FiberSet.unsafeAdd(tasks, task);
  });
  yield* Effect.addFinalizer(() => Effect.sync(stopListening));
  parent.postMessage([0]);
});
