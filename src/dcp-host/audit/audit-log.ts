/**
 * The audit log of everything that happens to plugins on this machine. Secrets, paths and unknown
 * fields are removed from entries when they are written, and again when they are read. A failed
 * write causes no error for the caller.
 */
import { hash } from "node:crypto";
import { isPlainRecord, listOrEmpty } from "../../base/untyped-values.ts";
import type {
  DcpAuditLogEntrySchema,
  DcpAuditLogPageSchema,
  DcpAuditLogQuerySchema,
} from "../../contract/desktop-contract/plugin-permissions.ts";
import { sanitizeAuditEvent } from "../../dcp/contract/audit-redaction.ts";
import type { FreeRecord } from "../../dcp/contract/fields.ts";
import type { PermissionDecision } from "../protocol.ts";
import {
  appendDcpAuditLines,
  DcpAuditPathBoundaryError,
  readDcpAuditLines,
} from "./audit-files.ts";

const DCP_AUDIT_DEFAULT_PAGE_SIZE = 100;

type Query = typeof DcpAuditLogQuerySchema.Type;
type Entry = typeof DcpAuditLogEntrySchema.Type & { readonly data: FreeRecord };

export function recordDcpAuditEvent(event: FreeRecord): void {
  writeDcpAuditEntries([["audit_event", event]]);
}

/** Logs what a plugin run has recorded: its audit events, then its permission violations. */
export function recordDcpAuditDiagnostics(run: {
  readonly auditEvents?: unknown;
  readonly violations?: unknown;
}): void {
  const entriesOf = (type: EntryType, list: unknown) =>
    listOrEmpty(list)
      .filter(isPlainRecord)
      .map((record) => [type, record] as const);
  writeDcpAuditEntries([
    ...entriesOf("audit_event", run.auditEvents),
    ...entriesOf("permission_violation", run.violations),
  ]);
}

export function recordPermissionDecision(decision: PermissionDecision): void {
  const { pluginId, pluginVersion, permissionType, resource, granted, decidedBy } = decision;
  const eventType = granted ? "permission_granted" : "permission_denied";
  console.log(
    `[dcp-audit] ${eventType.toUpperCase()} ${permissionType} plugin=${pluginId}@${pluginVersion} resource=${resource} by=${decidedBy.actorType}:${decidedBy.actorId ?? "N/A"}`,
  );
  const about = { eventType, pluginId, pluginVersion, permissionType, resource, ...decidedBy };
  writeDcpAuditEntries([[granted ? "permission_grant" : "permission_denial", about]]);
}

/**
 * Returns a page of entries, newest first. A full log can have 300,000 entries, so only those of
 * the page are kept in memory.
 */
export async function readDcpAuditLog(
  query: Query = {},
): Promise<typeof DcpAuditLogPageSchema.Type> {
  const { cursor, limit = DCP_AUDIT_DEFAULT_PAGE_SIZE } = query;
  const start = cursor === undefined ? undefined : await findEntry(query, cursor);
  if (cursor !== undefined && start === undefined) return { entries: [], nextCursor: null };

  // `start` is the last entry of the previous page, so it is skipped here. Filtering it out below
  // would also drop another entry with the same time and id.
  const skipped = start === undefined ? 0 : 1;
  let newest: Entry[] = [];
  for await (const lines of readDcpAuditLines()) {
    const oldest = newest[skipped + limit];
    const batch = matchingEntries(
      oldest ? lines.filter((line) => !isWrittenBefore(line, oldest)) : lines,
      query,
    );
    const candidates = start ? batch.filter((entry) => newestFirst(entry, start) >= 0) : batch;
    newest = [...newest, ...candidates].sort(newestFirst).slice(0, skipped + limit + 1);
  }
  const entries = newest
    .slice(skipped, skipped + limit)
    .map((entry) => ({ ...entry, data: sanitizeAuditEvent(entry.data) }));
  const last = newest.length > skipped + limit ? entries.at(-1) : undefined;
  return { entries, nextCursor: last?.id ?? null };
}

type EntryType = "audit_event" | "permission_violation" | "permission_grant" | "permission_denial";

/** Writes all entries at once, since each write has to list the log's folder. */
function writeDcpAuditEntries(entries: readonly (readonly [EntryType, FreeRecord])[]): void {
  const timestamp = new Date().toISOString();
  const lines = entries.flatMap(([type, record], place) =>
    orLogError(() => {
      const data = sanitizeAuditEvent(record);
      // `place` keeps the order of a run's entries, and makes the ids of repeated events differ.
      const id = `${String(place).padStart(4, "0")}-${dcpAuditEntryId(timestamp, type, data)}`;
      return JSON.stringify({ id, type, timestamp, data });
    }),
  );
  if (lines.length > 0) orLogError(() => appendDcpAuditLines(timestamp.slice(0, 10), lines));
}

/** Logs an error of `write` and goes on, so that one bad entry does not stop the others. */
function orLogError<Result>(write: () => Result): Result | [] {
  try {
    return write();
  } catch (error) {
    const kind = error instanceof DcpAuditPathBoundaryError ? error._tag : "UnknownError";
    console.error("[dcp-audit-log] Failed to write sanitized audit entry:", kind);
    return [];
  }
}

function dcpAuditEntryId(timestamp: string, type: string, data: FreeRecord): string {
  return hash("sha256", `${timestamp}\0${JSON.stringify({ type, data })}`, "base64url");
}

async function findEntry(query: Query, id: string): Promise<Entry | undefined> {
  for await (const lines of readDcpAuditLines()) {
    const found = matchingEntries(lines, query).find((entry) => entry.id === id);
    if (found) return found;
  }
  return undefined;
}

const WRITTEN_TIME = /^\{"id":"[\w-]+","type":"\w+","timestamp":"([\d.:TZ-]+)"/;

/** Compares without parsing the line, which would be slow. False for a line in another format. */
function isWrittenBefore(line: string, entry: Entry): boolean {
  const timestamp = WRITTEN_TIME.exec(line)?.[1];
  return timestamp !== undefined && timestamp.localeCompare(entry.timestamp) < 0;
}

function matchingEntries(lines: readonly string[], query: Query): Entry[] {
  return lines
    .map(parseEntry)
    .filter((entry) => entry !== undefined)
    .filter((entry) => matchesDcpAuditQuery(entry, query));
}

function parseEntry(line: string): Entry | undefined {
  try {
    const stored: unknown = line === "" ? undefined : JSON.parse(line);
    return isPlainRecord(stored) ? normalizeDcpAuditEntry(stored) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Leaves `data` as it is: the caller sanitizes only the entries that it returns. The ids and types
 * that are copied from `data` are never redacted.
 */
function normalizeDcpAuditEntry(stored: FreeRecord): Entry | undefined {
  const { timestamp } = stored;
  if (typeof timestamp !== "string") return undefined;
  const data = [stored["data"], stored["event"], stored["violation"]].find(isPlainRecord) ?? {};
  const type = textOf(stored["type"]) ?? "audit_event";
  const eventType =
    textOf(data["eventType"]) ?? (type === "permission_violation" ? type : undefined);
  const pluginId = textOf(data["pluginId"]);
  const pluginVersion = textOf(data["pluginVersion"]);
  return {
    id: textOf(stored["id"]) ?? dcpAuditEntryId(timestamp, type, sanitizeAuditEvent(data)),
    type,
    timestamp,
    ...(eventType !== undefined && { eventType }),
    ...(pluginId !== undefined && { pluginId }),
    ...(pluginVersion !== undefined && { pluginVersion }),
    data,
  };
}

const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);

/** An invalid date in the query filters out nothing. */
function matchesDcpAuditQuery(entry: Entry, query: Query): boolean {
  const { startDate, endDate, pluginId, eventTypes = [] } = query;
  if (startDate !== undefined && Date.parse(entry.timestamp) < Date.parse(startDate)) return false;
  if (endDate !== undefined && Date.parse(entry.timestamp) > Date.parse(endDate)) return false;
  if (pluginId !== undefined && entry.pluginId !== pluginId) return false;
  return eventTypes.length === 0 || eventTypes.some((type) => type === entry.eventType);
}

function newestFirst(a: Entry, b: Entry): number {
  return b.timestamp.localeCompare(a.timestamp) || b.id.localeCompare(a.id);
}
