/**
 * Reports to the cloud how long a turn took until its first text, or that it failed before. No turn
 * waits for this.
 */
import { callAgentRpc } from "../../agent-rpc/plain-client.ts";
import type { FirstTextResponseEvent } from "../../agent-rpc/records/first-text.ts";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { normalizeServerUrl } from "../cloud/server-url.ts";
import { setupResidualMs } from "./setup-timings.ts";
import type { ReceivedTurn } from "./turn-records.ts";

type MeasuredTurn = Pick<ReceivedTurn, "context" | "streamId" | "receivedAt" | "setupTimings">;

/** Fields that only agents in the cloud can fill. */
const POD_FIELDS = {
  warm_pool_mode: false,
  pod_launch_requested_at_ms: null,
  pod_claimed_at_ms: null,
  agent_process_started_at_ms: null,
  agent_server_listening_at_ms: null,
  agent_credential_lease_bound_at_ms: null,
  agent_state_initialized_at_ms: null,
  agent_trigger_context_ready_at_ms: null,
  agent_begin_execution_started_at_ms: null,
  agent_begin_execution_completed_at_ms: null,
  agent_startup_snapshot_ready_at_ms: null,
  opencode_prestart_started_at_ms: null,
  opencode_prestart_completed_at_ms: null,
  opencode_prestart_succeeded: null,
};

/** Measures one model call. Must be created when the request is sent to the model. */
export class FirstTextTelemetry {
  readonly #turn: MeasuredTurn;
  readonly #modelName: string;
  readonly #modelRequestSentAt = Date.now();
  #modelFirstChunkAt: number | undefined;
  #toolCallRoundsBeforeFirstText = 0;
  #emitted = false;

  constructor(turn: MeasuredTurn, modelName: string) {
    this.#turn = turn;
    this.#modelName = modelName;
  }

  onChunk({ type }: { readonly type: string }): void {
    // The SDK creates chunks of these two types itself, before the model answers.
    if (this.#emitted || type === "start" || type === "start-step") return;
    const now = Date.now();
    this.#modelFirstChunkAt ??= now;
    if (type === "text-delta") this.#emit(this.#modelFirstChunkAt, now);
  }

  onStepFinish(toolCallCount: number): void {
    if (toolCallCount > 0) this.#toolCallRoundsBeforeFirstText += 1;
  }

  #emit(firstChunkAt: number, firstTextAt: number): void {
    this.#emitted = true;
    const { receivedAt, setupTimings } = this.#turn;
    const sentAt = this.#modelRequestSentAt;
    const setupMs = elapsedMs(receivedAt, sentAt);
    recordFirstTextResponse(this.#turn, {
      ...identityOf(this.#turn),
      first_text_at_ms: firstTextAt,
      request_received_at_ms: receivedAt,
      ...POD_FIELDS,
      model_request_sent_at_ms: sentAt,
      model_name: this.#modelName,
      agent_setup_ms: setupMs,
      model_ttfb_ms: elapsedMs(sentAt, firstChunkAt),
      model_to_text_ms: elapsedMs(firstChunkAt, firstTextAt),
      agent_total_ms: elapsedMs(receivedAt, firstTextAt),
      tool_call_rounds_before_first_text: this.#toolCallRoundsBeforeFirstText,
      ...setupTimings,
      opencode_phase_residual_ms: setupResidualMs(setupMs, setupTimings),
    });
  }
}

export function recordSetupFailure(turn: MeasuredTurn, modelName: string, kind: string): void {
  const setupMs = elapsedMs(turn.receivedAt, Date.now());
  recordFirstTextResponse(turn, {
    ...turn.setupTimings,
    ...identityOf(turn),
    outcome: "failed_before_first_text",
    failure_kind: kind,
    request_received_at_ms: turn.receivedAt,
    agent_setup_ms: setupMs,
    model_ttfb_ms: 0,
    model_to_text_ms: 0,
    agent_total_ms: setupMs,
    tool_call_rounds_before_first_text: 0,
    model_name: modelName,
  });
}

/**
 * Sends the record. Unlike other calls of a turn, its credentials do not include the agent's id.
 */
function recordFirstTextResponse(turn: MeasuredTurn, event: FirstTextResponseEvent): void {
  const { serverUrl, cliToken, orgId, agentId } = turn.context;
  const target = { serverUrl: normalizeServerUrl(serverUrl), cliToken, orgId };
  callAgentRpc(target, "RecordAgentFirstTextResponse", event, 10_000).catch((error: unknown) => {
    console.warn("[LocalAgentServer] Failed to record first text response (non-fatal)", {
      error: errorMessageWithCause(error),
      turnId: turn.streamId,
      agentId,
    });
  });
}

const identityOf = ({ streamId, context }: MeasuredTurn) =>
  ({
    turn_id: streamId,
    agent_id: context.agentId,
    org_id: context.orgId,
    agent_type: "local-cli-agent",
    surface: "desktop",
  }) as const;

const elapsedMs = (from: number, to: number) => Math.max(0, to - from);
