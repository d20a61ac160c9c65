/**
 * Sends a call without the RPC framework: as one JSON envelope, which also contains the
 * credentials.
 */

export interface AgentRpcTarget {
  /** Base URL of the cloud, without a slash at its end. */
  readonly serverUrl: string;
  readonly cliToken: string;
  readonly orgId: string;
  /** The agent for which the call is made. */
  readonly agentId?: string | undefined;
}

/** One counter for all callers and servers: an id is never used twice in a process. */
let lastRequestId = 0;

/**
 * Returns the response and the request's id. The outcome in the response's body has the same id.
 */
export async function postRpcRequest(
  target: AgentRpcTarget,
  operation: string,
  payload: unknown,
  signal: AbortSignal,
): Promise<{ readonly id: string; readonly response: Response }> {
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
    signal,
  });
  return { id, response };
}
