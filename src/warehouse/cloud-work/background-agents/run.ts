/**
 * Runs a claimed background agent as a turn of the local agent server, which saves the turn itself.
 * This file only renews the claim, and tells the cloud that the agent is running or has failed.
 */
import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import { Schema } from "effect";
import { callAgentRpc } from "../../../agent-rpc/plain-client.ts";
import { errorMessageWithCause } from "../../../base/error-cause.ts";
import { isPlainRecord } from "../../../base/untyped-values.ts";
import type { AgentMessage } from "../connection/product-api.ts";
import type { AgentRow } from "./eligibility.ts";

export interface BackgroundRun {
  readonly agent: AgentRow;
  readonly messages: readonly AgentMessage[];
  readonly server: { readonly baseUrl: string; readonly authToken: string };
  /** Where the agent reaches the cloud. `cliToken` is valid for this agent only. */
  readonly cloud: { readonly serverUrl: string; readonly cliToken: string; readonly orgId: string };
  readonly heartbeat: (agentId: string) => Promise<void>;
}

export class LocalExecutionMetadataMissingError extends Schema.TaggedError<LocalExecutionMetadataMissingError>()(
  "LocalExecutionMetadataMissingError",
  { message: Schema.String },
) {}
export class LocalAgentStreamRequestError extends Schema.TaggedError<LocalAgentStreamRequestError>()(
  "LocalAgentStreamRequestError",
  { message: Schema.String, status: Schema.Number },
) {}
export class LocalAgentStreamStalledError extends Schema.TaggedError<LocalAgentStreamStalledError>()(
  "LocalAgentStreamStalledError",
  { message: Schema.String },
) {}

const SILENCE_MS = 900_000;
const SILENCE_STEP_MS = 60_000;
const HEARTBEAT_MS = 30_000;
const STATUS_REPORT_MS = 10_000;
const TAG = "[background-agent-executor]";

/** The ids of running agents. Global, because a run can outlast the listener that started it. */
const activeRuns = new Set<string>();
/** The id of the last user message that each agent was run for. It identifies the turn. */
const lastPosted = new Map<string, string | undefined>();

/** Rejects only if the cloud has not handed this agent to a desktop. */
export async function runBackgroundAgentLocally(run: BackgroundRun): Promise<void> {
  const { id } = run.agent;
  if (activeRuns.has(id)) return;
  const turn = turnOf(run);
  const beat = () =>
    void run.heartbeat(id).catch((error: unknown) => {
      console.warn(`${TAG} Heartbeat failed for agent ${id}: ${errorMessageWithCause(error)}`);
    });

  activeRuns.add(id);
  const heartbeats = setInterval(beat, HEARTBEAT_MS);
  try {
    // Must be reported before the turn starts. The turn itself reports its end, which must be the
    // last status.
    await markBackgroundAgentRunning(run);
    await streamTurn(run, JSON.stringify(turn));
    console.info(`${TAG} Agent ${id} stream completed`);
  } catch (error) {
    const reason = errorMessageWithCause(error);
    console.error(`${TAG} Agent ${id} failed: ${reason}`);
    await reportBackgroundAgentFailure(run, reason);
  } finally {
    clearInterval(heartbeats);
    activeRuns.delete(id);
  }
}

/**
 * Builds the request for a turn. If the cloud hands out an agent with the same question again, it
 * wants a new answer. Without the `trigger`, the agent server would repeat the old answer.
 */
function turnOf(run: BackgroundRun) {
  const { agent, messages } = run;
  const localAgentContext = localAgentContextOf(run);
  const asked = messages.findLast(({ role }) => role === "user")?.id;
  const isRepeated = asked !== undefined && lastPosted.get(agent.id) === asked;
  lastPosted.set(agent.id, asked);
  return { messages, localAgentContext, ...(isRepeated && { trigger: "regenerate-message" }) };
}

function localAgentContextOf({ agent, cloud }: BackgroundRun) {
  const localExecution = isPlainRecord(agent.metadata) && agent.metadata["localExecution"];
  if (!isPlainRecord(localExecution)) {
    const message = `Agent ${agent.id} has no localExecution metadata`;
    throw new LocalExecutionMetadataMissingError({ message });
  }
  return {
    ...cloud,
    agentId: agent.id,
    flowId: agent.flowId ?? undefined,
    analyticalDatabaseId: localExecution["analyticalDatabaseId"] ?? undefined,
    additionalEnvVars: localExecution["envVars"] ?? undefined,
    disableOpencodeQuestions: true, // no user is there to answer
    requestedAt: localExecution["requestedAt"] ?? undefined,
  };
}

/**
 * Starts the turn and reads its stream to the end. A silent stream is given up, which frees the
 * agent's slot but does not end the turn.
 */
async function streamTurn(run: BackgroundRun, body: string): Promise<void> {
  const silence = new AbortController();
  let silentMs = 0;
  // Silence is counted in steps. A sleep of the computer adds only one step, however long it is.
  const timer = setInterval(() => {
    silentMs += SILENCE_STEP_MS;
    if (silentMs < SILENCE_MS) return;
    console.error(
      `${TAG} Agent ${run.agent.id} stream produced nothing for ${SILENCE_MS}ms — aborting so the local-execution slot is released`,
    );
    silence.abort();
  }, SILENCE_STEP_MS);
  try {
    const response = await postTurn(run.server, body, silence.signal);
    const { statusCode: status = 0 } = response;
    if (status < 200 || status > 299) {
      const message = `Local agent server returned ${status}: ${await text(response).catch(() => "")}`;
      throw new LocalAgentStreamRequestError({ message, status });
    }
    for await (const _chunk of response) {
      silentMs = 0;
      timer.refresh();
    }
  } catch (error) {
    // After an abort, the error looks like that of any broken connection.
    if (!silence.signal.aborted) throw error;
    const message = `Local agent stream stalled: no data for ${SILENCE_MS}ms`;
    throw new LocalAgentStreamStalledError({ message });
  } finally {
    clearInterval(timer);
  }
}

/** Uses `http.request`, because `fetch` gives up after five minutes of silence. */
function postTurn(server: BackgroundRun["server"], body: string, signal: AbortSignal) {
  const headers = {
    "Content-Type": "application/json",
    Authorization: `Bearer ${server.authToken}`,
  };
  return new Promise<IncomingMessage>((answer, fail) => {
    // `agent: false` opens a new connection. A reused one may be closing at this moment.
    request(`${server.baseUrl}/stream`, { method: "POST", headers, signal, agent: false }, answer)
      .on("error", fail)
      .end(body);
  });
}

async function markBackgroundAgentRunning(run: BackgroundRun): Promise<void> {
  await updateStatus(run, { status: "running" }).catch((error: unknown) => {
    console.warn(
      `${TAG} Failed to mark agent ${run.agent.id} running: ${errorMessageWithCause(error)}`,
    );
  });
}

async function reportBackgroundAgentFailure(run: BackgroundRun, failureReason: string) {
  await updateStatus(run, { status: "failed", failureReason }).catch((error: unknown) => {
    console.error(
      `${TAG} Failed to report agent ${run.agent.id} failure: ${errorMessageWithCause(error)}`,
    );
  });
}

function updateStatus({ agent: { id: agentId }, cloud }: BackgroundRun, status: object) {
  const payload = { agentId, ...status };
  return callAgentRpc({ ...cloud, agentId }, "UpdateAgentStatus", payload, STATUS_REPORT_MS);
}
