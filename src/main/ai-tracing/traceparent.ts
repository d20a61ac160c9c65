/** Continues a trace that the cloud began: the W3C `traceparent` that comes with an agent turn. */
import { context, type SpanContext, trace, TraceFlags } from "@opentelemetry/api";

/** All spans of the callback belong to the given trace. Without a valid one it simply runs. */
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
    // The cloud sends no other flag, so other odd numbers are not taken for this one.
    traceFlags: flags === "01" ? TraceFlags.SAMPLED : TraceFlags.NONE,
  };
}
