/**
 * Crash reports of the main process. Only packaged builds load the client and send anything; in all others
 * these functions do nothing, so that callers need not ask.
 */
import type { Breadcrumb, Log } from "@sentry/node";
import { buildSettings } from "../../contract/build-settings.ts";
import {
  sanitizeBreadcrumb,
  sanitizeEvent,
  sanitizeLog,
} from "../../contract/crash-reports/redaction.ts";
import {
  crashReportDataCollection,
  crashReportDsn,
  crashReportTracesSampleRate,
} from "../../contract/crash-reports/settings.ts";
import { WEB_DOMAINS } from "../../contract/web-origins.ts";

export interface ReportedUser {
  readonly userId: string;
  readonly orgId: string;
}

/** Read as the process starts, before the developers' environment file can change it. */
export const crashReportEnvironment =
  process.env["SENTRY_ENVIRONMENT"] || (buildSettings.isPackaged ? "production" : "development");

/** Begins the lines of `emitDesktopLogCanary`. */
export const CANARY_TAG = "[desktop-log-canary]";
/** Lines that say nothing to us and come often. */
const UNREPORTED_LINES = [
  "[desktop-zero] Clerk token updated",
  "ResizeObserver loop completed with undelivered notifications",
];

let sentry: typeof import("../../contract/crash-reports/client.ts") | undefined;
let reportedUser: ReportedUser | undefined;

/** Once. Wraps the console that it finds, so whatever else takes the console over comes first. */
export async function startCrashReports(): Promise<void> {
  if (!buildSettings.isPackaged || crashReportDsn === "" || sentry !== undefined) return;
  const Sentry = await import("../../contract/crash-reports/client.ts");
  const client = Sentry.init({
    dsn: crashReportDsn,
    release: buildSettings.version,
    environment: crashReportEnvironment,
    tracesSampleRate: crashReportTracesSampleRate,
    dataCollection: crashReportDataCollection,
    includeServerName: false, // many computers bear the name of their owner
    tracePropagationTargets: WEB_DOMAINS.map(addressesAt),
    beforeSend: sanitizeEvent,
    beforeSendLog: (log) => prepareCrashReportLog(log, reportedUser),
    beforeBreadcrumb: sanitizeBreadcrumb,
    integrations: (defaults) => [
      ...defaults.filter(({ name }) => name !== "VercelAI"),
      Sentry.rewriteFramesIntegration({ root: import.meta.dirname }),
      Sentry.openTelemetryIntegration(),
      Sentry.consoleLoggingIntegration({ levels: ["log", "warn", "error"] }),
      // Reported here; the line in the log is the application's own.
      Sentry.onUnhandledRejectionIntegration({ mode: "none" }),
    ],
  });
  client?.on("beforeSendEvent", ({ event_id, exception, message }) => {
    console.log("[sentry-transport] sending", event_id, exception?.values?.[0]?.value ?? message);
  });
  client?.on("afterSendEvent", ({ event_id }, { statusCode }) => {
    console.log("[sentry-transport] sent", event_id, `status=${statusCode}`);
  });
  sentry = Sentry;
}

/** Of the domain and all below it. Sentry looks for a plain text anywhere in an address. */
const addressesAt = (domain: string) =>
  new RegExp(`^https://([^/?#@]+\\.)?${RegExp.escape(domain)}(:\\d+)?([/?#]|$)`);

export function reportException(error: unknown): void {
  sentry?.captureException(error);
}

export function reportMessage(
  message: string,
  tags: Readonly<Record<string, string>>,
  extra: Readonly<Record<string, unknown>> = {},
): void {
  sentry?.captureMessage(message, { level: "error", tags, extra });
}

/** Notes what happened, to be sent with the next report. */
export function addBreadcrumb(breadcrumb: Breadcrumb): void {
  sentry?.addBreadcrumb(breadcrumb);
}

/** From now on all reports name this user, or none. */
export function setReportedUser(user: ReportedUser | undefined): void {
  reportedUser = user;
  const scope = sentry?.getGlobalScope();
  scope?.setUser(user === undefined ? null : { id: user.userId });
  scope?.setTag("orgId", user?.orgId);
}

/** Waits until everything is delivered, but no longer than this. */
export async function flushCrashReports(timeoutMs: number): Promise<void> {
  await sentry?.flush(timeoutMs);
}

/** For traces, which go to the same service. Absent while no client runs. */
export function crashReportTracing() {
  const client = sentry?.getClient();
  return client && { client, otlpEndpoint: sentry?.getOtlpTracesEndpoint(crashReportDsn) };
}

/** What a console line becomes before it is sent; null keeps it here. */
export function prepareCrashReportLog(log: Log, user: ReportedUser | undefined): Log | null {
  if (UNREPORTED_LINES.some((line) => log.message.includes(line))) return null;
  const { message, attributes } = sanitizeLog(log, "main");
  return {
    ...log,
    message,
    attributes: {
      ...attributes,
      ...(message.startsWith(CANARY_TAG) && {
        "canary.name": "desktop-log-canary",
        "canary.kind": message.slice(CANARY_TAG.length).trim(),
      }),
      ...(user?.orgId && { orgId: user.orgId }),
      ...(user?.userId && { userId: user.userId }),
    },
  };
}
