/**
 * Makes a session with an agent program (a harness, such as Pi) usable as a language model of the
 * AI library. The newest user messages go to the agent, and what the agent says and does is
 * streamed back.
 */
import type {
  LanguageModelV3,
  LanguageModelV3CallOptions,
  LanguageModelV3Prompt,
  LanguageModelV3StreamPart,
  LanguageModelV3StreamResult,
} from "@ai-sdk/provider";
import { Cause, Effect, Exit, Stream } from "effect";
import { earlierTurns, newestUserMessages } from "../prompts/chat-as-text.ts";
import {
  type HarnessApprovalDecision,
  type HarnessImage,
  type HarnessSession,
  type HarnessTaskClass,
  HarnessTurnError,
  type HarnessTurnRequest,
} from "./harness-contract.ts";
import {
  closeTurn,
  HARNESS_PROVIDER_ID,
  harnessEventToStreamParts,
  newStreamState,
} from "./stream-parts.ts";

interface HarnessModelOptions {
  readonly modelId: string;
  readonly session: HarnessSession;
  readonly taskClass: HarnessTaskClass;
  readonly planMode?: unknown;
  /** Called when the agent has started to work on the prompt. */
  readonly onHeard?: () => void;
}

export class HarnessLanguageModel implements LanguageModelV3 {
  readonly specificationVersion = "v3";
  readonly provider = HARNESS_PROVIDER_ID;
  readonly supportedUrls = {};
  readonly modelId: string;
  // Not a `#private` field: the AI library calls models of this version through a proxy.
  private readonly options: HarnessModelOptions;

  constructor(options: HarnessModelOptions) {
    this.modelId = options.modelId;
    this.options = options;
  }

  getSessionId(): string {
    return this.options.session.sessionId;
  }

  doGenerate(): Promise<never> {
    const message = "HarnessLanguageModel only supports streaming (doStream)";
    return Promise.reject(new HarnessTurnError({ message }));
  }

  async doStream(call: LanguageModelV3CallOptions): Promise<LanguageModelV3StreamResult> {
    const { session, taskClass, planMode } = this.options;
    const { prompt, abortSignal } = call;
    for (const [approvalId, decision] of approvalAnswers(prompt)) {
      await Effect.runPromiseExit(session.respondToApproval(approvalId, decision));
    }
    const turn = {
      ...newestTextsAndImages(prompt),
      system: systemText(prompt),
      earlierConversation: earlierTurns(prompt),
      taskClass,
      planMode,
    };
    return { stream: streamTurn(this.options, turn, abortSignal) };
  }
}

/**
 * Follows the turn to its end even if the caller stops reading, so that the agent never works
 * unnoticed. A failed turn gives an error part. The stream itself never fails.
 */
function streamTurn(
  { session, onHeard }: HarnessModelOptions,
  turn: HarnessTurnRequest,
  signal: AbortSignal | undefined,
): ReadableStream<LanguageModelV3StreamPart> {
  const state = newStreamState();
  let isRead = true;
  const stopped = new AbortController();
  const stop = () => {
    stopped.abort();
    if (!state.finished) Effect.runFork(Effect.ignore(session.interrupt));
  };

  return new ReadableStream({
    start(reader) {
      const emit = (parts: LanguageModelV3StreamPart[]) => {
        if (isRead) for (const part of parts) reader.enqueue(part);
      };
      emit([{ type: "stream-start", warnings: [] }]);
      if (signal?.aborted) stop();
      else signal?.addEventListener("abort", stop, { once: true });

      const events = session.submitTurn({ ...turn, stopped: stopped.signal });
      const following = Stream.runForEach(events, (event) =>
        Effect.sync(() => {
          if (event._tag === "TurnStarted") onHeard?.();
          // If the stop came before the agent started, there was nothing to interrupt. So stop
          // again.
          if (event._tag === "TurnStarted" && stopped.signal.aborted) stop();
          emit(harnessEventToStreamParts(event, state));
        }),
      );
      Effect.runFork(following).addObserver((exit) => {
        signal?.removeEventListener("abort", stop);
        emit(closeTurn(state, Exit.isFailure(exit) ? Cause.squash(exit.cause) : undefined));
        if (isRead) reader.close();
      });
    },
    cancel() {
      isRead = false;
      if (!stopped.signal.aborted) stop();
    },
  });
}

function* approvalAnswers(
  prompt: LanguageModelV3Prompt,
): Generator<[approvalId: string, HarnessApprovalDecision]> {
  for (const part of prompt.flatMap(({ role, content }) => (role === "tool" ? content : []))) {
    if (part.type !== "tool-approval-response") continue;
    const { approvalId, approved, reason } = part;
    yield [approvalId, approved ? { _tag: "Allow", scope: "once" } : { _tag: "Deny", reason }];
  }
}

function systemText(prompt: LanguageModelV3Prompt): string | undefined {
  const texts = prompt.flatMap(({ role, content }) => (role === "system" ? [content] : []));
  return texts.filter(Boolean).join("\n\n") || undefined;
}

/** The only files that the messages still contain are images. */
function newestTextsAndImages(
  prompt: LanguageModelV3Prompt,
): Pick<HarnessTurnRequest, "prompt" | "images"> {
  const messages = newestUserMessages(prompt);
  const texts = messages.flat().flatMap((part) => (part.type === "text" ? [part.text] : []));
  const images = messages.flat().flatMap((part): HarnessImage[] => {
    if (part.type !== "file" || part.data instanceof URL) return [];
    const { data, mediaType } = part;
    return [
      {
        type: "image",
        data: typeof data === "string" ? data : Buffer.from(data).toString("base64"),
        mimeType: mediaType.toLowerCase().replace("jpg", "jpeg"),
      },
    ];
  });
  return { prompt: texts.filter(Boolean).join("\n\n"), images };
}
