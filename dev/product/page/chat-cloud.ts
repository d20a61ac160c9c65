/** The chat as the stand-in's cloud keeps it. The page reads and writes it over the agent RPC. */
import type { UIMessage } from "ai";
import { callAgentRpc } from "../../../src/agent-rpc/plain-client.ts";
import type { AgentRecord } from "../../../src/agent-rpc/records/agents.ts";

export type SavedStatus = Pick<AgentRecord, "status" | "failureReason">;

/** What the product sends with every turn. The stand-in takes any token. */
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

/** As the product does it before it posts a turn, so that a reload finds the question. */
export async function saveAsRunning(
  agentId: string,
  messages: readonly UIMessage[],
): Promise<void> {
  await call(agentId, "SaveAgentMessages", { messages });
  await call(agentId, "UpdateAgentStatus", { status: "running" });
}

const call = (agentId: string, operation: string, fields: object = {}) =>
  callAgentRpc(agentContext(agentId), operation, { agentId, ...fields });
