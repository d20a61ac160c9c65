/** Appends events to the audit file of a workspace, one line for each. */
import { constants } from "node:fs";
import { appendFile, mkdir } from "node:fs/promises";
import { Effect, Schema } from "effect";
import { DcpAuditEvent } from "../../contract/audit-event.ts";
import { sanitizeAuditDetails } from "../../contract/audit-redaction.ts";
import type { DcpUpdatePreview } from "../../contract/update-preview.ts";
import { withCause } from "../error-text.ts";
import { nowIso } from "../now.ts";
import { callFileSystem, resolvePluginTargetPath } from "../plugin-files.ts";
import { WorkspaceFileParseError, WorkspaceFileWriteError } from "./errors.ts";

export const appendDcpAuditEvent = Effect.fn("dcp.appendAuditEvent")(function* (
  root: string,
  event: DcpAuditEvent,
) {
  const { details, ...rest } = event;
  const kept = details && sanitizeAuditDetails(details);
  const line = yield* Schema.decodeUnknown(DcpAuditEvent)(
    kept ? { ...rest, details: kept } : rest,
  ).pipe(Effect.mapError(withCause(WorkspaceFileParseError, "Invalid DCP audit event")));
  yield* Effect.mapError(
    appendLine(root, JSON.stringify(line)),
    withCause(WorkspaceFileWriteError, "Failed to append DCP audit event"),
  );
});

/**
 * Appends an event of a plugin on this machine. By default, the event names the user as its cause.
 */
export function appendLifecycleEvent(
  root: string,
  event: Omit<DcpAuditEvent, "orgId" | "actorType" | "occurredAt"> &
    Partial<Pick<DcpAuditEvent, "actorType" | "occurredAt">>,
) {
  return Effect.flatMap(nowIso, (occurredAt) =>
    appendDcpAuditEvent(root, { orgId: "local", actorType: "user", occurredAt, ...event }),
  );
}

/** Records that a preview of an update was created. */
export function appendPreviewEvent(root: string, preview: DcpUpdatePreview, fromVersion: string) {
  const { pluginId, toVersion, comparedAt } = preview;
  const { previewToken, requiresConfirmation, blocked, provenanceClass } = preview;
  return appendLifecycleEvent(root, {
    eventType: "update_previewed",
    pluginId,
    pluginVersion: toVersion,
    occurredAt: comparedAt,
    details: { fromVersion, previewToken, requiresConfirmation, blocked, provenanceClass },
  });
}

const appendLine = Effect.fnUntraced(function* (root: string, line: string) {
  const folder = yield* resolvePluginTargetPath(root, "audit");
  yield* callFileSystem(() => mkdir(folder, { recursive: true, mode: 0o700 }));
  const path = yield* resolvePluginTargetPath(root, "audit", "events.ndjson");
  const { O_APPEND, O_CREAT, O_NOFOLLOW, O_WRONLY } = constants;
  const flag = O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW;
  yield* callFileSystem(() => appendFile(path, `${line}\n`, { flag, mode: 0o600 }));
});
