/**
 * The typed client of the cloud's agent RPC: each operation is a method with checked payload,
 * success and errors. It speaks the RPC framework's wire, but over an HTTP protocol of its own:
 * the framework's lets one defect end all calls in flight, may wait for ever, and fails with the
 * whole request, whose body holds the agent's token.
 */
import { randomUUID } from "node:crypto";
import { type Rpc, RpcClient, RpcClientError, type RpcGroup } from "@effect/rpc";
import type { FromClientEncoded, RequestEncoded } from "@effect/rpc/RpcMessage";
import {
  context,
  isSpanContextValid,
  propagation,
  trace,
  type Context as TraceContext,
} from "@opentelemetry/api";
import { Context, Data, Effect, Layer } from "effect";
import type { AgentRpcGroup } from "./agent-rpc-group.ts";
import { replyExcerpt } from "./reply.ts";

export class AgentRpcClient extends Context.Tag("@repo/tool-lib/AgentRpcClient")<
  AgentRpcClient,
  RpcClient.FromGroup<typeof AgentRpcGroup, RpcClientError.RpcClientError>
>() {}

/** A client of one server, which lives as long as the scope that built the layer. */
export function agentRpcClientLayer(serverUrl: string): Layer.Layer<AgentRpcClient> {
  const loading = Effect.promise(() => import("./agent-rpc-group.ts"));
  return Layer.scoped(
    AgentRpcClient,
    Effect.flatMap(loading, ({ AgentRpcGroup }) => makeAgentRpcClient(serverUrl, AgentRpcGroup)),
  );
}

/** A client of some of the operations. Loading all of them blocks the process for a tenth of a second. */
export const makeAgentRpcClient = <Rpcs extends Rpc.Any>(
  serverUrl: string,
  group: RpcGroup.RpcGroup<Rpcs>,
) =>
  // With the framework's tracing the envelope would get fields that the service does not know.
  RpcClient.make(group, { disableTracing: true }).pipe(
    Effect.provideServiceEffect(RpcClient.Protocol, protocol(`${serverUrl}/api/agent/rpc`)),
  );

/** What a call needs to know of its agent. */
export interface AgentRpcCredentials {
  /** Base URL of the cloud, without a path. */
  readonly serverUrl: string;
  readonly apiToken: string;
  readonly orgId: string;
  /** Gives a fresh token. */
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

/** One for the life of the process. */
let invocationId: string | undefined;

export function agentRpcBasicAuthHeaders(credentials: AgentRpcCredentials): HeaderPairs {
  return [
    ["Authorization", `Bearer ${credentials.apiToken}`],
    ["X-Organization-ID", credentials.orgId],
  ];
}

/**
 * The trace that a call continues. Calls that wait for the client to load go on together, in the
 * context of whichever came first, so whoever makes them wait notes down their own.
 */
export class CallTrace extends Context.Reference<CallTrace>()("kelto/AgentRpcCallTrace", {
  defaultValue: (): TraceContext | undefined => undefined,
}) {}

/** A call dies with it when the service has not answered in full after five minutes. */
export class RpcProtocolTimeoutError extends Data.TaggedError("RpcProtocolTimeoutError")<{
  readonly message: string;
}> {}

const protocol = (url: string) =>
  RpcClient.Protocol.make((settle) =>
    Effect.succeed({
      supportsAck: false,
      supportsTransferables: false,
      send: (request: FromClientEncoded) =>
        request._tag === "Request"
          ? Effect.flatMap(exchange(url, request), (reply) => {
              if (!Array.isArray(reply)) {
                return Effect.dieMessage("The agent RPC's reply is no list of responses");
              }
              const exit = reply.find(
                (part) => part?._tag === "Exit" && part.requestId === request.id,
              );
              if (exit !== undefined) return settle(exit);
              const defect = reply.find((part) => part?._tag === "Defect");
              return defect
                ? Effect.die(defect.defect)
                : protocolError("The agent RPC's reply holds no result for this call");
            })
          : Effect.void,
    }),
  );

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
      if (!response.ok) await logHttpError(response, reading, request);
      return JSON.parse(await reading) as unknown;
    },
    // Only its message, so that no request gets into a log.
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
  const [, credential = ""] = request.headers.find(([name]) => name === "authorization") ?? [];
  const token = credential.replace(/^Bearer /, "");
  const body = await reading.then(
    (text) => replyExcerpt(text, LOGGED_BODY_LENGTH, token),
    () => "[unable to read response body]",
  );
  console.error("[RPC Protocol] HTTP error response", { status, url, body });
}

const protocolError = (message: string) =>
  new RpcClientError.RpcClientError({ reason: "Protocol", message, cause: undefined });

/** Node's fetch says what went wrong in the cause alone, and for some hosts only by its code. */
function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return String(failure);
  const cause = failure.cause as NodeJS.ErrnoException | undefined;
  const detail = cause?.message || cause?.code;
  return detail ? `${failure.message}: ${detail}` : failure.message;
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
