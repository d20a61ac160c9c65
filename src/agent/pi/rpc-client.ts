/**
 * Talks to one Pi process: sends commands, passes Pi's events to subscribers and answers questions
 * of Pi's extensions.
 */
import {
  Context,
  Data,
  Deferred,
  Duration,
  Effect,
  Either,
  ParseResult,
  PubSub,
  type Queue,
  Schema,
  type Scope,
  Stream,
} from "effect";
import { sanitizeLogValue } from "../../base/log-redaction.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import {
  type HarnessApprovalDecision,
  HarnessApprovalError,
  type HarnessHealth,
  type HarnessImage,
  type HarnessInfo,
  type HarnessModel,
  HarnessSessionError,
  HarnessTurnError,
  HarnessUnavailableError,
} from "./harness-contract.ts";
import {
  IGNORED_PI_EVENTS,
  expectsAnswer,
  PiEvent,
  type PiExtensionUiRequest,
  PiRpcResponse,
} from "./rpc-records.ts";

const RESPONSE_LIMIT = "30 seconds";
const COMMANDS_WITHOUT_LIMIT = new Set(["prompt"]);
const EXITED = "pi process exited";

export class PiRpcClient extends Context.Tag("kelto/AgentHarness/PiRpcClient")<
  PiRpcClient,
  {
    readonly info: HarnessInfo;
    readonly health: Effect.Effect<HarnessHealth, HarnessUnavailableError>;
    readonly getSessionId: Effect.Effect<string, HarnessSessionError>;
    readonly setModel: (model: HarnessModel) => Effect.Effect<void, HarnessTurnError>;
    /** Can take long, since Pi compacts a long chat before it responds. */
    readonly sendPrompt: (
      message: string,
      options?: {
        readonly images?: readonly HarnessImage[] | undefined;
        readonly planMode?: unknown;
      },
    ) => Effect.Effect<void, HarnessTurnError>;
    /** Completes when Pi is idle again. If Pi does not respond in time, its process is ended. */
    readonly interrupt: Effect.Effect<void, HarnessTurnError>;
    /** Subscribes to all events from now on. */
    readonly subscribe: Effect.Effect<Queue.Dequeue<PiEvent>, never, Scope.Scope>;
    readonly respondToApproval: (
      approvalId: string,
      decision: HarnessApprovalDecision,
    ) => Effect.Effect<void, HarnessApprovalError>;
    /** Fails when the process exits, or the client is closed. */
    readonly awaitExitFailure: Effect.Effect<never, HarnessTurnError>;
    readonly hasExited: Effect.Effect<boolean>;
  }
>() {}

export interface PiRpcTransport {
  readonly writeLine: (line: string) => Effect.Effect<void, PiTransportError>;
  readonly stdout: Stream.Stream<Uint8Array, PiTransportError>;
  readonly awaitExit: Effect.Effect<{
    readonly code: number | null;
    readonly signal: string | null;
  }>;
  readonly end: Effect.Effect<void>;
}

export class PiTransportError extends Data.TaggedError("PiTransportError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export class PiCommandError extends Data.TaggedError("PiCommandError")<{
  readonly message: string;
}> {}

/**
 * Whether a turn failed because Pi exited. The message of such an error holds no text of the chat.
 */
export function isPiExit(error: unknown): error is HarnessTurnError {
  return error instanceof HarnessTurnError && error.message.startsWith(EXITED);
}

export const makePiRpcClient = Effect.fnUntraced(function* (transport: PiRpcTransport) {
  const events = yield* Effect.acquireRelease(PubSub.unbounded<PiEvent>(), PubSub.shutdown);
  const ended = yield* Deferred.make<never, PiTransportError>();
  const pending = new Map<string, Deferred.Deferred<PiRpcResponse>>();
  const questions = new Map<string, PiExtensionUiRequest>();
  let commandCount = 0;

  const receive = Effect.fnUntraced(function* (line: string) {
    const record = yield* decodeLine(line);
    if (record === undefined) return;
    if (record.type === "response") {
      const waiter = pending.get(record.id ?? "");
      if (waiter) yield* Deferred.succeed(waiter, record);
      return;
    }
    if (record.type === "extension_ui_request" && expectsAnswer(record)) {
      questions.set(record.id, record);
    }
    yield* PubSub.publish(events, record);
  });
  const end = (message: string) => Deferred.fail(ended, new PiTransportError({ message }));

  yield* transport.stdout.pipe(
    Stream.mapConcat(lineSplitter()),
    Stream.runForEach(receive),
    Effect.ignore,
    Effect.forkScoped,
  );
  yield* transport.awaitExit.pipe(
    Effect.flatMap(({ code, signal }) => end(`${EXITED} (code=${code}, signal=${signal})`)),
    Effect.forkScoped,
  );
  // A turn whose session is closed must fail, and not look finished.
  yield* Effect.addFinalizer(() => end("pi session closed"));

  const send = Effect.fnUntraced(function* (type: string, fields: object = {}) {
    const id = `req-${++commandCount}`;
    const response = yield* Deferred.make<PiRpcResponse>();
    pending.set(id, response);
    return yield* transport.writeLine(JSON.stringify({ id, type, ...fields })).pipe(
      Effect.andThen(Effect.raceFirst(Deferred.await(response), Deferred.await(ended))),
      Effect.timeoutFail({
        duration: COMMANDS_WITHOUT_LIMIT.has(type) ? Duration.infinity : RESPONSE_LIMIT,
        onTimeout: () =>
          new PiTransportError({
            message: `pi ${type} response timed out after ${RESPONSE_LIMIT}`,
          }),
      }),
      Effect.interruptible,
      Effect.ensuring(Effect.sync(() => pending.delete(id))),
    );
  });

  const command = (type: string, fields?: object, refusal = `${type} rejected`) =>
    Effect.flatMap(send(type, fields), ({ success, error = refusal }) =>
      success ? Effect.void : Effect.fail(new PiCommandError({ message: error })),
    );
  const asTurnError = Effect.mapError(
    (cause: PiTransportError | PiCommandError) =>
      new HarnessTurnError({ message: cause.message, cause }),
  );

  const info = { harnessId: "pi", transport: "stdio-jsonl" };
  return PiRpcClient.of({
    info,
    health: command("get_state", {}, "pi get_state failed").pipe(
      Effect.as({ status: "ready" as const, transport: info.transport }),
      Effect.mapError((cause) => new HarnessUnavailableError({ message: cause.message, cause })),
      Effect.withSpan("pi.get_state"),
    ),
    getSessionId: send("get_state").pipe(
      Effect.mapError((cause) => new HarnessSessionError({ message: cause.message, cause })),
      Effect.flatMap(({ data }) =>
        isPlainRecord(data) && typeof data["sessionId"] === "string"
          ? Effect.succeed(data["sessionId"])
          : Effect.fail(new HarnessSessionError({ message: "pi returned no sessionId" })),
      ),
      Effect.withSpan("pi.get_session_id"),
    ),
    setModel: ({ providerId: provider, modelId }) =>
      command("set_model", { provider, modelId }).pipe(
        asTurnError,
        Effect.withSpan("pi.set_model"),
      ),
    sendPrompt: (message, options) =>
      command("prompt", { message, ...options }).pipe(asTurnError, Effect.withSpan("pi.prompt")),
    interrupt: command("abort").pipe(
      Effect.tapErrorTag("PiTransportError", () => transport.end),
      asTurnError,
      Effect.withSpan("pi.interrupt"),
    ),
    subscribe: PubSub.subscribe(events),
    respondToApproval: Effect.fn("pi.respond_to_approval")(function* (id, decision) {
      const question = questions.get(id);
      if (!question) return yield* new HarnessApprovalError({ message: `unknown approval ${id}` });
      yield* transport
        .writeLine(JSON.stringify(buildExtensionUiResponse(question, decision)))
        .pipe(
          Effect.mapError((cause) => new HarnessApprovalError({ message: cause.message, cause })),
        );
      questions.delete(id);
    }),
    awaitExitFailure: asTurnError(Deferred.await(ended)),
    hasExited: Deferred.isDone(ended),
  });
});

/** Splits only at line feeds. JSON texts can contain Unicode's other line separators unescaped. */
function lineSplitter(): (chunk: Uint8Array) => string[] {
  const decoder = new TextDecoder();
  let unfinished = "";
  return (chunk) => {
    const lines = decoder.decode(chunk, { stream: true }).split("\n");
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop() ?? "";
    return lines.map((line) => (line.endsWith("\r") ? line.slice(0, -1) : line)).filter(Boolean);
  };
}

const parseJson = Schema.decodeUnknownEither(Schema.parseJson());
const decodeRecord = Schema.decodeUnknownEither(Schema.Union(PiRpcResponse, PiEvent));

const decodeLine = Effect.fnUntraced(function* (line: string) {
  const json = parseJson(line);
  const value = Either.getOrElse(json, () => line);
  if (isPlainRecord(value) && IGNORED_PI_EVENTS.has(value["type"])) return undefined;
  const record = Either.flatMap(json, decodeRecord);
  if (Either.isRight(record)) return record.right;
  // The line and the decoder's message can both contain text of the chat, so neither is logged as
  // is.
  const problems = ParseResult.ArrayFormatter.formatErrorSync(record.left);
  yield* Effect.logWarning("dropping undecodable pi rpc line", {
    "pi.rpc.line": sanitizeLogValue(value),
    "pi.rpc.decodeError": [
      ...new Set(problems.map(({ _tag, path }) => `${_tag} at /${path.join("/")}`)),
    ].join(", "),
  });
  return undefined;
});

function buildExtensionUiResponse(
  { id, method, options = [] }: PiExtensionUiRequest,
  decision: HarnessApprovalDecision,
) {
  const response = { type: "extension_ui_response", id };
  const allowed = decision._tag === "Allow";
  if (method === "confirm") return { ...response, confirmed: allowed };
  if (method === "select") {
    const words = allowed ? /allow|approve|accept|yes|confirm/i : /block|deny|reject|cancel|no/i;
    const chosen = options.find((option) => words.test(option)) ?? options.at(allowed ? 0 : -1);
    return { ...response, value: chosen ?? "" };
  }
  return allowed ? { ...response, value: "" } : { ...response, cancelled: true };
}
