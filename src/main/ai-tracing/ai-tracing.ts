/**
 * Records the model calls of agent turns as OpenTelemetry spans. Packaged builds send the spans,
 * without prompts and answers, to the crash-report service. Developers can have complete spans
 * written to a file. Tracing is configured once for the process, before the local agent server
 * starts. Its errors are logged, never thrown.
 */
import { OpenTelemetry } from "@ai-sdk/otel";
import { type Attributes, context } from "@opentelemetry/api";
import { AsyncLocalStorageContextManager } from "@opentelemetry/context-async-hooks";
import { OTLPTraceExporter } from "@opentelemetry/exporter-trace-otlp-http";
import { resourceFromAttributes } from "@opentelemetry/resources";
import {
  BatchSpanProcessor,
  NodeTracerProvider,
  ParentBasedSampler,
  type Sampler,
  type SpanProcessor,
  TraceIdRatioBasedSampler,
} from "@opentelemetry/sdk-trace-node";
import type { TelemetryOptions } from "ai";
import type { AiCallContext } from "../../agent/application.ts";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { withTimeLimit } from "../../base/time-limit.ts";
import { NdjsonFileSpanProcessor } from "./ndjson-trace-file.ts";
import {
  AI_SENSITIVE_ATTRIBUTE_KEYS,
  AI_SENSITIVE_ATTRIBUTE_PATTERNS,
  AttributeScrubbingSpanProcessor,
} from "./scrub-attributes.ts";
import { MessageTrimmingSpanProcessor } from "./trim-messages.ts";

export interface AiTelemetryOptions {
  /** Has no effect without `sentryClient`. */
  readonly enableSentryExport?: boolean | undefined;
  /** The client for crash reports, if it is running. */
  readonly sentryClient?: object | undefined;
  readonly sentryOtlpEndpoint?: OtlpEndpoint | undefined;
  /** Creates the processor that sends the spans. By default, they go to `sentryOtlpEndpoint`. */
  readonly sentryOtlpSpanProcessorFactory?: (() => SpanProcessor) | undefined;
  /** Decides which turns are exported. By default, one in ten is. */
  readonly sentrySamplerFactory?: (() => Sampler) | undefined;
  /** Added to every exported span. */
  readonly sentrySpanMetadata?: Attributes | undefined;
  /** Called before spans are exported, to connect the crash-reporting client with the tracing. */
  readonly setupSentryOtel?: (() => void) | undefined;
  /** False means that no global context manager is installed. */
  readonly installContextManager?: boolean | undefined;
  /** A trace file, relative to the folder of trace files. */
  readonly ndjsonPath?: string | undefined;
}
export type OtlpEndpoint =
  | string
  | { readonly url: string; readonly headers: Readonly<Record<string, string>> };

export class SentryOtlpEndpointMissingError extends Error {
  override readonly name = "SentryOtlpEndpointMissingError";

  constructor() {
    super("Could not build the desktop Sentry OTLP endpoint");
  }
}

interface AiTelemetryState {
  readonly provider?: NodeTracerProvider;
  readonly integration?: OpenTelemetry;
  /** Whether spans contain prompts and answers. False if the spans leave this computer. */
  readonly recordContent: boolean;
}

const TRACER_NAME = "desktop.local_agent";
const EXPORTED_SHARE = 0.1;
const MAX_WAIT_MS = 3_000;
const DISABLED: AiTelemetryState = { recordContent: false };

let state = DISABLED;
let configured: AiTelemetryOptions | undefined;
let hasContextManager = false;

/**
 * Does nothing if the options are the same as before. After an error, the next call tries again.
 */
export function configureAiTelemetry(given: AiTelemetryOptions): void {
  const options = normalized(given);
  if (configured !== undefined && areSame(configured, options)) return;
  reset().catch((error: unknown) => {
    const message = errorMessageWithCause(error);
    console.warn("[LocalAgentTelemetry] previous provider shutdown failed", message);
  });
  try {
    if (options.enableSentryExport || options.ndjsonPath) state = startTracing(options);
    configured = options;
  } catch (error) {
    console.warn("[LocalAgentTelemetry] AI telemetry disabled", errorMessageWithCause(error));
  }
}

/** Waits until all spans are sent, but no longer than `timeoutMs`. */
export async function forceFlushAiTelemetry(timeoutMs = MAX_WAIT_MS): Promise<void> {
  await sendWithin(timeoutMs, state.provider?.forceFlush());
}

export async function shutdownAiTelemetry(timeoutMs = MAX_WAIT_MS): Promise<void> {
  await sendWithin(timeoutMs, reset());
}

/** Returns the options of a model call with tracing switched on, or unchanged if tracing is off. */
export function withAiTelemetryCallOptions<Options extends object>(
  options: Options,
  call: AiCallContext,
): Options {
  const { integration, recordContent } = state;
  if (integration === undefined) return options;
  const given: { runtimeContext?: object; telemetry?: TelemetryOptions } = options;
  const runtimeContext = {
    source: TRACER_NAME,
    executionContext: TRACER_NAME,
    agentId: call.agentId,
    organizationId: call.orgId,
    turnId: call.turnId,
    flowId: call.flowId,
    streamId: call.streamId,
    kind: call.kind,
  };
  const included = Object.fromEntries(Object.keys(runtimeContext).map((name) => [name, true]));
  return {
    ...options,
    runtimeContext: { ...given.runtimeContext, ...runtimeContext },
    telemetry: {
      ...given.telemetry,
      isEnabled: true,
      recordInputs: recordContent,
      recordOutputs: recordContent,
      integrations: [integration],
      includeRuntimeContext: { ...given.telemetry?.includeRuntimeContext, ...included },
    },
  };
}

/**
 * Returns the span processors in the order in which they get each span. `given` can also be the
 * path of a trace file. Then nothing is exported.
 */
export function buildAiSpanProcessors(given: AiTelemetryOptions | string): SpanProcessor[] {
  const options = typeof given === "string" ? { ndjsonPath: given } : given;
  return [
    new MessageTrimmingSpanProcessor({ withStatistics: false }),
    ...(options.enableSentryExport ? exportProcessors(options) : []),
    ...(options.ndjsonPath === undefined ? [] : fileProcessors(options.ndjsonPath)),
  ];
}

function startTracing(options: AiTelemetryOptions): AiTelemetryState {
  const isExporting = options.enableSentryExport === true;
  if (options.installContextManager && !hasContextManager) installContextManager();
  if (isExporting) options.setupSentryOtel?.();
  const provider = new NodeTracerProvider({
    resource: resourceFromAttributes({ "service.name": TRACER_NAME }),
    spanProcessors: buildAiSpanProcessors(options),
    ...(isExporting && { sampler: new ParentBasedSampler({ root: rootSampler(options) }) }),
  });
  const tracer = provider.getTracer(TRACER_NAME);
  return {
    provider,
    integration: new OpenTelemetry({ tracer, runtimeContext: true }),
    recordContent: !isExporting,
  };
}

/**
 * Installs the global context manager, through which spans find their parents. It is never removed.
 */
function installContextManager(): void {
  const manager = new AsyncLocalStorageContextManager().enable();
  hasContextManager = true;
  if (!context.setGlobalContextManager(manager)) manager.disable();
}

function rootSampler(options: AiTelemetryOptions): Sampler {
  return options.sentrySamplerFactory?.() ?? new TraceIdRatioBasedSampler(EXPORTED_SHARE);
}

function exportProcessors(options: AiTelemetryOptions): SpanProcessor[] {
  if (options.sentryClient === undefined) {
    console.warn("[LocalAgentTelemetry] Sentry span exporter disabled", "missing-client");
    return [];
  }
  const exporter = options.sentryOtlpSpanProcessorFactory?.() ?? otlpProcessor(options);
  console.log("[LocalAgentTelemetry] Sentry span exporter enabled");
  return [
    new AttributeScrubbingSpanProcessor(exporter, {
      keys: AI_SENSITIVE_ATTRIBUTE_KEYS,
      patterns: AI_SENSITIVE_ATTRIBUTE_PATTERNS,
      metadata: options.sentrySpanMetadata ?? {},
    }),
  ];
}

function otlpProcessor({ sentryOtlpEndpoint: endpoint }: AiTelemetryOptions): SpanProcessor {
  if (endpoint === undefined) throw new SentryOtlpEndpointMissingError();
  const address = typeof endpoint === "string" ? { url: endpoint } : endpoint;
  return new BatchSpanProcessor(new OTLPTraceExporter(address));
}

function fileProcessors(path: string): SpanProcessor[] {
  try {
    const processor = new NdjsonFileSpanProcessor(path);
    const { file } = processor;
    console.log("[LocalAgentTelemetry] NDJSON file exporter enabled", { path, file });
    return [processor];
  } catch (error) {
    const message = errorMessageWithCause(error);
    console.warn("[LocalAgentTelemetry] NDJSON file exporter disabled", { path, message });
    return [];
  }
}

/** Switches tracing off at once, then waits until the remaining spans are sent. */
async function reset(): Promise<void> {
  const { provider } = state;
  state = DISABLED;
  configured = undefined;
  await provider?.shutdown();
}

function normalized(options: AiTelemetryOptions): AiTelemetryOptions {
  return {
    ...options,
    enableSentryExport: options.enableSentryExport === true && options.sentryClient !== undefined,
    installContextManager: options.installContextManager !== false,
  };
}

function areSame(one: AiTelemetryOptions, other: AiTelemetryOptions): boolean {
  const names = new Set([...Object.keys(one), ...Object.keys(other)]) as Set<
    keyof AiTelemetryOptions
  >;
  return [...names].every((name) => one[name] === other[name]);
}

async function sendWithin(timeoutMs: number, sending: Promise<void> | undefined): Promise<void> {
  await withTimeLimit(timeoutMs, sending).catch((error: unknown) => {
    console.warn("[LocalAgentTelemetry] spans were not sent", errorMessageWithCause(error));
  });
}
