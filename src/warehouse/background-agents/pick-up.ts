/** Claims a pending agent and runs it. Whatever ends this before the claim leaves the agent to the cloud. */
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { application } from "../application.ts";
import {
  claimLocalExecution,
  getAgentMessages,
  type PickUpOutcome,
  sendAgentHeartbeat,
} from "../cloud/product-api.ts";
import { type CloudIdentity, sameDesktopZeroIdentity, session } from "../cloud/session.ts";
import type { AgentRow } from "./eligibility.ts";
import { type BackgroundRun, runBackgroundAgentLocally } from "./run.ts";

/** Never fails. */
export async function runPendingBackgroundAgent(agent: AgentRow): Promise<PickUpOutcome> {
  if (session.identity === undefined) return "over";
  let claimed: BackgroundRun | undefined;
  try {
    claimed = await claimAgent(agent, session.identity);
    if (claimed) await runBackgroundAgentLocally(claimed);
    return "over";
  } catch (error) {
    console.error(
      `[desktop-zero] Background agent ${agent.id} execution failed: ${errorMessageWithCause(error)}`,
    );
    return claimed ? "over" : "cloud-unreachable";
  }
}

/** Fails only when the product API gives no answer. */
async function claimAgent(
  agent: AgentRow,
  identity: CloudIdentity,
): Promise<BackgroundRun | undefined> {
  const { id } = agent;
  const warn = (line: string): undefined => {
    console.warn(`[desktop-zero] ${line}`);
  };
  // The server's start can take long enough for the user to leave this organisation.
  const hasLeft = () => !sameDesktopZeroIdentity(identity, session.identity);

  const server = await application()
    .agentServer()
    .catch(() => undefined);
  if (server === undefined) {
    return warn(`Local agent server not running, skipping background agent ${id}`);
  }
  if (hasLeft()) return;
  const messages = await getAgentMessages(id);
  if (messages === undefined) return warn(`Failed to fetch messages for agent ${id}`);
  if (hasLeft()) return;
  const claim = await claimLocalExecution(id);
  if (claim === undefined) return warn(`Failed to claim background agent ${id}`);
  if (!claim.claimed) return;

  console.info(
    `[desktop-zero] Executing background agent ${id} with ${messages.length} initial message(s)`,
  );
  return {
    agent,
    messages,
    server,
    cloud: { serverUrl: identity.apiBaseUrl, cliToken: claim.agentJwtToken, orgId: identity.orgId },
    heartbeat: sendAgentHeartbeat,
  };
}
