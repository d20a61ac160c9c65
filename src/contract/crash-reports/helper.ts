/**
 * Crash reports of a helper process. Its entry file calls this before anything else. The main process
 * decides through the environment, and the client is loaded only when it will be used.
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
  const Sentry = await import("./client.ts");
  Sentry.init({
    dsn: crashReportDsn,
    ...(env["SENTRY_RELEASE"] === undefined ? {} : { release: env["SENTRY_RELEASE"] }),
    environment: env["SENTRY_ENVIRONMENT"] || "production",
    tracesSampleRate: crashReportTracesSampleRate,
    dataCollection: crashReportDataCollection,
    includeServerName: false, // many computers bear the name of their owner
    initialScope: { tags: { process } },
    // A helper's requests go to strangers, who have no use for our traces.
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
