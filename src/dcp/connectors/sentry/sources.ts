/** Sentry's sources, keyed by their dataset, with the fields that each always requests. */
import type { DcpFieldType } from "../../contract/vocabularies.ts";
import type { SourceTexts } from "../frame/source-definitions.ts";

export interface SentryField {
  /** The field's name in the request, which is also its key in the answer. */
  readonly requestField: string;
  /**
   * The name in the resulting table. It may differ from the request name, as with `trace_id` for
   * `trace`, and carries the prefix `attr_` for attributes from the input.
   */
  readonly column: string;
  /**
   * Final for fixed fields. For an attribute of type "string" it is only a default, which the
   * connector replaces if Sentry reports a more specific type.
   */
  readonly type: DcpFieldType;
}

export interface SentrySource extends SourceTexts {
  /**
   * The number of rows in a full page. For errors it is 100, so the third page starts at offset
   * 200.
   */
  readonly pageSize: number;
  /**
   * Each field added here takes one place from the extra attributes, because both share the limit
   * of 20 fields per request.
   */
  readonly fields: readonly SentryField[];
}

/**
 * The request name comes last because it is mostly the same as the column: `field("id", "string")`
 * requests `id`, while `field("logger", "string", "logger.name")` requests `logger.name`.
 */
const field = (column: string, type: DcpFieldType, requestField = column): SentryField => ({
  requestField,
  column,
  type,
});

/**
 * The connector builds its manifest from these entries, so a new key becomes a new source. Both
 * sources read `trace` into `trace_id`, which is the column that their notes name for joins.
 */
export const sentrySources: Readonly<Record<string, SentrySource>> = {
  logs: {
    label: "Logs",
    description: "Structured log entries from the Sentry Logs dataset over a rolling time window.",
    notes:
      "Fetches a rolling relative window of Sentry logs via the events API. Always time-bounded; custom attributes become extra columns. Join to the errors source on trace_id.",
    pageSize: 1_000,
    fields: [
      field("id", "string"),
      field("timestamp", "timestamp"),
      field("timestamp_precise", "number"),
      field("severity", "string"),
      field("severity_number", "integer"),
      field("message", "string"),
      field("message_template", "string", "message.template"),
      field("trace_id", "string", "trace"),
      field("span_id", "string"),
      field("logger", "string", "logger.name"),
      field("environment", "string"),
      field("release", "string"),
      field("project", "string"),
    ],
  },
  errors: {
    label: "Errors",
    description: "Error events from the Sentry errors dataset over a rolling time window.",
    notes:
      "Fetches a rolling relative window of Sentry error events via the events API. Join to the logs source on trace_id.",
    pageSize: 100,
    fields: [
      field("id", "string"),
      field("timestamp", "timestamp"),
      field("title", "string"),
      field("message", "string"),
      field("event_type", "string", "event.type"),
      field("issue", "string"),
      field("trace_id", "string", "trace"),
      field("environment", "string"),
      field("release", "string"),
      field("project", "string", "project.name"),
      field("user_email", "string", "user.email"),
    ],
  },
};
