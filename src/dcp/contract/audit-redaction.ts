/**
 * Removes private data from audit events. Only known fields are kept. In their texts, credentials,
 * encoded values, the values in URLs and the user's file paths are redacted.
 */
import { isObjectRecord } from "../../base/untyped-values.ts";
import { compareNames } from "./canonical-json.ts";
import type { FreeRecord } from "./fields.ts";

const EVENT_KEYS = new Set([
  "actorId",
  "actorType",
  "artifactVersion",
  "blocked",
  "bundleSha256",
  "cacheStatus",
  "decision",
  "deletedAt",
  "deniedAt",
  "details",
  "durationMs",
  "enabled",
  "errorClass",
  "errorType",
  "eventType",
  "failedAt",
  "fingerprintStatus",
  "fromVersion",
  "generatedAt",
  "installedAt",
  "occurredAt",
  "operation",
  "orgId",
  "permissionType",
  "pinnedVersion",
  "pluginId",
  "pluginVersion",
  "previewToken",
  "provenanceClass",
  "reason",
  "removedAt",
  "requestId",
  "requiresConfirmation",
  "resource",
  "rowCount",
  "runner",
  "schemaDiagnostics",
  "sourceKey",
  "startedAt",
  "toVersion",
  "type",
  "validationStatus",
  "violationReason",
]);

const DETAIL_KEYS = new Set([
  "artifactVersion",
  "autoInstallDefaultEnabled",
  "blocked",
  "bundleSha256",
  "cacheHit",
  "cacheStatus",
  "decision",
  "deprecated",
  "durationMs",
  "errorClass",
  "fingerprintStatus",
  "featureGate",
  "fromVersion",
  "installPolicyAllowed",
  "operation",
  "policyReasons",
  "promptBytes",
  "promptSha256",
  "previewToken",
  "provenanceClass",
  "provenanceVerified",
  "reason",
  "requiresConfirmation",
  "requestId",
  "rowCount",
  "runner",
  "schemaDiagnostics",
  "sourceKey",
  "stage",
  "toVersion",
  "validationDiagnostics",
  "validationReportId",
  "validationStatus",
  "violationReason",
]);

/** These fields contain only identifiers. Long ones look like secrets, so they are not redacted. */
const PASS_THROUGH_KEYS = new Set([
  "actorId",
  "errorClass",
  "errorType",
  "eventType",
  "fromVersion",
  "operation",
  "permissionType",
  "pluginId",
  "pluginVersion",
  "provenanceClass",
  "requestId",
  "runner",
  "sourceKey",
  "toVersion",
  "type",
  "validationReportId",
  "validationStatus",
]);

const SENSITIVE_KEY =
  /authorization|cookie|credential|password|secret|token|apikey|api-key|api_key|requestbody|renderedtemplate/i;
const DIGEST = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/i;
const ENCODED = /^(?:[A-Za-z0-9+/]{24,}={0,2}|[A-Za-z0-9_-]{24,})$/;
const OPAQUE = /^(?=.*[A-Za-z])(?=.*\d)[A-Za-z0-9_-]{16,}$/;
const URLS = /https?:\/\/[^\s<>"']+/gi;
const INLINE_CREDENTIALS =
  /(?:bearer|basic)\s+\S+|(?:secret|token|password|apikey|api-key|api_key)[=:][^\s&,;]+/gi;
const USER_PATHS =
  /\/(?:home|Users|tmp|private\/tmp|var\/folders)\/[^\s,;]+|[A-Za-z]:\\Users\\[^\s,;]+/g;

export function sanitizeAuditEvent(event: FreeRecord): FreeRecord {
  return keepMembers(event, EVENT_KEYS, (value, key) => {
    if (key !== "details") return redactAuditValue(value, key);
    return isObjectRecord(value) ? sanitizeAuditDetails(value) : null;
  });
}

/** Returns undefined if no field can be kept. */
export function sanitizeAuditDetails(details: FreeRecord | undefined): FreeRecord | undefined {
  const kept = details && keepMembers(details, DETAIL_KEYS, redactAuditValue);
  return kept && Object.keys(kept).length > 0 ? kept : undefined;
}

/** A value under a sensitive key, such as `password`, is always redacted completely. */
export function redactAuditValue(value: unknown, key?: string): unknown {
  if (key !== undefined && SENSITIVE_KEY.test(key)) return "<redacted>";
  if (typeof value === "string") {
    return key !== undefined && PASS_THROUGH_KEYS.has(key) ? value : redactAuditText(value);
  }
  if (Array.isArray(value)) return value.map((item) => redactAuditValue(item));
  if (!isObjectRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, redactAuditValue(member, name)]),
  );
}

export function redactAuditText(text: string): string {
  if (DIGEST.test(text)) return text;
  if (ENCODED.test(text)) return "<redacted:encoded>";
  return text
    .replace(URLS, redactAuditUrl)
    .replace(INLINE_CREDENTIALS, "<redacted>")
    .replace(USER_PATHS, "<redacted:path>");
}

export function redactAuditUrl(text: string): string {
  let url;
  try {
    url = new URL(text);
  } catch {
    return "<redacted:url>";
  }
  url.username = "";
  url.password = "";
  url.hash = "";
  for (const name of new Set(url.searchParams.keys())) url.searchParams.set(name, "<redacted>");
  url.pathname = url.pathname
    .split("/")
    .map((segment) => (isSensitiveUrlSegment(segment) ? "<redacted>" : segment))
    .join("/");
  return url.href;
}

export function isSensitiveUrlSegment(segment: string): boolean {
  try {
    const text = decodeURIComponent(segment);
    return SENSITIVE_KEY.test(text) || ENCODED.test(text) || OPAQUE.test(text);
  } catch {
    return true;
  }
}

function keepMembers(
  record: FreeRecord,
  keys: ReadonlySet<string>,
  redact: (value: unknown, key: string) => unknown,
): FreeRecord {
  return Object.fromEntries(
    Object.entries(record)
      .filter(([key, value]) => keys.has(key) && (key !== "details" || typeof value === "object"))
      .toSorted(([a], [b]) => compareNames(a, b))
      .map(([key, value]) => [key, redact(value, key)]),
  );
}
