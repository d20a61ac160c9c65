/** Starts a Pi process and ends it with its scope, or with this process. */
import { spawn } from "node:child_process";
import { Context, Deferred, Effect, Exit, Layer, Mailbox, type Scope } from "effect";
import { killGroup } from "../../base/kill-group.ts";
import { killWhenMainEnds } from "../../base/when-main-ends.ts";
import { HarnessStartError } from "./harness-contract.ts";
import { type PiLaunch, type PiSpawnParams, preparePiLaunch } from "./launch.ts";
import { type PiRpcTransport, PiTransportError } from "./rpc-client.ts";

/** On a busy computer. The start of one holds up those of all other chats. */
const LOAD_LIMIT = "2 minutes";
const EXIT_LIMIT = "2 seconds";
/** Pi gets a moment to tidy up. One that is still loading hears nothing, and Claude may be in its group. */
const AFTER_OUR_DEATH = "kill -TERM $1; sleep 0.7; kill -KILL -$1";

export class PiSpawner extends Context.Tag("kelto/AgentHarness/PiSpawner")<
  PiSpawner,
  {
    readonly spawn: (
      params: PiSpawnParams,
    ) => Effect.Effect<PiRpcTransport, HarnessStartError, Scope.Scope>;
  }
>() {}

/**
 * All Pi processes load their guards from one folder, and the guards name the folder that they allow.
 * So a start has the files to itself until Pi has read them, which its first output shows.
 */
const aloneWithAgentFiles = Effect.unsafeMakeSemaphore(1).withPermits(1);

export const piSpawnerLayer = Layer.succeed(PiSpawner, {
  spawn: Effect.fn("pi.spawn")(function* (params) {
    const pi = yield* startProcess(yield* preparePiLaunch(params));
    yield* pi.hasLoaded.pipe(
      Effect.timeout(LOAD_LIMIT),
      // It must not go on to load the files of the next start.
      Effect.tapError(() => pi.transport.end),
      Effect.catchTag("TimeoutException", spawnFailure),
      Effect.onInterrupt(() => pi.transport.end),
    );
    return pi.transport;
  }, aloneWithAgentFiles),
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
      killWhenMainEnds(pi, AFTER_OUR_DEATH);
      return pi;
    },
    catch: spawnFailure,
  });
  const failOutput = (cause: Error) =>
    output.unsafeDone(Exit.fail(new PiTransportError({ message: String(cause), cause })));
  child.stdin.on("error", () => {}); // each write hears of its own failure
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
    killGroup(child); // the helpers that a crashed Pi leaves behind
    Deferred.unsafeDone(exit, Exit.succeed({ code, signal }));
    Deferred.unsafeDone(loaded, Exit.void);
  });

  // SIGTERM lets Pi end its commands and take the sandbox's marks out of the working folder.
  const end = Effect.suspend(() => {
    child.stdin.end();
    if (child.pid === undefined || !child.kill("SIGTERM")) return Effect.void;
    return Deferred.await(exit).pipe(
      Effect.interruptible,
      Effect.timeout(EXIT_LIMIT),
      Effect.catchTag("TimeoutException", () => Effect.sync(() => killGroup(child))),
      Effect.forkDaemon, // so that the wait survives the interruption that may have led here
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
