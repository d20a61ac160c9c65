/**
 * Runs calls of the typed client. Concurrent calls to one server share a client. It is closed after
 * the last of them, so that no connection stays open while idle.
 */
import { context } from "@opentelemetry/api";
import { Cause, Effect, Exit, ManagedRuntime, Option, Runtime } from "effect";
import { type AgentRpcClient, agentRpcClientLayer, CallTrace } from "./typed-client.ts";

/**
 * Returns the operation's result. Throws a typed failure unchanged, such as an `AgentRpcError` with
 * all its fields. Defects and interruptions are thrown as a `FiberFailure` of Effect.
 */
export async function runWithAgentRpcRuntime<Result, Failure>(
  serverUrl: string,
  operation: Effect.Effect<Result, Failure, AgentRpcClient>,
  options?: { readonly signal?: AbortSignal | undefined },
): Promise<Result> {
  const runtime = takeRuntime(serverUrl);
  try {
    const traced = Effect.provideService(operation, CallTrace, context.active());
    const { signal } = options ?? {};
    const exit = await runtime.runPromiseExit(traced, signal && { signal });
    if (Exit.isSuccess(exit)) return exit.value;
    throw Option.getOrElse(Cause.failureOption(exit.cause), () =>
      Runtime.makeFiberFailure(exit.cause),
    );
  } finally {
    releaseRuntime(serverUrl, runtime);
  }
}

type ClientRuntime = ManagedRuntime.ManagedRuntime<AgentRpcClient, never>;
type RuntimeTable = Map<string, { readonly runtime: ClientRuntime; readonly activeCalls: number }>;

const TABLE = Symbol.for("@repo/tool-lib/agent-rpc-runtime");

/**
 * Returns the clients in use, by server URL. The process has one table, which all bundled copies of
 * this module share.
 */
function runtimes(): RuntimeTable {
  const holder = globalThis as { [TABLE]?: RuntimeTable };
  return (holder[TABLE] ??= createTable());
}

function createTable(): RuntimeTable {
  const table: RuntimeTable = new Map();
  process.once("exit", () => {
    for (const { runtime } of table.values()) void runtime.dispose();
    table.clear();
  });
  return table;
}

function takeRuntime(serverUrl: string): ClientRuntime {
  const { runtime, activeCalls } = runtimes().get(serverUrl) ?? {
    runtime: ManagedRuntime.make(agentRpcClientLayer(serverUrl)),
    activeCalls: 0,
  };
  runtimes().set(serverUrl, { runtime, activeCalls: activeCalls + 1 });
  return runtime;
}

function releaseRuntime(serverUrl: string, runtime: ClientRuntime): void {
  const entry = runtimes().get(serverUrl);
  if (entry?.runtime !== runtime) return;
  runtimes().set(serverUrl, { runtime, activeCalls: entry.activeCalls - 1 });
  // Close the client on the next turn of the event loop, because another call often follows at
  // once.
  setImmediate(() => {
    const latest = runtimes().get(serverUrl);
    if (latest?.runtime !== runtime || latest.activeCalls > 0) return;
    runtimes().delete(serverUrl);
    void runtime.dispose();
  });
}
