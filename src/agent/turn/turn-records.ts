/** A turn as its steps hand it on: received, given a runtime, prepared. */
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

/** What turns ask of the registry. */
export type TurnRuntimes = Pick<
  Context.Tag.Service<typeof LocalAgentRuntimeRegistry>,
  "state" | "runPromise" | "ensureLocal" | "providerState"
>;

export interface ReceivedTurn {
  readonly request: LocalAgentStreamRequest;
  readonly context: LocalAgentContext;
  /** Also the turn's id in telemetry. */
  readonly streamId: string;
  readonly entry: StreamEntry;
  readonly outcome: TurnOutcome;
  /** Those of the chat that were not answered yet when this one came. */
  readonly earlier: readonly ReceivedTurn[];
  /** Aborted by a stop or a quit. */
  readonly signal: AbortSignal;
  /** Those of all chats, by runtime key. */
  readonly sessions: Map<string, LocalSession>;
  readonly receivedAt: number;
  readonly setupTimings: SetupTimings;
}

export interface PlacedTurn extends ReceivedTurn {
  readonly runtime: LocalAgentRuntime;
  /** Of the repository that the chat is about. */
  readonly folder: string | undefined;
  /** Where the agent works: that folder, or else the runtime's work directory. */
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
  /** For a chat of which nothing is left as model messages. */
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
