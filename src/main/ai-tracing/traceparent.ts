/** Continues a trace that the cloud has begun, with the W3C `traceparent` of an agent turn. */
import { context, type SpanContext, trace, TraceFlags } from "@opentelemetry/api";

/**
 * Runs the callback so that its spans belong to the given trace. Without a valid `traceparent`,
 * they have no parent.
 */
export function runWithTraceparent<T>(traceparent: string | undefined, run: () => T): T {
  if (traceparent === undefined) return run();
  const parent = parseTraceparent(traceparent);
  if (parent === undefined) {
    console.warn("[LocalAgentTelemetry] Invalid TRACEPARENT format", traceparent);
    return run();
  }
  return context.with(trace.setSpanContext(context.active(), parent), run);
}

export function parseTraceparent(traceparent: string): SpanContext | undefined {
  const [, traceId, spanId, flags] =
    /^00-([0-9a-f]{32})-([0-9a-f]{16})-([^-]*)$/.exec(traceparent) ?? [];
  if (traceId === undefined || spanId === undefined) return undefined;
  return {
    traceId,
    spanId,
    isRemote: true,
    // In the standard, every odd number means that the trace is sampled. The cloud sends only "01",
    // because it sets no other flags.
    traceFlags: flags === "01" ? TraceFlags.SAMPLED : TraceFlags.NONE,
  };
}
