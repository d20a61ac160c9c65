/** What the application asks of AI tracing: spans for the crash-report service, or a file for developers. */
import { buildSettings } from "../../contract/build-settings.ts";
import { crashReportEnvironment, crashReportTracing } from "../instrumentation/crash-reports.ts";
import type { AiTelemetryOptions } from "./ai-tracing.ts";

let options: AiTelemetryOptions | undefined;

/** The same record each time, because tracing starts anew for any other. */
export function desktopAiTelemetryOptions(): AiTelemetryOptions {
  options ??= readOptions();
  return options;
}

function readOptions(): AiTelemetryOptions {
  const { isPackaged, version } = buildSettings;
  const reports = crashReportTracing();
  return {
    enableSentryExport: isPackaged && process.env["KELTO_DESKTOP_AI_SENTRY_SPANS"] !== "false",
    sentryClient: reports?.client,
    sentryOtlpEndpoint: reports?.otlpEndpoint,
    sentrySpanMetadata: {
      "sentry.release": version,
      "sentry.environment": crashReportEnvironment,
    },
    ndjsonPath: isPackaged ? undefined : process.env["KELTO_DESKTOP_TRACE_FILE"] || undefined,
  };
}
