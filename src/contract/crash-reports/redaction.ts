/**
 * What every process does to a crash report before it leaves: any text in it, however deeply nested, loses
 * the parameters of its addresses, its SQL and its local paths.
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

/** A line of the console, marked with the process that wrote it. */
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
