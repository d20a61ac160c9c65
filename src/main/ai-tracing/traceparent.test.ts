/*
 * Checks which traceparent texts are accepted as a parent span, and that a turn still runs, with
 * one warning, when the text is rejected.
 */
import { expect, it, vi } from "vitest";
import { parseTraceparent, runWithTraceparent } from "./traceparent.ts";

const traceId = "0af7651916cd43dd8448eb211c80319c";
const spanId = "b7ad6b7169203331";

// Only the exact flags "01" count as sampled. "03" gives 0 although its lowest bit is set, and
// empty flags are accepted.
it.each([
  [`00-${traceId}-${spanId}-01`, 1],
  [`00-${traceId}-${spanId}-00`, 0],
  [`00-${traceId}-${spanId}-03`, 0],
  [`00-${traceId}-${spanId}-`, 0],
])("reads the parent span from %s, with the trace flags %i", (traceparent, traceFlags) => {
  expect(parseTraceparent(traceparent)).toEqual({ traceId, spanId, traceFlags, isRemote: true });
});

// In order: capital letters, another version, no flags part, a fifth part, a trace id of 33
// digits, and an empty text, which warns, unlike undefined.
it.each([
  `00-${traceId.toUpperCase()}-${spanId}-01`,
  `01-${traceId}-${spanId}-01`,
  `00-${traceId}-${spanId}`,
  `00-${traceId}-${spanId}-01-x`,
  `00-${traceId}0-${spanId}-01`,
  "",
])("runs the turn without a parent if the traceparent is %o", (traceparent) => {
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  expect(runWithTraceparent(traceparent, () => "ran")).toBe("ran");
  expect(warned).toHaveBeenCalledExactlyOnceWith(
    "[LocalAgentTelemetry] Invalid TRACEPARENT format",
    traceparent,
  );
  warned.mockRestore();
});
