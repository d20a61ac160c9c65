/**
 * Starts crash reporting in a helper process, whose entry file must call this first. Loads Sentry
 * only if the environment variables from the main process enable it.
 */
import { sanitizeBreadcrumb, sanitizeEvent, sanitizeLog } from "./redaction.ts";
import {
  crashReportDataCollection,
  crashReportDsn,
  crashReportTracesSampleRate,
} from "./settings.ts";

export async function startCrashReporting(env: NodeJS.ProcessEnv = process.env): Promise<void> {
  if (env["SENTRY_ENABLED"] !== "1" || crashReportDsn === "") return;
  const process = env["SENTRY_PROCESS"] ?? "utility-warehouse";
  const Sentry = await import("./sentry.ts");
  Sentry.init({
    dsn: crashReportDsn,
    ...(env["SENTRY_RELEASE"] === undefined ? {} : { release: env["SENTRY_RELEASE"] }),
    environment: env["SENTRY_ENVIRONMENT"] || "production",
    tracesSampleRate: crashReportTracesSampleRate,
    dataCollection: crashReportDataCollection,
    includeServerName: false, // many computers are named after their owner
    initialScope: { tags: { process } },
    // Helper processes send requests to other companies, which must not get our trace headers.
    tracePropagationTargets: [],
    beforeSend: sanitizeEvent,
    beforeSendLog: (log) => sanitizeLog(log, process),
    beforeBreadcrumb: sanitizeBreadcrumb,
    integrations: (defaults) => [
      ...defaults.filter(({ name }) => name !== "VercelAI"),
      Sentry.rewriteFramesIntegration({ root: import.meta.dirname }),
      Sentry.consoleLoggingIntegration({ levels: ["warn", "error"] }),
    ],
  });
}
