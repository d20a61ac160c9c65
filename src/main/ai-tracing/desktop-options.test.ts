/*
 * Checks which telemetry options follow from the build settings and environment variables, and
 * that spans sent with them reach a local intake server. Every set of options is made with freshly
 * loaded modules, so the settings must be stubbed before the imports. The stubs are removed after
 * each test.
 */
import { afterEach, expect, it, vi } from "vitest";
import { startIntake } from "../testing/intake.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

/**
 * Returns the options in a new process with these build settings, after crash reports have started.
 */
async function optionsOf(settings: object, env: Record<string, string> = {}) {
  // Drops the loaded modules, and with them the options and the crash-report client of an earlier
  // call.
  vi.resetModules();
  vi.stubGlobal("KELTO_BUILD_SETTINGS", { version: "1.2.3", ...settings });
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  const { startCrashReports } = await import("../instrumentation/crash-reports.ts");
  await startCrashReports();
  const { desktopAiTelemetryOptions } = await import("./desktop-options.ts");
  // The same object must come back each time. The tracing code compares options by identity, so a
  // fresh metadata object would restart it.
  expect(desktopAiTelemetryOptions()).toBe(desktopAiTelemetryOptions());
  return desktopAiTelemetryOptions();
}

it("writes a trace file only in development builds", async () => {
  const env = { KELTO_DESKTOP_TRACE_FILE: "turns.ndjson" };
  expect(await optionsOf({ isPackaged: false }, env)).toMatchObject({
    enableSentryExport: false,
    ndjsonPath: "turns.ndjson",
  });
  // The same variable is set here, but a packaged build ignores it.
  expect((await optionsOf({ isPackaged: true }, env)).ndjsonPath).toBeUndefined();
});

it("exports the spans of packaged builds, unless an environment variable forbids it", async () => {
  await using intake = await startIntake();
  const packaged = { isPackaged: true, crashReportDsn: intake.crashReportDsn };
  const off = await optionsOf(packaged, { KELTO_DESKTOP_AI_SENTRY_SPANS: "false" });
  expect(off.enableSentryExport).toBe(false);
  // Removes the "false" from the call before, which would otherwise switch the export off here
  // too.
  vi.unstubAllEnvs();
  const options = await optionsOf(packaged, { SENTRY_ENVIRONMENT: "staging" });
  expect(options.sentrySpanMetadata).toEqual({
    "sentry.release": "1.2.3",
    "sentry.environment": "staging",
  });

  const tracing = await import("./ai-tracing.ts");
  const { NodeTracerProvider } = await import("@opentelemetry/sdk-trace-node");
  // Built by hand without a sampler, so the single span is sure to be recorded. The regular
  // configuration would export only one turn in ten.
  const provider = new NodeTracerProvider({
    spanProcessors: tracing.buildAiSpanProcessors(options),
  });
  provider.getTracer("test").startSpan("chat").end();
  // Shutting down sends the spans that are still waiting in the batch.
  await provider.shutdown();
  // Picks out the trace requests, so that anything else sent to the intake does not disturb the
  // comparison.
  const traces = intake.requests.filter(
    ({ path }) => path === "/api/7/integration/otlp/v1/traces/",
  );
  expect(traces).toEqual([
    expect.objectContaining({
      headers: expect.objectContaining({
        "x-sentry-auth": expect.stringContaining("ab".repeat(16)),
      }),
      body: expect.stringContaining('"staging"'),
    }),
  ]);
});
