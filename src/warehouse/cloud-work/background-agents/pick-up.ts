/** Claims a pending agent and runs it. Whatever ends this before the claim leaves the agent to the cloud. */
import { errorMessageWithCause } from "../../../base/error-cause.ts";
import { warehouseApplication } from "../../application.ts";
import {
  claimLocalExecution,
  getAgentMessages,
  type PickUpOutcome,
  sendAgentHeartbeat,
} from "../connection/product-api.ts";
import { type CloudSession, currentSession } from "../connection/session.ts";
import type { AgentRow } from "./eligibility.ts";
import { type BackgroundRun, runBackgroundAgentLocally } from "./run.ts";

/** Never fails. */
export async function runPendingBackgroundAgent(agent: AgentRow): Promise<PickUpOutcome> {
  const session = currentSession();
  if (session === undefined) return "over";
  let claimed: BackgroundRun | PickUpOutcome = "still-waiting";
  try {
    claimed = await claimAgent(agent, session);
    if (typeof claimed === "string") return claimed;
    await runBackgroundAgentLocally(claimed);
    return "over";
  } catch (error) {
    console.error(
      `[desktop-zero] Background agent ${agent.id} execution failed: ${errorMessageWithCause(error)}`,
    );
    return typeof claimed === "string" ? claimed : "over";
  }
}

/** Fails only when the product API gives no answer. */
async function claimAgent(
  agent: AgentRow,
  session: CloudSession,
): Promise<BackgroundRun | PickUpOutcome> {
  const { id } = agent;
  const leave = (reason: string): PickUpOutcome => {
    console.warn(`[desktop-zero] ${reason}`);
    return "over";
  };
  // The server's start can take long enough for the user to leave this organisation.
  const hasLeft = () => session !== currentSession();

  const server = await warehouseApplication()
    .agentServer()
    .catch(() => undefined);
  if (server === undefined) {
    return leave(`Local agent server not running, skipping background agent ${id}`);
  }
  if (hasLeft()) return "over";
  const messages = await getAgentMessages(session, id);
  if (messages === undefined) return leave(`Failed to fetch messages for agent ${id}`);
  if (hasLeft()) return "over";
  const claim = await claimLocalExecution(session, id);
  if (claim === undefined) return leave(`Failed to claim background agent ${id}`);
  if (!claim.claimed) return "still-waiting"; // another desktop was faster, but may crash

  console.info(
    `[desktop-zero] Executing background agent ${id} with ${messages.length} initial message(s)`,
  );
  const { apiBaseUrl: serverUrl, orgId } = session.identity;
  return {
    agent,
    messages,
    server,
    cloud: { serverUrl, cliToken: claim.agentJwtToken, orgId },
    heartbeat: async (agentId) => {
      if (!hasLeft()) await sendAgentHeartbeat(session, agentId);
    },
  };
}
