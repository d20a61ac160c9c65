/**
 * Calls one operation of the cloud's agent RPC without the RPC framework: name and payload go
 * out as one JSON envelope, and the operation's value comes back as parsed JSON. Nothing checks
 * that value, so each caller tests the shape that it relies on.
 */
import { readRpcReply, replyExcerpt, withoutToken } from "./reply.ts";

export interface AgentRpcTarget {
  /** Base URL of the cloud, without a slash at its end. */
  readonly serverUrl: string;
  readonly cliToken: string;
  readonly orgId: string;
  /** The agent for which the call is made. */
  readonly agentId?: string | undefined;
}

/** Whatever the cloud's answer itself says against a call. */
export class AgentRpcClientError extends Error {
  readonly _tag = "AgentRpcClientError";
  override readonly name = "AgentRpcClientError";
  /** The operation that failed. */
  readonly method: string;

  constructor(method: string, message: string) {
    super(message);
    this.method = method;
  }
}

const SHOWN_BODY_LENGTH = 200;

/** One counter for all callers and servers: an id is never used twice in a process. */
let lastRequestId = 0;

/** Errors of the connection, the time-out and bad JSON reach the caller as they are. */
export async function callAgentRpc(
  target: AgentRpcTarget,
  operation: string,
  payload: unknown,
  timeoutMs = 30_000,
): Promise<unknown> {
  const id = String(++lastRequestId);
  const headers = [
    ["authorization", `Bearer ${target.cliToken}`],
    ["x-organization-id", target.orgId],
    ...(target.agentId ? [["x-halvex-agent-id", target.agentId]] : []),
  ];
  const response = await fetch(`${target.serverUrl}/api/agent/rpc`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ _tag: "Request", id, tag: operation, payload, headers }),
    signal: AbortSignal.timeout(timeoutMs),
  });
  // What breaks off, by the time-out too, counts as empty: the status still says what happened.
  const body = await response.text().catch(() => "");

  if (!response.ok) {
    const { status, statusText } = response;
    const excerpt = replyExcerpt(body, SHOWN_BODY_LENGTH, target.cliToken);
    throw new AgentRpcClientError(
      operation,
      `Agent RPC ${operation} failed: ${status} ${statusText} - ${excerpt}`,
    );
  }
  const outcome = readRpcReply(body === "" ? [] : JSON.parse(body), id);
  if (!outcome.ok) {
    const reason = withoutToken(outcome.reason, target.cliToken);
    throw new AgentRpcClientError(operation, `Agent RPC ${operation} error: ${reason}`);
  }
  return outcome.value;
}
