/*
 * Runs streamed calls of a mock model through the real tracing code and checks what comes out at
 * the other end: lines in a trace file, or requests to a local intake server. A call is traced
 * only if tracing was configured before it, because its options are wrapped at the moment of the
 * call. The configuration is shared by the whole module, so each test ends with a shutdown that
 * clears it. Trace files land in a temporary folder that stands in for the working directory.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  InMemorySpanExporter,
  SimpleSpanProcessor,
  type SpanProcessor,
} from "@opentelemetry/sdk-trace-node";
import { simulateReadableStream, streamText } from "ai";
import { MockLanguageModelV4 } from "ai/test";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { temporaryFolder } from "../../base/testing/temporary-folder.ts";
import { startIntake } from "../testing/intake.ts";
import {
  type AiTelemetryOptions,
  configureAiTelemetry,
  forceFlushAiTelemetry,
  shutdownAiTelemetry,
  withAiTelemetryCallOptions,
} from "./ai-tracing.ts";
import { runWithTraceparent } from "./traceparent.ts";

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
  // Trace files are placed below the working directory. Without this, the tests would write into
  // the real one.
  vi.spyOn(process, "cwd").mockReturnValue(folder);
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
});
afterEach(async () => {
  // Comes before the mocks are restored, so that warnings during the shutdown stay silent. It also
  // forgets the options, and the next test starts with tracing off.
  await shutdownAiTelemetry();
  vi.restoreAllMocks();
});

const turn = {
  agentId: "a-1",
  orgId: "o-1",
  turnId: "t-1",
  flowId: "f-1",
  streamId: "s-1",
  kind: "chat",
};
/**
 * How `turn` must appear on a span. `orgId` becomes `organizationId`, and the first two entries
 * are fixed values that do not come from the turn.
 */
const contextAttributes = {
  "ai.settings.context.source": "desktop.local_agent",
  "ai.settings.context.executionContext": "desktop.local_agent",
  "ai.settings.context.agentId": "a-1",
  "ai.settings.context.organizationId": "o-1",
  "ai.settings.context.turnId": "t-1",
  "ai.settings.context.flowId": "f-1",
  "ai.settings.context.streamId": "s-1",
  "ai.settings.context.kind": "chat",
};
/**
 * A W3C trace context: version 00, a trace id of 32 hex digits, a parent span id of 16, and the
 * flag 01 for a sampled trace. The flag matters for the export tests, since the sampler follows
 * the decision of the parent.
 */
const TRACEPARENT = `00-${"ab".repeat(16)}-${"cd".repeat(8)}-01`;
/**
 * Matches each text that `askModel` sends or receives. Keep the two in step: a new text that is
 * missing here could leak without failing a test.
 */
const SECRETS = /kindness|apples|pears|plums|bananas/;

/** Asks a mock model for a streamed answer, as an agent's turn does. */
async function askModel(): Promise<string> {
  const usage = {
    inputTokens: { total: 3, noCache: 3, cacheRead: 0, cacheWrite: 0 },
    outputTokens: { total: 1, text: 1, reasoning: 0 },
  };
  const model = new MockLanguageModelV4({
    doStream: {
      stream: simulateReadableStream({
        chunks: [
          { type: "text-start", id: "1" },
          { type: "text-delta", id: "1", delta: "bananas" },
          { type: "text-end", id: "1" },
          { type: "finish", finishReason: { unified: "stop", raw: "stop" }, usage },
        ],
      }),
    },
  });
  const options = {
    model,
    instructions: "kindness",
    messages: [
      { role: "user" as const, content: "apples" },
      { role: "assistant" as const, content: "pears" },
      { role: "user" as const, content: "plums" },
    ],
  };
  // Waiting for the text drains the stream, and the call's spans end with it.
  return await streamText(withAiTelemetryCallOptions(options, turn)).text;
}

/**
 * Reads the file without flushing first, so it relies on spans being written as soon as they end.
 * The final newline is trimmed because an empty last line would not parse as JSON.
 */
function tracedLines(path: string) {
  const text = readFileSync(join(folder, "logs/local-agent-traces", path), "utf8");
  return text
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
}

describe("the trace file", () => {
  it("writes one line for each span to the trace file, and the whole conversation only once", async () => {
    configureAiTelemetry({ ndjsonPath: "today/turns.ndjson" });
    expect(await runWithTraceparent(TRACEPARENT, askModel)).toBe("bananas");
    // A span is written when it ends, so the innermost comes first and the root last.
    const [chat, step, root, ...others] = tracedLines("today/turns.ndjson");
    expect(others).toEqual([]);
    expect([chat.name, step.name, root.name]).toEqual([
      "chat mock-model-id",
      "step 1",
      "invoke_agent mock-model-id",
    ]);
    // Each span points to the one around it, and the root to the span id in the trace context
    // given above.
    expect([chat.parentSpanId, step.parentSpanId, root.parentSpanId]).toEqual([
      step.spanId,
      root.spanId,
      "cd".repeat(8),
    ]);
    // Status code 0 means unset: no error was recorded.
    expect(root).toMatchObject({ traceId: "ab".repeat(16), status: { code: 0 } });
    expect(root.durationMs).toBeGreaterThan(0);
    // The start time is in nanoseconds. Dividing by 1e6 gives milliseconds, which must be within a
    // minute of now.
    expect(Math.abs(root.startTimeUnixNano / 1e6 - Date.now())).toBeLessThan(60_000);
    expect(root.attributes).toMatchObject(contextAttributes);
    expect(root.attributes["gen_ai.input.messages"]).toMatch(/apples.*pears.*plums/);
    expect(root.attributes["gen_ai.output.messages"]).toContain("bananas");
    // Neither "apples" nor "pears" may stand before "plums". Of the three messages only the last
    // is kept here, so the note counts 3 - 1 = 2 trimmed ones.
    expect(chat.attributes["gen_ai.input.messages"]).toMatch(
      /^((?!apples|pears).)*plums.*\[2 messages trimmed/,
    );
  });

  // A path that leaves the trace folder, an absolute path and a blank one. Each is refused with a
  // warning, and the model call must work all the same.
  it.each(["../escaped.ndjson", "/tmp/absolute.ndjson", " "])(
    "writes no trace file at the path %o",
    async (ndjsonPath) => {
      configureAiTelemetry({ ndjsonPath });
      expect(console.warn).toHaveBeenCalledWith(
        "[LocalAgentTelemetry] NDJSON file exporter disabled",
        {
          path: ndjsonPath,
          message: "Invalid NDJSON trace file path",
        },
      );
      expect(await askModel()).toBe("bananas");
      expect(existsSync(join(folder, "logs"))).toBe(false);
    },
  );

  it("logs only one error if the trace file cannot be written", async () => {
    const logged = vi.spyOn(console, "error").mockReturnValue();
    // An ordinary file now has the name of the folder that is needed, so creating a folder below
    // it fails with ENOTDIR.
    writeFileSync(join(folder, "logs"), "");
    configureAiTelemetry({ ndjsonPath: "turns.ndjson" });
    expect(await askModel()).toBe("bananas");
    // The call ends several spans, but the failure is reported once and not for each of them.
    expect(logged).toHaveBeenCalledExactlyOnceWith(
      "[NdjsonFileSpanProcessor] mkdir failed",
      expect.objectContaining({ message: expect.stringContaining("ENOTDIR") }),
    );
  });
});

describe("the export", () => {
  // An empty object is enough as the client, because the tracing code only checks that there is
  // one. No sampler is given, so the default share of one in ten applies to turns without a
  // parent.
  const exportTo = (origin: string): AiTelemetryOptions => ({
    enableSentryExport: true,
    sentryClient: {},
    sentryOtlpEndpoint: { url: `${origin}/traces/`, headers: { "x-sentry-auth": "key" } },
    sentrySpanMetadata: { "sentry.release": "1.2.3" },
  });

  it("exports ids and timings, but no text of prompts and answers", async () => {
    await using intake = await startIntake();
    configureAiTelemetry({ ...exportTo(intake.origin), ndjsonPath: "turns.ndjson" });
    // The sampled parent makes the export certain. Without it, the default sampler would drop
    // about nine of ten runs, and the test would fail at random.
    await runWithTraceparent(TRACEPARENT, askModel);
    // Finished spans wait in a batch, so nothing may have arrived before this flush. It also
    // explains why all three spans come in a single request.
    await forceFlushAiTelemetry(50_000);
    const [request, ...others] = intake.requests;
    expect(others).toEqual([]);
    expect(request).toMatchObject({ path: "/traces/", headers: { "x-sentry-auth": "key" } });
    const { spans } = JSON.parse(request!.body).resourceSpans[0].scopeSpans[0];
    expect(spans).toHaveLength(3);
    for (const span of spans) {
      expect(span.traceId).toBe("ab".repeat(16));
      // Nanoseconds since 1970 are beyond 2^53, where ordinary numbers lose precision, hence
      // BigInt.
      expect(BigInt(span.endTimeUnixNano)).toBeGreaterThan(BigInt(span.startTimeUnixNano));
      expect(span.attributes).toContainEqual({
        key: "sentry.release",
        value: { stringValue: "1.2.3" },
      });
    }
    expect(request!.body).not.toMatch(SECRETS);
    // The file gets no text either. Whether content is recorded is decided once for all
    // destinations, and the export switches it off.
    expect(JSON.stringify(tracedLines("turns.ndjson"))).not.toMatch(SECRETS);
  });

  it("traces no model calls until the options name an endpoint for the spans", async () => {
    await using intake = await startIntake();
    const options = exportTo(intake.origin);
    // Creating the exporter throws without an endpoint. The error is caught and logged, and
    // tracing stays off.
    configureAiTelemetry({ ...options, sentryOtlpEndpoint: undefined });
    expect(console.warn).toHaveBeenCalledWith(
      "[LocalAgentTelemetry] AI telemetry disabled",
      "Could not build the desktop Sentry OTLP endpoint",
    );
    const call = { model: "m" };
    // With tracing off, the very same object comes back, not a copy, so identity shows the state.
    expect(withAiTelemetryCallOptions(call, turn)).toBe(call);
    // Works without a shutdown in between, because options that failed are not remembered as
    // configured.
    configureAiTelemetry(options);
    expect(withAiTelemetryCallOptions(call, turn)).not.toBe(call);
    await shutdownAiTelemetry();
    expect(withAiTelemetryCallOptions(call, turn)).toBe(call);
  });

  it("stops waiting for an export that never ends", async () => {
    const processor = new SimpleSpanProcessor(new InMemorySpanExporter());
    // Never settles, so only the time limit can end the waiting below. The limit of 1 ms keeps the
    // test quick.
    const endless = () => new Promise<void>(() => {});
    const flush = vi.spyOn(processor, "forceFlush").mockImplementation(endless);
    const shutdown = vi.spyOn(processor, "shutdown").mockImplementation(endless);
    // The factory takes precedence over the endpoint, so the empty origin is never used.
    configureAiTelemetry({ ...exportTo(""), sentryOtlpSpanProcessorFactory: () => processor });
    await forceFlushAiTelemetry(1);
    expect(flush).toHaveBeenCalledOnce();
    await shutdownAiTelemetry(1);
    expect(shutdown).toHaveBeenCalledOnce();
  });
});

it("restarts tracing only when the options change", () => {
  // Called once for each start of tracing, so the number of calls shows how often it was
  // restarted.
  const processors = vi.fn<() => SpanProcessor>(
    () => new SimpleSpanProcessor(new InMemorySpanExporter()),
  );
  const options: AiTelemetryOptions = {
    enableSentryExport: true,
    sentryClient: {},
    sentryOtlpSpanProcessorFactory: processors,
    sentrySpanMetadata: { release: "1" },
  };
  configureAiTelemetry(options);
  // Leaving `installContextManager` out means true, so these options are the same as before.
  configureAiTelemetry({ ...options, installContextManager: true });
  expect(processors).toHaveBeenCalledTimes(1);
  // Options are compared by identity. A new metadata object counts as a change, although its
  // content is equal.
  configureAiTelemetry({ ...options, sentrySpanMetadata: { release: "1" } });
  expect(processors).toHaveBeenCalledTimes(2);
});

it("keeps the context and telemetry options that a model call already has", () => {
  configureAiTelemetry({ ndjsonPath: "turns.ndjson" });
  // `mine` must survive, while `kind` clashes with the turn's own value and `recordInputs` with
  // the setting of the tracing. In both clashes the tracing wins: "chat" replaces "other", and
  // inputs are recorded because the spans go only to a file.
  const given = {
    runtimeContext: { mine: 1, kind: "other" },
    telemetry: { functionId: "f", recordInputs: false, includeRuntimeContext: { mine: true } },
  };
  expect(withAiTelemetryCallOptions(given, turn)).toMatchObject({
    runtimeContext: { mine: 1, kind: "chat", organizationId: "o-1" },
    telemetry: {
      functionId: "f",
      isEnabled: true,
      recordInputs: true,
      includeRuntimeContext: { mine: true, kind: true, organizationId: true },
    },
  });
});
