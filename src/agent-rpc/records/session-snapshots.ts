/** The outcome of restoring or uploading an agent's session snapshot. */
import { Schema } from "effect";
import { AgentId, boundedText, EpochMillis, nullable, optional } from "./fields.ts";

export const SessionSnapshotOutcome = Schema.Struct({
  agent_id: AgentId,
  operation: Schema.Literal("restore", "push"),
  attempt_id: Schema.String,
  occurred_at_ms: EpochMillis,
  outcome: Schema.Literal(
    "restored",
    "no-archive",
    "rejected",
    "version-downgrade",
    "workdir-mismatch",
    "agent-mismatch",
    "blob-missing",
    "blob-corrupt",
    "pushed",
    "skipped",
    "refused",
    "failed",
  ),
  detail: optional(
    nullable(
      Schema.Literal(
        "empty",
        "malformed",
        "missing-header",
        "unterminated",
        "layout-too-new",
        "no-session-state",
      ),
    ),
  ),
  duration_ms: optional(nullable(Schema.JsonNumber)),
  file_count: optional(nullable(Schema.JsonNumber)),
  total_bytes: optional(nullable(Schema.JsonNumber)),
  reconciled_parts: optional(nullable(Schema.JsonNumber)),
  uploaded_count: optional(nullable(Schema.JsonNumber)),
  reused_count: optional(nullable(Schema.JsonNumber)),
  pruned_count: optional(nullable(Schema.JsonNumber)),
  unrecognized_path_count: optional(nullable(Schema.JsonNumber)),
  archived_opencode_version: optional(nullable(boundedText(0, 64))),
  running_opencode_version: optional(nullable(boundedText(0, 64))),
  archived_harness: optional(Schema.Literal("opencode", "pi")),
  running_harness: optional(Schema.Literal("opencode", "pi")),
});
export type SessionSnapshotOutcome = typeof SessionSnapshotOutcome.Type;
