import { spawn } from "node:child_process";
import { type ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { inspect } from "node:util";
import { it as effectIt } from "@effect/vitest";
import { context, trace, TraceFlags } from "@opentelemetry/api";
import { AsyncLocalStorageContextManager } from "@opentelemetry/context-async-hooks";
import { Cause, Effect, Exit, Fiber, Logger, Runtime, Schema, TestClock } from "effect";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import { loopbackServer } from "../base/testing/loopback-server.ts";
import { runWithAgentRpcRuntime } from "./client-runtime.ts";
import {
  getDatasetSourceContexts,
  getManagedDatasetQueryCatalog,
  getWarehouseDatasetTagAccess,
} from "./dataset-calls.ts";
import { AgentNotFoundError, AgentRpcError } from "./errors.ts";
import { callAgentRpc } from "./plain-client.ts";
import { AgentId } from "./records/fields.ts";
import { type AgentRpcAnswers, startAgentRpcService } from "./testing/agent-rpc-service.ts";
import {
  agentRpcAuthHeaders,
  agentRpcBasicAuthHeaders,
  AgentRpcClient,
  agentRpcClientLayer,
} from "./typed-client.ts";

const AGENT_ID = "6f9619ff-8b86-4d11-b42d-00c04fc964ff";
const TOKEN = "agent-token-0815";

const toClose: (() => unknown)[] = [];
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  for (const close of toClose.splice(0)) await close();
});

async function serve(answers: AgentRpcAnswers) {
  const service = await startAgentRpcService(answers);
  toClose.push(service.close);
  return credentialsFor(service.serverUrl);
}

/** Starts a server with fixed replies, which may also be invalid. */
async function serveReplies(
  reply: (request: { id: string; tag: string }, response: ServerResponse) => void,
) {
  const seen: { headers: NodeJS.Dict<string | string[]>; body: string }[] = [];
  const { url } = await loopbackServer(async (request, response) => {
    const body = await text(request);
    seen.push({ headers: request.headers, body });
    reply(JSON.parse(body) as { id: string; tag: string }, response);
  });
  return { credentials: credentialsFor(url), seen };
}

const credentialsFor = (serverUrl: string) => ({ serverUrl, apiToken: TOKEN, orgId: "org" });
type Credentials = ReturnType<typeof credentialsFor>;

const activeIntegrations = (credentials: Credentials, signal?: AbortSignal) =>
  runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.GetActiveIntegrations({}, { headers: agentRpcBasicAuthHeaders(credentials) }),
    ),
    { signal },
  );
const INTEGRATIONS = { slack: true, notion: false, github: false };
const success = (requestId: string) => ({
  _tag: "Exit",
  requestId,
  exit: { _tag: "Success", value: INTEGRATIONS },
});

/** Returns everything that loggers could write about a value. */
async function logged(error: unknown): Promise<string> {
  const lines: unknown[] = [];
  const capture = Logger.replace(
    Logger.defaultLogger,
    Logger.zip(
      Logger.map(Logger.jsonLogger, (line) => lines.push(line)),
      Logger.map(Logger.logfmtLogger, (line) => lines.push(line)),
    ),
  );
  await Effect.runPromise(
    Effect.logError("failed", error, Cause.die(error)).pipe(Effect.provide(capture)),
  );
  return [
    ...lines,
    inspect(error, { depth: null, showHidden: true }),
    JSON.stringify(error),
  ].join();
}

describe("the typed client with the RPC library's own server", () => {
  it("returns checked values, and typed failures that a caller can handle", async () => {
    const credentials = await serve({
      GetAgentById: ({ agentId }) =>
        agentId === AGENT_ID
          ? Effect.fail(new AgentNotFoundError({ message: "gone" }))
          : Effect.fail(new AgentRpcError({ message: "busy", retryability: "after_wait" })),
      GetActiveIntegrations: () => Effect.succeed(INTEGRATIONS),
    });
    expect(await activeIntegrations(credentials)).toEqual(INTEGRATIONS);

    const call = (agentId: string) =>
      runWithAgentRpcRuntime(
        credentials.serverUrl,
        Effect.gen(function* () {
          const client = yield* AgentRpcClient;
          // @ts-expect-error -- a payload field of the wrong name
          if (agentId === "") yield* client.GetAgentById({ id: agentId });
          return yield* client.GetAgentById({ agentId });
        }).pipe(Effect.catchTag("AgentNotFoundError", ({ message }) => Effect.succeed(message))),
      );
    expect(await call(Schema.decodeSync(AgentId)(`a-${AGENT_ID}`))).toBe("gone");
    await expect(call(AGENT_ID.replace("6", "7"))).rejects.toMatchObject({
      _tag: "AgentRpcError",
      message: "busy",
      retryability: "after_wait",
    });
    await expect(call("no id")).rejects.toThrow(/Expected a Universally Unique Identifier/);
  });

  it("the service also answers the plain client", async () => {
    const { serverUrl } = await serve({
      AutoGenerateAgentTitle: () => Effect.succeed(true),
      GetAgentTodos: () => Effect.fail(new AgentNotFoundError({ message: "gone" })),
    });
    const target = { serverUrl, cliToken: TOKEN, orgId: "org" };
    const payload = { agentId: `a-${AGENT_ID}` };
    expect(await callAgentRpc(target, "AutoGenerateAgentTitle", payload)).toBe(true);
    await expect(callAgentRpc(target, "GetAgentTodos", payload)).rejects.toThrow(
      "Agent RPC GetAgentTodos error: gone",
    );
  });

  it("sends requests about datasets, but none for an empty list", async () => {
    const asked: unknown[] = [];
    const credentials = await serve({
      GetManagedDatasetQueryCatalog: (payload) => {
        asked.push(payload);
        return Effect.succeed([{ id: AGENT_ID, name: "orders" }]);
      },
      GetDatasetSourceContext: (payload) => {
        asked.push(payload);
        return Effect.succeed([]);
      },
      GetWarehouseDatasetTagAccess: ({ datasetIds }) => Effect.succeed(datasetIds.slice(1)),
    });
    expect(await getManagedDatasetQueryCatalog(credentials)).toEqual([
      { id: AGENT_ID, name: "orders" },
    ]);
    expect(await getDatasetSourceContexts(credentials, ["d"], { waitForFreshnessMs: 5 })).toEqual(
      [],
    );
    expect(await getWarehouseDatasetTagAccess(credentials, [AGENT_ID, AGENT_ID])).toEqual([
      AGENT_ID,
    ]);
    expect(asked).toEqual([
      { runtimeCapabilities: ["managed_sql_address_binding_v1"] },
      { datasetIds: ["d"], requestFreshness: true, waitForFreshnessMs: 5 },
    ]);

    const nowhere = credentialsFor("http://127.0.0.1:1");
    expect(await getDatasetSourceContexts(nowhere, [])).toEqual([]);
    expect(await getWarehouseDatasetTagAccess(nowhere, [])).toEqual([]);
  });
});

it("sends the credentials inside the envelope", async () => {
  vi.stubEnv("SERVER_URL_PROTECTION_BYPASS", "let-me-in");
  const { credentials, seen } = await serveReplies(({ id }, response) =>
    response.end(JSON.stringify([success(id)])),
  );
  await activeIntegrations(credentials);
  expect(seen[0]?.body.replace(/"id":"\d+"/, '"id":"7"')).toBe(
    '{"_tag":"Request","id":"7","tag":"GetActiveIntegrations","payload":{},"headers":' +
      `[["authorization","Bearer ${TOKEN}"],["x-organization-id","org"]]}`,
  );
  expect(seen[0]?.headers).toMatchObject({ "x-vercel-protection-bypass": "let-me-in" });
  expect(Object.keys(seen[0]?.headers ?? {})).not.toContain("traceparent");
});

describe("agentRpcAuthHeaders", () => {
  it.each([
    [{ HALVEX_AGENT_ID: undefined, AGENT_ID: "a1" }, [["X-Halvex-Agent-Id", "a1"]]],
    [{ HALVEX_AGENT_ID: "", AGENT_ID: "a1" }, []],
    [{ HALVEX_AGENT_CREDENTIAL_LEASE_NAME: "", POD_NAME: "pod" }, [["X-Halvex-Pod-Name", "pod"]]],
    [{ HALVEX_CACHE_STORAGE: "local" }, [["X-Halvex-Cache-Storage", "local"]]],
    [{ HALVEX_CACHE_STORAGE: "s3" }, []],
  ])("sets headers from the environment variables %j", (env, pairs) => {
    const clean = { HALVEX_AGENT_ID: "", HALVEX_AGENT_CREDENTIAL_LEASE_NAME: "", POD_NAME: "" };
    for (const [name, value] of Object.entries({ ...clean, ...env })) vi.stubEnv(name, value);
    const all = agentRpcAuthHeaders(credentialsFor(""));
    expect(all.slice(0, 3).map(([name]) => name)).toEqual([
      "Authorization",
      "X-Organization-ID",
      "X-Halvex-Invocation-Id",
    ]);
    expect(all.slice(3)).toEqual(pairs);
    expect(agentRpcAuthHeaders(credentialsFor(""))[2]).toEqual(all[2]);
  });
});

describe("invalid replies", () => {
  const failed = (cause: object) =>
    JSON.stringify([{ _tag: "Exit", requestId: "ID", exit: { _tag: "Failure", cause } }]);

  // The last column is the `_tag` of the error, which a defect does not have.
  it.each([
    ["no JSON", "<html>", "RpcClientError"],
    ["nothing", "", "RpcClientError"],
    ["no result", "[]", "RpcClientError"],
    ["no list", "{}", undefined],
    ["a defect", `[{"_tag":"Defect","defect":"out of order: ${TOKEN}"}]`, undefined],
    [
      "a crash of the operation",
      failed({ _tag: "Die", defect: { name: "Error", message: TOKEN } }),
      undefined,
    ],
    [
      "a failure",
      failed({ _tag: "Fail", error: { _tag: "AgentRpcError", message: TOKEN } }),
      "AgentRpcError",
    ],
    [
      "a value of another shape",
      '[{"_tag":"Exit","requestId":"ID","exit":{"_tag":"Success","value":{"slack":1}}}]',
      undefined,
    ],
  ])("a reply with %s ends only the call that received it", async (_, reply, tag) => {
    let release: (() => void) | undefined;
    const { credentials } = await serveReplies(({ id, tag: operation }, response) => {
      if (operation === "GetActiveIntegrations") {
        release = () => response.end(JSON.stringify([success(id)]));
      } else {
        response.end(reply.replace("ID", id));
      }
    });
    const other = activeIntegrations(credentials);
    await expect.poll(() => release).toBeDefined();
    const failure = await getManagedDatasetQueryCatalog(credentials).catch((error) => error);
    expect(failure._tag).toBe(tag);
    expect(failure).toBeInstanceOf(Error);
    expect(await logged(failure)).not.toContain(TOKEN);
    release?.();
    expect(await other).toEqual(INTEGRATIONS);
  });

  it("an invalid field in a reply is reported without any value of the reply", async () => {
    const value = [
      { id: AGENT_ID, name: "planted secret" },
      { id: AGENT_ID, name: ["planted secret"] },
    ];
    const { credentials } = await serveReplies(({ id }, response) =>
      response.end(JSON.stringify([{ ...success(id), exit: { _tag: "Success", value } }])),
    );
    const failure = await getManagedDatasetQueryCatalog(credentials).catch((error) => error);
    expect(failure.message).toBe(
      "Agent RPC GetManagedDatasetQueryCatalog error: the reply breaks its record at value.1.name: Expected string",
    );
    expect(await logged(failure)).not.toContain("planted");
  });

  it.each(['{"error":"Unauthorized"}', "<html>", "[]", '[{"_tag":"Defect"}]', failed({})])(
    "an error status with the body %s is a failure that names the status",
    async (body) => {
      vi.spyOn(console, "error").mockImplementation(() => {});
      const { credentials } = await serveReplies(({ id }, response) =>
        response.writeHead(401).end(body.replace("ID", id)),
      );
      await expect(activeIntegrations(credentials)).rejects.toMatchObject({
        _tag: "RpcClientError",
        message: expect.stringContaining("GetActiveIntegrations failed with HTTP 401"),
      });
    },
  );

  it("logs an HTTP error without the token, but uses a valid result in its body", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const { credentials } = await serveReplies(({ id, tag }, response) => {
      response.statusCode = 502;
      response.end(
        tag === "GetActiveIntegrations"
          ? JSON.stringify([success(id)])
          : `Refused ${TOKEN} ${"x".repeat(2_000)}`,
      );
    });
    expect(await activeIntegrations(credentials)).toEqual(INTEGRATIONS);
    await expect(getManagedDatasetQueryCatalog(credentials)).rejects.toThrow(/not valid JSON/);
    expect(log).toHaveBeenLastCalledWith("[RPC Protocol] HTTP error response", {
      status: 502,
      url: `${credentials.serverUrl}/api/agent/rpc`,
      body: `Refused [token] ${"x".repeat(984)}`,
    });
  });

  it("a refused or broken connection fails with an error that contains no token", async () => {
    const { credentials } = await serveReplies((_, response) => response.destroy());
    for (const target of [credentials, credentialsFor("http://127.0.0.1:1")]) {
      const failure = await activeIntegrations(target).catch((error) => error);
      expect(failure).toMatchObject({ _tag: "RpcClientError", reason: "Protocol" });
      expect(failure.message).toMatch(/^Kelto's cloud cannot be reached: (?!fetch failed)./);
      expect(await logged(failure)).not.toContain(TOKEN);
    }
  });

  effectIt.scoped.each(["before its headers", "inside its body"])(
    "a call times out after five minutes if the server stops answering %s",
    (where) =>
      Effect.gen(function* () {
        const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
        const reached = Promise.withResolvers<void>();
        const closed = Promise.withResolvers<void>();
        const { credentials } = yield* Effect.promise(() =>
          serveReplies((_, response) => {
            response.on("close", closed.resolve);
            if (where === "inside its body") response.write("[");
            reached.resolve();
          }),
        );
        const call = yield* Effect.flatMap(AgentRpcClient, (client) =>
          client.GetActiveIntegrations({}),
        ).pipe(
          Effect.provide(agentRpcClientLayer(credentials.serverUrl)),
          Effect.exit,
          Effect.fork,
        );
        yield* Effect.promise(() => reached.promise);
        yield* TestClock.adjust("4 minutes");
        expect(yield* Fiber.poll(call)).toMatchObject({ _tag: "None" });
        yield* TestClock.adjust("1 minute");

        const exit = yield* Fiber.join(call);
        expect(Exit.isFailure(exit) && [...Cause.defects(exit.cause)]).toMatchObject([
          { _tag: "RpcProtocolTimeoutError", message: "RPC request timed out" },
        ]);
        expect(warn).toHaveBeenCalledWith("[RPC Protocol] Request timed out after 5m");
        yield* Effect.promise(() => closed.promise);
      }),
  );
});

describe("the trace that a call continues", () => {
  beforeAll(() => {
    context.setGlobalContextManager(new AsyncLocalStorageContextManager().enable());
  });
  afterAll(() => context.disable());

  it("each of many concurrent calls continues its own trace", async () => {
    const { credentials, seen } = await serveReplies(({ id }, response) =>
      response.end(JSON.stringify([success(id)])),
    );
    const traceIds = Array.from({ length: 50 }, (_, index) => `${index + 1}`.padStart(32, "0"));
    await Promise.all(
      traceIds.map((traceId, index) => {
        const span = { traceId, spanId: "00000000000000ab", traceFlags: TraceFlags.SAMPLED };
        return context.with(trace.setSpanContext(context.active(), span), () =>
          activeIntegrations({ ...credentials, orgId: traceIds[index] ?? "" }),
        );
      }),
    );
    expect(seen).toHaveLength(50);
    for (const { headers, body } of seen) {
      const traceId = /"x-organization-id","(\d+)"/.exec(body)?.[1];
      expect(headers["traceparent"]).toBe(`00-${traceId}-00000000000000ab-01`);
      expect(headers).not.toHaveProperty("b3");
    }
  });
});

describe("the clients of a process", () => {
  const table = () =>
    (globalThis as never as Record<symbol, Map<string, { runtime: object; activeCalls: number }>>)[
      Symbol.for("@repo/tool-lib/agent-rpc-runtime")
    ];

  it("shares a client between concurrent calls, and closes it after the last call", async () => {
    const releases: (() => void)[] = [];
    const { credentials } = await serveReplies(({ id }, response) =>
      releases.push(() => response.end(JSON.stringify([success(id)]))),
    );
    const cancel = new AbortController();
    const calls = [
      activeIntegrations(credentials),
      activeIntegrations(credentials),
      activeIntegrations(credentials, cancel.signal),
    ];
    expect(table()?.get(credentials.serverUrl)?.activeCalls).toBe(3);
    await expect.poll(() => releases).toHaveLength(3);
    cancel.abort();
    await expect(calls[2]).rejects.toSatisfy(Runtime.isFiberFailure);
    expect(table()?.get(credentials.serverUrl)?.activeCalls).toBe(2);
    for (const release of releases) release();
    await Promise.all(calls.slice(0, 2));
    await new Promise(setImmediate);
    expect(table()?.has(credentials.serverUrl)).toBe(false);
  });

  it("lets a script end after its last call", async () => {
    const { credentials } = await serveReplies(({ id }, response) =>
      response.end(JSON.stringify([{ ...success(id), exit: { _tag: "Success", value: [] } }])),
    );
    const module = fileURLToPath(new URL("./dataset-calls.ts", import.meta.url));
    const script = `import { getManagedDatasetQueryCatalog as call } from ${JSON.stringify(module)};
      console.log(await call(${JSON.stringify(credentials)}));`;
    const child = spawn(process.execPath, ["--input-type=module", "--eval", script], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    toClose.push(() => child.kill());
    const exited = new Promise((resolve) => child.on("exit", resolve));
    expect(await text(child.stdout)).toBe("[]\n");
    expect(await exited).toBe(0);
  });
});
