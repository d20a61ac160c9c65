/** Starts a Pi process. The process ends when its scope is closed or when this process ends. */
import { spawn } from "node:child_process";
import { Context, Deferred, Effect, Exit, Layer, Mailbox, type Scope } from "effect";
import { killWhenMainEnds } from "../../base/clean-up-after-exit.ts";
import { killGroup } from "../../base/kill-group.ts";
import { HarnessStartError } from "./harness-contract.ts";
import { type PiLaunch, type PiSpawnParams, preparePiLaunch } from "./launch.ts";
import { type PiRpcTransport, PiTransportError } from "./rpc-client.ts";

/** Time limit for Pi to load, also on a busy computer. Meanwhile no other chat can start a Pi. */
const LOAD_LIMIT = "2 minutes";
const EXIT_LIMIT = "2 seconds";
/**
 * Shell command that ends Pi when this process has died. Pi gets a moment to clean up. Then its
 * whole process group is killed, because a Pi that is still loading ignores SIGTERM, and Claude
 * Code can run in the group.
 */
const COMMAND_AFTER_OUR_EXIT = "kill -TERM $1; sleep 0.7; kill -KILL -$1";

export class PiSpawner extends Context.Tag("kelto/AgentHarness/PiSpawner")<
  PiSpawner,
  {
    readonly spawn: (
      params: PiSpawnParams,
    ) => Effect.Effect<PiRpcTransport, HarnessStartError, Scope.Scope>;
  }
>() {}

/**
 * Starts one Pi at a time. All Pi processes load their guards from the same files, which name the
 * folders that the chat may use. So the next start must not write these files before Pi has loaded
 * them. Pi's first output shows that it has.
 */
const oneStartAtATime = Effect.unsafeMakeSemaphore(1).withPermits(1);

export const piSpawnerLayer = Layer.succeed(PiSpawner, {
  spawn: Effect.fn("pi.spawn")(function* (params) {
    const pi = yield* startProcess(yield* preparePiLaunch(params));
    yield* pi.hasLoaded.pipe(
      Effect.timeout(LOAD_LIMIT),
      // End Pi, or it would go on and load the files of the next start.
      Effect.tapError(() => pi.transport.end),
      Effect.catchTag("TimeoutException", spawnFailure),
      Effect.onInterrupt(() => pi.transport.end),
    );
    return pi.transport;
  }, oneStartAtATime),
});

const spawnFailure = (cause: unknown) =>
  new HarnessStartError({ message: "failed to spawn pi", cause });

const startProcess = Effect.fnUntraced(function* ({ piBin, args, cwd, env }: PiLaunch) {
  const loaded = yield* Deferred.make<void, HarnessStartError>();
  const exit = yield* Deferred.make<Effect.Effect.Success<PiRpcTransport["awaitExit"]>>();
  const output = yield* Mailbox.make<Uint8Array, PiTransportError>();

  const child = yield* Effect.try({
    try: () => {
      const pi = spawn(piBin, args, {
        cwd,
        env,
        stdio: ["pipe", "pipe", "ignore"],
        detached: true,
      });
      killWhenMainEnds(pi, COMMAND_AFTER_OUR_EXIT);
      return pi;
    },
    catch: spawnFailure,
  });
  const failOutput = (cause: Error) =>
    output.unsafeDone(Exit.fail(new PiTransportError({ message: String(cause), cause })));
  child.stdin.on("error", () => {}); // ignored, because each write reports its own failure
  child.stdout.on("error", failOutput).on("end", () => output.unsafeDone(Exit.void));
  child.stdout.on("data", (chunk: Uint8Array) => {
    output.unsafeOffer(chunk);
    Deferred.unsafeDone(loaded, Exit.void);
  });
  child.on("error", (cause) => {
    failOutput(cause);
    Deferred.unsafeDone(loaded, Exit.fail(spawnFailure(cause)));
  });
  child.on("exit", (code, signal) => {
    killGroup(child); // a crashed Pi leaves child processes behind
    Deferred.unsafeDone(exit, Exit.succeed({ code, signal }));
    Deferred.unsafeDone(loaded, Exit.void);
  });

  // SIGTERM lets Pi end its commands and remove the sandbox's placeholder files from the working
  // folder.
  const end = Effect.suspend(() => {
    child.stdin.end();
    if (child.pid === undefined || !child.kill("SIGTERM")) return Effect.void;
    return Deferred.await(exit).pipe(
      Effect.interruptible,
      Effect.timeout(EXIT_LIMIT),
      Effect.catchTag("TimeoutException", () => Effect.sync(() => killGroup(child))),
      Effect.forkDaemon, // so that an interruption of the caller does not end the wait
      Effect.flatMap((waiting) => waiting.await),
    );
  });
  yield* Effect.addFinalizer(() => end);

  const transport: PiRpcTransport = {
    writeLine: (line) =>
      Effect.async((resume) => {
        child.stdin.write(`${line}\n`, (cause) =>
          resume(cause ? new PiTransportError({ message: "pi write failed", cause }) : Effect.void),
        );
      }),
    stdout: Mailbox.toStream(output),
    awaitExit: Deferred.await(exit),
    end,
  };
  return { transport, hasLoaded: Deferred.await(loaded) };
}, Effect.uninterruptible);
