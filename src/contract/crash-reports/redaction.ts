/**
 * Removes URL parameters, SQL and local paths from crash reports before they are sent. Checks
 * messages, extra data, breadcrumbs and log lines, however deeply nested, but no stack traces.
 * Every process uses it.
 */
import type { Breadcrumb, ErrorEvent, Log } from "@sentry/node";
import { cutUrlParameters, sanitizeLogValue } from "../../base/log-redaction.ts";

export function sanitizeEvent(event: ErrorEvent): ErrorEvent {
  for (const exception of event.exception?.values ?? []) {
    exception.value = redactText(exception.value ?? "");
  }
  if (event.message !== undefined) event.message = redactText(event.message);
  if (event.extra !== undefined) event.extra = redactMembers(event.extra);
  return event;
}

export function sanitizeBreadcrumb(breadcrumb: Breadcrumb): Breadcrumb {
  const { message, data } = breadcrumb;
  return {
    ...breadcrumb,
    ...(message !== undefined && { message: redactText(message) }),
    ...(data !== undefined && { data: redactMembers(data) }),
  };
}

/** Redacts a console line, and adds the name of the process that wrote it. */
export function sanitizeLog(log: Log, process: string): Log {
  const attributes = Object.entries(log.attributes ?? {}).map(([name, value]) => [
    name,
    redact(value),
  ]);
  return {
    ...log,
    message: redactText(String(log.message)),
    attributes: { ...Object.fromEntries(attributes), process },
  };
}

const redact = (value: unknown) => sanitizeLogValue(value, cutUrlParameters);
const redactText = (text: string) => String(redact(text));
const redactMembers = (record: object) => redact(record) as Record<string, unknown>;
