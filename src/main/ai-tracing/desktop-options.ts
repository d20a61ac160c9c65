/**
 * The application's options for AI tracing: spans go to the crash-report service, or to a file for
 * developers.
 */
import { buildSettings } from "../../contract/build-settings.ts";
import { crashReportEnvironment, crashReportTracing } from "../instrumentation/crash-reports.ts";
import type { AiTelemetryOptions } from "./ai-tracing.ts";

let options: AiTelemetryOptions | undefined;

/** Returns the same object each time, because new values would restart tracing. */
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
