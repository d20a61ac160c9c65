/** Reads and writes the chat that the stand-in's cloud stores, over the agent RPC. */
import type { UIMessage } from "ai";
import { callAgentRpc } from "../../../src/agent-rpc/plain-client.ts";
import type { AgentRecord } from "../../../src/agent-rpc/records/agents.ts";

export type SavedStatus = Pick<AgentRecord, "status" | "failureReason">;

/** The context that the page sends with every turn. The stand-in accepts any token. */
export const agentContext = (agentId: string) => ({
  agentId,
  orgId: "stand-in",
  serverUrl: location.origin,
  cliToken: "token-of-the-stand-in",
});

export const savedMessages = (agentId: string) =>
  call(agentId, "GetAgentMessages") as Promise<UIMessage[]>;

export const savedStatus = (agentId: string) =>
  call(agentId, "GetAgentById") as Promise<SavedStatus>;

/**
 * Must be called before a turn is posted, so that a reload still finds the question. The product
 * does the same.
 */
export async function saveAsRunning(
  agentId: string,
  messages: readonly UIMessage[],
): Promise<void> {
  await call(agentId, "SaveAgentMessages", { messages });
  await call(agentId, "UpdateAgentStatus", { status: "running" });
}

const call = (agentId: string, operation: string, fields: object = {}) =>
  callAgentRpc(agentContext(agentId), operation, { agentId, ...fields });
