/**
 * The tool with which the agent shows its assumptions beside the chat. If a request to the cloud
 * fails, the tool call fails.
 */
import { randomUUID } from "node:crypto";
import type { AgentAssumption } from "../../../agent-rpc/records/todos.ts";
import { rpcExitFailureText } from "../../../agent-rpc/reply.ts";
import type { PiExtensionApi } from "../extension-api.ts";
import {
  agentRpcCaller,
  oneOf,
  recordsOf,
  timeOf,
  toolParameters,
  toolResult,
} from "./agent-lists.ts";

const NAME = "manage_assumptions";
const ACTIONS = ["add", "update", "supersede", "list"] as const;
const STATUSES = ["active", "confirmed", "rejected", "superseded"] as const;

interface Input {
  readonly action: (typeof ACTIONS)[number];
  readonly assumptionId?: string;
  readonly content?: string;
  readonly status?: AgentAssumption["status"];
  readonly rationale?: string;
}

export function registerAssumptionsTool(pi: PiExtensionApi, envFile: string): void {
  if (process.env["HALVEX_ASSUMPTIONS_ENABLED"] !== "true") return;
  const call = agentRpcCaller(NAME, envFile, (operation, response) =>
    response
      ? `eRPC ${operation} failed: ${rpcExitFailureText(response) || "unknown failure"}`
      : `eRPC ${operation} returned no matching response`,
  );
  pi.registerTool<Input>({
    name: NAME,
    label: "Assumptions",
    description:
      "Record the assumptions that shape your data analysis, so that the user can see and correct them in the chat's sidebar.",
    promptSnippet: "Show the user the assumptions behind your analysis, so they can correct them",
    promptGuidelines: [
      "Add a material assumption about definitions, filters, joins, date ranges, interpretation or missing context as soon as it influences your work.",
      "Keep each assumption brief and easy to correct. Update or supersede it when new evidence arrives.",
      "Leave out obvious facts and minor implementation details.",
    ],
    executionMode: "sequential",
    parameters: toolParameters({
      action: { enum: ACTIONS, description: "What to do" },
      assumptionId: { description: "The assumption to update or supersede" },
      content: { description: "What you assume, in one sentence; required for add" },
      status: { enum: STATUSES, description: "For add and update; a new assumption is active" },
      rationale: { description: "Why you assume it" },
    }),
    async execute(_toolCallId, input, signal) {
      const now = new Date().toISOString();
      const stored = normalise(await call("GetAgentAssumptions", {}, signal), now);
      if (input.action === "list") return toolResult({ success: true, assumptions: stored });
      const { assumption, assumptions } =
        input.action === "add" ? add(stored, input, now) : change(stored, input, now);
      await call("SaveAgentAssumptions", { assumptions }, signal);
      return toolResult({ success: true, assumption });
    },
  });
}

function normalise(list: unknown, now: string): AgentAssumption[] {
  return recordsOf(list).flatMap((entry) => {
    const { id, content, status, rationale } = entry;
    if (typeof id !== "string" || typeof content !== "string" || !id || !content) return [];
    return {
      id,
      content,
      status: oneOf(STATUSES, status) ?? "active",
      ...timeOf(entry, now),
      ...(typeof rationale === "string" && { rationale }),
      source: "opencode",
    };
  });
}

function add(stored: AgentAssumption[], { content, status, rationale }: Input, now: string) {
  if (!content) throw new Error("content is required for add");
  const assumption: AgentAssumption = {
    id: randomUUID(),
    content,
    status: status ?? "active",
    timestamp: now,
    turnIndex: 0,
    ...(rationale && { rationale }),
    source: "opencode",
  };
  return { assumption, assumptions: [...stored, assumption] };
}

function change(stored: AgentAssumption[], input: Input, now: string) {
  const { action, assumptionId, content, status, rationale } = input;
  if (!assumptionId) throw new Error("assumptionId is required");
  const old = stored.find(({ id }) => id === assumptionId);
  if (!old) throw new Error(`Assumption with id ${assumptionId} not found`);
  const changes =
    action === "supersede"
      ? { status: "superseded" as const }
      : {
          ...(content && { content }),
          ...(status && { status }),
          ...(rationale !== undefined && { rationale }),
        };
  const assumption: AgentAssumption = { ...old, ...changes, timestamp: now };
  return { assumption, assumptions: stored.with(stored.indexOf(old), assumption) };
}
