/**
 * The records of a turn. Each step of the preparation adds fields: `ReceivedTurn`, `PlacedTurn`,
 * `PreparedTurn`.
 */
import type { LanguageModelV3 } from "@ai-sdk/provider";
import type { ModelMessage } from "ai";
import type { Context } from "effect";
import type { LocalAgentContext } from "../records.ts";
import type { LocalAgentRuntime, LocalSession } from "../runtimes/records.ts";
import type { LocalAgentRuntimeRegistry } from "../runtimes/registry.ts";
import type { TurnOutcome } from "./failures.ts";
import type { LocalAgentStreamRequest } from "./request.ts";
import type { SetupTimings } from "./setup-timings.ts";
import type { StreamEntry } from "./stream-store.ts";
import type { WorkLog } from "./work-log.ts";

/** The part of the runtime registry that turns use. */
export type TurnRuntimes = Pick<
  Context.Tag.Service<typeof LocalAgentRuntimeRegistry>,
  "state" | "runPromise" | "ensureLocal" | "providerState"
>;

export interface ReceivedTurn {
  readonly request: LocalAgentStreamRequest;
  readonly context: LocalAgentContext;
  /** Identifies the answer for callers that reconnect. Telemetry uses it as the turn's id. */
  readonly streamId: string;
  readonly entry: StreamEntry;
  readonly outcome: TurnOutcome;
  /**
   * The chat's older messages that were not answered yet when this one came. The agent must get
   * them first.
   */
  readonly turnsAhead: readonly ReceivedTurn[];
  /** Aborted when the user stops the chat or the application quits. */
  readonly signal: AbortSignal;
  /** The agents' sessions of all chats, by runtime key. */
  readonly sessions: Map<string, LocalSession>;
  /** What agents have done in all chats. */
  readonly workLog: WorkLog;
  readonly receivedAt: number;
  readonly setupTimings: SetupTimings;
}

export interface PlacedTurn extends ReceivedTurn {
  readonly runtime: LocalAgentRuntime;
  /** The folder of the chat's repository, if it has one. */
  readonly folder: string | undefined;
  /** The agent's working directory: `folder` or, if there is none, the runtime's work directory. */
  readonly cwd: string;
}

export type PreparedTurn = PlacedTurn & TurnModel & TurnPrompt;

export interface TurnModel {
  readonly model: LanguageModelV3 & { getSessionId(): string | undefined };
  readonly modelName: string;
  readonly modelSource: string;
}

export interface TurnPrompt {
  readonly modelMessages: ModelMessage[];
  /** The user's last text. Used when no message of the chat can be sent to the model as it is. */
  readonly fallbackPrompt: string | undefined;
  readonly instructions: string | undefined;
}

export function logCheckpoint(turn: ReceivedTurn, checkpoint: string, counts: object = {}): void {
  console.log("[LocalAgentServer] Stream timing checkpoint", {
    checkpoint,
    agentId: turn.context.agentId,
    streamId: turn.streamId,
    elapsedMs: Date.now() - turn.receivedAt,
    ...counts,
  });
}
