/**
 * The typed client of the cloud's agent RPC: each operation is a method whose payload, result and
 * errors are checked. It uses the protocol of the RPC framework, but sends requests and decodes
 * replies itself. In the framework's own client, one defect ends all calls in flight, a call may
 * wait for ever, and errors contain the whole request or reply, with the agent's token and the keys
 * of other services.
 */
import { randomUUID } from "node:crypto";
import { Rpc, RpcClient, RpcClientError, type RpcGroup } from "@effect/rpc";
import type { FromServer, Request, RequestEncoded } from "@effect/rpc/RpcMessage";
import {
  context,
  isSpanContextValid,
  propagation,
  trace,
  type Context as TraceContext,
} from "@opentelemetry/api";
import {
  Context,
  Data,
  Effect,
  Either,
  type Exit,
  Layer,
  ParseResult,
  Schema,
  Scope,
} from "effect";
import type { AgentRpcGroup } from "./agent-rpc-group.ts";
import { describeBrokenRule } from "./broken-rule.ts";
import { replyExcerpt, withoutToken } from "./reply.ts";

export class AgentRpcClient extends Context.Tag("@repo/tool-lib/AgentRpcClient")<
  AgentRpcClient,
  RpcClient.FromGroup<typeof AgentRpcGroup, RpcClientError.RpcClientError>
>() {}

/**
 * Provides a client of one server, which is closed with the scope of the layer. Each method loads
 * the definition of its operation when it is called.
 */
export function agentRpcClientLayer(serverUrl: string): Layer.Layer<AgentRpcClient> {
  type Method = (...input: unknown[]) => Effect.Effect<unknown, unknown>;
  const makeClient = Effect.gen(function* () {
    const scope = yield* Effect.scope;
    const clientOf = yield* Effect.cachedFunction((group: AnyGroup) =>
      Scope.extend(makeAgentRpcClient(serverUrl, group), scope),
    );
    const method = (operation: string): Method =>
      Effect.fnUntraced(function* (...input) {
        const group = yield* Effect.promise(() => loadGroupWith(operation));
        // Must not be interrupted, because other calls may wait for the same client.
        const client = yield* Effect.uninterruptible(clientOf(group));
        return yield* (client as Record<string, Method>)[operation]!(...input);
      });
    return new Proxy({} as AgentRpcClient["Type"], {
      get: (plain, name) =>
        typeof name === "string" && /^[A-Z]/.test(name) ? method(name) : Reflect.get(plain, name),
    });
  });
  return Layer.scoped(AgentRpcClient, makeClient);
}

type AnyGroup = RpcGroup.RpcGroup<Rpc.Rpc<string>>;

/**
 * Returns a group that contains the operation. Loading the group of all operations is slow, so the
 * two small groups that the desktop itself uses are tried first.
 */
async function loadGroupWith(operation: string): Promise<AnyGroup> {
  const { AgentDatasetRpcGroup } = await import("./groups/datasets.ts");
  if (AgentDatasetRpcGroup.requests.has(operation)) return AgentDatasetRpcGroup as never;
  const { AgentNodeRpcGroup } = await import("./groups/nodes.ts");
  if (AgentNodeRpcGroup.requests.has(operation)) return AgentNodeRpcGroup as never;
  return (await import("./agent-rpc-group.ts")).AgentRpcGroup as never;
}

/**
 * Makes a client for one group of operations. With the group of all operations, this blocks the
 * event loop for a tenth of a second.
 */
export const makeAgentRpcClient = <Rpcs extends Rpc.Any>(
  serverUrl: string,
  group: RpcGroup.RpcGroup<Rpcs>,
) =>
  Effect.gen(function* () {
    const url = `${serverUrl}/api/agent/rpc`;
    const { client, write } = yield* RpcClient.makeNoSerialization(group, {
      // With the framework's tracing the envelope would get fields that the service does not know.
      disableTracing: true,
      supportsAck: false,
      onFromClient: ({ message }): Effect.Effect<void, RpcClientError.RpcClientError> => {
        if (message._tag !== "Request") return Effect.void;
        const rpc = group.requests.get(message.tag) as unknown as Rpc.AnyWithProps;
        return Effect.flatMap(Effect.exit(call(url, rpc, message)), (exit) =>
          write({ _tag: "Exit", clientId: 0, requestId: message.id, exit } as FromServer<Rpcs>),
        );
      },
    });
    return client;
  });

/** The server, the organisation and the agent's token for a call. */
export interface AgentRpcCredentials {
  /** Base URL of the cloud, without a path. */
  readonly serverUrl: string;
  readonly apiToken: string;
  readonly orgId: string;
  /** Returns a fresh token. */
  readonly getApiToken?: (() => string | Promise<string>) | undefined;
}

export async function resolveAgentApiToken(credentials: AgentRpcCredentials): Promise<string> {
  return credentials.getApiToken ? credentials.getApiToken() : credentials.apiToken;
}

type HeaderPairs = readonly (readonly [name: string, value: string])[];

/** The headers of one call. They travel inside its envelope, not as HTTP headers. */
export function agentRpcAuthHeaders(credentials: AgentRpcCredentials): HeaderPairs {
  const { env } = process;
  const agentId = env["HALVEX_AGENT_ID"] ?? env["AGENT_ID"];
  const podName = env["HALVEX_AGENT_CREDENTIAL_LEASE_NAME"] || env["POD_NAME"];
  return [
    ...agentRpcBasicAuthHeaders(credentials),
    ["X-Halvex-Invocation-Id", (invocationId ??= randomUUID())],
    ...(agentId ? [["X-Halvex-Agent-Id", agentId] as const] : []),
    ...(podName ? [["X-Halvex-Pod-Name", podName] as const] : []),
    ...(env["HALVEX_CACHE_STORAGE"] === "local"
      ? [["X-Halvex-Cache-Storage", "local"] as const]
      : []),
  ];
}

/** An id that all calls of this process send. */
let invocationId: string | undefined;

export function agentRpcBasicAuthHeaders(credentials: AgentRpcCredentials): HeaderPairs {
  return [
    ["Authorization", `Bearer ${credentials.apiToken}`],
    ["X-Organization-ID", credentials.orgId],
  ];
}

/**
 * The trace that a call continues. It cannot be read from the tracing context: calls that wait for
 * the same client to load all continue in the context of the first call. So
 * `runWithAgentRpcRuntime` stores each call's trace here.
 */
export class CallTrace extends Context.Reference<CallTrace>()("kelto/AgentRpcCallTrace", {
  defaultValue: (): TraceContext | undefined => undefined,
}) {}

/** The defect of a call that has no complete answer after five minutes. */
export class RpcProtocolTimeoutError extends Data.TaggedError("RpcProtocolTimeoutError")<{
  readonly message: string;
}> {}

/** Sends a request. Returns the operation's result or fails with its error. */
const call = Effect.fnUntraced(function* <Rpcs extends Rpc.Any>(
  url: string,
  rpc: Rpc.AnyWithProps,
  message: Request<Rpcs>,
) {
  const payloadSchema = rpc.payloadSchema as Schema.Schema.AnyNoContext;
  const request: RequestEncoded = {
    _tag: "Request",
    id: String(message.id),
    tag: message.tag,
    payload: yield* Effect.orDie(Schema.encode(payloadSchema)(message.payload)),
    headers: Object.entries(message.headers),
  };
  const { ok, status, body } = yield* exchange(url, request);
  const reply = readReply(rpc, request, body);
  if (Either.isRight(reply)) return yield* reply.right;
  const { reason, isDefect } = reply.left;
  // An HTTP error is never a defect: gateways answer in any format, and callers can handle a
  // failure, but not a defect.
  if (!ok)
    return yield* protocolError(`Agent RPC ${request.tag} failed with HTTP ${status}: ${reason}`);
  const text = `Agent RPC ${request.tag} error: ${reason}`;
  return yield* isDefect ? Effect.dieMessage(text) : protocolError(text);
});

function readReply(
  rpc: Rpc.AnyWithProps,
  request: RequestEncoded,
  body: string,
): Either.Either<Exit.Exit<unknown, unknown>, { reason: string; isDefect: boolean }> {
  const unusable = (reason: string) => Either.left({ reason, isDefect: false });
  const defect = (reason: string) => Either.left({ reason, isDefect: true });
  let reply: unknown;
  try {
    reply = JSON.parse(body);
  } catch {
    return unusable("the reply is not valid JSON"); // the parser's own error quotes the reply
  }
  if (!Array.isArray(reply)) return defect("the reply is no list of responses");

  const token = tokenOf(request);
  const response = reply.find((part) => part?._tag === "Exit" && part.requestId === request.id);
  if (response === undefined) {
    const reported = reply.find((part) => part?._tag === "Defect");
    if (reported === undefined) return unusable("the reply holds no result for this call");
    const excerpt = replyExcerpt(
      JSON.stringify(reported.defect ?? null),
      LOGGED_BODY_LENGTH,
      token,
    );
    return defect(`unexpected server defect ${excerpt}`);
  }
  const { exit } = response;
  const schema = Rpc.exitSchema(rpc as never) as Schema.Schema.AnyNoContext;
  const decode = ParseResult.decodeUnknownEither(schema);
  return Either.orElse(
    decode(exit?._tag === "Failure" ? failureWithoutToken(exit, token) : exit),
    (issue) => defect(`the reply breaks its record at ${describeBrokenRule(issue)}`),
  );
}

function failureWithoutToken(exit: object, token: string): unknown {
  return JSON.parse(JSON.stringify(exit), (key, value: unknown) =>
    typeof value === "string" && key !== "_tag" ? withoutToken(value, token) : value,
  );
}

function tokenOf({ headers }: RequestEncoded): string {
  const [, credential = ""] = headers.find(([name]) => name === "authorization") ?? [];
  return credential.replace(/^Bearer /, "");
}

/** Sends one envelope and reads the whole reply, whatever its HTTP status. */
const exchange = Effect.fnUntraced(function* (url: string, request: RequestEncoded) {
  const headers = {
    "content-type": "application/json",
    ...bypassHeader(),
    ...traceHeaders((yield* CallTrace) ?? context.active()),
  };
  return yield* Effect.tryPromise({
    try: async (signal) => {
      const body = JSON.stringify(request);
      const response = await fetch(url, { method: "POST", headers, body, signal });
      const reading = response.text();
      const { ok, status } = response;
      if (!ok) await logHttpError(response, reading, request);
      return { ok, status, body: await (ok ? reading : reading.catch(() => "")) };
    },
    // Keep only the message, so that the request cannot get into a log.
    catch: (failure) => protocolError(messageOf(failure)),
  }).pipe(
    Effect.timeoutFail({
      duration: "5 minutes",
      onTimeout: () => new RpcProtocolTimeoutError({ message: "RPC request timed out" }),
    }),
    Effect.catchTag("RpcProtocolTimeoutError", (timeout) => {
      console.warn("[RPC Protocol] Request timed out after 5m");
      return Effect.die(timeout);
    }),
  );
});

const LOGGED_BODY_LENGTH = 1_000;

async function logHttpError(
  { status, url }: Response,
  reading: Promise<string>,
  request: RequestEncoded,
): Promise<void> {
  const body = await reading.then(
    (text) => replyExcerpt(text, LOGGED_BODY_LENGTH, tokenOf(request)),
    () => "[unable to read response body]",
  );
  console.error("[RPC Protocol] HTTP error response", { status, url, body });
}

const protocolError = (message: string) =>
  new RpcClientError.RpcClientError({ reason: "Protocol", message, cause: undefined });

/**
 * Returns a message that users may see. Node's fetch explains a failure only in its `cause`, and
 * sometimes only by the code of the cause.
 */
function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const cause = failure.cause as NodeJS.ErrnoException | undefined;
  const reason = cause?.message || cause?.code || failure.message;
  // After a semicolon, Node.js adds advice for developers.
  const shown = /certificate/i.test(reason)
    ? `the network may be intercepting the connection (${reason.split(";", 1)[0]}). If this is public Wi-Fi, first sign in to it in your browser.`
    : reason;
  return `Kelto's cloud cannot be reached: ${shown}`;
}

function bypassHeader(): Record<string, string> {
  const bypass = process.env["SERVER_URL_PROTECTION_BYPASS"];
  return bypass ? { "x-vercel-protection-bypass": bypass } : {};
}

const TRACE_HEADERS = ["traceparent", "tracestate", "baggage", "sentry-trace"];

function traceHeaders(active: TraceContext): Record<string, string> {
  const carrier: Record<string, unknown> = {};
  propagation.inject(active, carrier);
  const span = trace.getSpanContext(active);
  if (!carrier["traceparent"] && span && isSpanContextValid(span)) {
    const sampled = (span.traceFlags & 1).toString(16).padStart(2, "0");
    carrier["traceparent"] = `00-${span.traceId}-${span.spanId}-${sampled}`;
  }
  return Object.fromEntries(
    TRACE_HEADERS.flatMap((name) => {
      const value = carrier[name];
      return typeof value === "string" && value !== "" ? [[name, value]] : [];
    }),
  );
}
