/**
 * Sends crash reports of the main process. Only packaged builds do so. In other builds these
 * functions do nothing, so callers need not check.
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

/** Read when the process starts, before the developers' `.env` file can change it. */
export const crashReportEnvironment =
  process.env["SENTRY_ENVIRONMENT"] || (buildSettings.isPackaged ? "production" : "development");

/** The lines of `emitDesktopLogCanary` begin with this tag. */
export const CANARY_TAG = "[desktop-log-canary]";
/** Frequent log lines that are useless in reports. */
const UNREPORTED_LINES = [
  "[desktop-zero] Clerk token updated",
  "ResizeObserver loop completed with undelivered notifications",
];

let sentry: typeof import("../../contract/crash-reports/sentry.ts") | undefined;
let reportedUser: ReportedUser | undefined;

/**
 * Only the first call has an effect. Wraps the functions of `console`, so other code that replaces
 * them must run before.
 */
export async function startCrashReports(): Promise<void> {
  if (!buildSettings.isPackaged || crashReportDsn === "" || sentry !== undefined) return;
  const Sentry = await import("../../contract/crash-reports/sentry.ts");
  const client = Sentry.init({
    dsn: crashReportDsn,
    release: buildSettings.version,
    environment: crashReportEnvironment,
    tracesSampleRate: crashReportTracesSampleRate,
    dataCollection: crashReportDataCollection,
    includeServerName: false, // many computers are named after their owner
    tracePropagationTargets: WEB_DOMAINS.map(addressesAt),
    beforeSend: sanitizeEvent,
    beforeSendLog: (log) => prepareCrashReportLog(log, reportedUser),
    beforeBreadcrumb: sanitizeBreadcrumb,
    integrations: (defaults) => [
      ...defaults.filter(({ name }) => name !== "VercelAI"),
      Sentry.rewriteFramesIntegration({ root: import.meta.dirname }),
      Sentry.openTelemetryIntegration(),
      Sentry.consoleLoggingIntegration({ levels: ["log", "warn", "error"] }),
      // "none": Sentry reports unhandled rejections, but does not log them. `instrument.ts` does.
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

/**
 * Matches addresses at the domain and its subdomains. Sentry would find a plain text anywhere in an
 * address.
 */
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

/** Records what happened. The next report includes it. */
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

/** Waits until all reports are sent, but no longer than `timeoutMs`. */
export async function flushCrashReports(timeoutMs: number): Promise<void> {
  await sentry?.flush(timeoutMs);
}

/**
 * Returns what tracing needs to send spans to the crash-report service. Undefined if crash reports
 * are off.
 */
export function crashReportTracing() {
  const client = sentry?.getClient();
  return client && { client, otlpEndpoint: sentry?.getOtlpTracesEndpoint(crashReportDsn) };
}

/**
 * Returns a console line as it is sent, without private content. Null means that it is not sent.
 */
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
