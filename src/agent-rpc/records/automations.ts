/** Automations, the events that trigger them, and the scripts that they run. */
import { Schema } from "effect";
import { AnyJson, list, NonEmptyText, nullable, optional } from "./fields.ts";

/** The event that triggered a run. The runtime hands its `context` to the agent. */
export const TriggerEvent = Schema.Struct({
  id: Schema.String,
  eventType: Schema.String,
  eventVersion: Schema.JsonNumber,
  routingPayload: AnyJson,
  context: AnyJson,
  createdAt: Schema.String,
  publishedAt: nullable(Schema.String),
});
export type TriggerEvent = typeof TriggerEvent.Type;

/**
 * `enabled` can be absent, null, true or false, while `defaultEnabled` is a required boolean. A
 * plain truthiness test on `enabled` would treat the first two like false and hide whether a value
 * was set. An unknown entry in `notificationChannels` fails the decoding of the whole summary, not
 * just of its trigger.
 */
export const AutomationSummary = Schema.Struct({
  id: Schema.String,
  routeId: Schema.String,
  presetId: Schema.String,
  stableId: optional(Schema.String),
  name: Schema.String,
  description: optional(Schema.String),
  category: Schema.String,
  isActive: Schema.Boolean,
  projectId: optional(nullable(Schema.String)),
  config: optional(AnyJson),
  triggers: list(
    Schema.Struct({
      id: Schema.String,
      name: Schema.String,
      category: Schema.String,
      triggerType: Schema.String,
      enabled: optional(nullable(Schema.Boolean)),
      defaultEnabled: Schema.Boolean,
      temporalScheduleId: optional(nullable(Schema.String)),
      triggerConfig: AnyJson,
      filters: optional(AnyJson),
      notificationChannels: optional(list(Schema.Literal("in_app", "email"))),
    }),
  ),
});
export type AutomationSummary = typeof AutomationSummary.Type;

/**
 * Lets the input leave the list out, while the decoded value still has an array. Thus `{}` decodes
 * as AutomationScriptEffects to four empty lists. The default is a function, so each decoding gets
 * a fresh array instead of sharing one. An explicit null is not replaced by the default and fails.
 */
const emptyByDefault = <Item extends Schema.Schema.Any>(item: Item) =>
  Schema.optionalWith(Schema.Array(item), { default: () => [] });

/** A source's id: connector, "@", version, ":" and the source's name. */
const SourceId = Schema.String.pipe(
  Schema.pattern(
    /^[A-Za-z0-9][A-Za-z0-9._-]*@[A-Za-z0-9][A-Za-z0-9.+-]*:[A-Za-z0-9][A-Za-z0-9._-]*$/,
  ),
);

/** Everything that a script declares to use. A run refuses anything else. */
export const AutomationScriptEffects = Schema.Struct({
  sources: emptyByDefault(SourceId),
  api: emptyByDefault(
    Schema.Struct({
      provider: NonEmptyText,
      methods: list(NonEmptyText).pipe(Schema.minItems(1)),
    }),
  ),
  mcp: emptyByDefault(
    Schema.Struct({
      connection: NonEmptyText,
      tools: list(NonEmptyText).pipe(Schema.minItems(1)),
    }),
  ),
  /** Keys of the automation's stored state. */
  state: emptyByDefault(NonEmptyText),
});
/**
 * In this decoded type all four lists are present, so readers need no check for undefined. To
 * declare that no API is used, leave `api` out or give an empty list; an entry whose `methods` is
 * empty is rejected, and so is an `mcp` entry without tools.
 */
export type AutomationScriptEffects = typeof AutomationScriptEffects.Type;

/**
 * `createdBy` does not decide which id is present: "agent" without `createdByAgentId` decodes, so
 * readers must handle a creator whose id is unknown.
 */
export const AutomationScriptProvenance = Schema.Struct({
  createdBy: Schema.Literal("human", "agent"),
  createdAt: Schema.String,
  createdByUserId: optional(NonEmptyText),
  createdByAgentId: optional(NonEmptyText),
  promptSha256: optional(NonEmptyText),
  parentVersionId: optional(NonEmptyText),
});
export type AutomationScriptProvenance = typeof AutomationScriptProvenance.Type;

/**
 * Carries the hash of the source but not its text, which FullAutomationScriptVersion adds. Since
 * `effects` is decoded with its defaults, a stored version that leaves out some of its lists comes
 * back with them empty.
 */
export const AutomationScriptVersion = Schema.Struct({
  id: Schema.String,
  version: Schema.JsonNumber,
  sourceSha256: Schema.String,
  effects: AutomationScriptEffects,
  provenance: AutomationScriptProvenance,
  createdAt: Schema.String,
});
export type AutomationScriptVersion = typeof AutomationScriptVersion.Type;

/**
 * Spreads the fields above, so a field added to AutomationScriptVersion appears here too.
 * `parentVersionId` can occur both here and inside `provenance`, and the schema does not compare
 * the two.
 */
export const FullAutomationScriptVersion = Schema.Struct({
  ...AutomationScriptVersion.fields,
  source: Schema.String,
  inputSchema: AnyJson,
  outcomeSchema: AnyJson,
  parentVersionId: optional(Schema.String),
});
export type FullAutomationScriptVersion = typeof FullAutomationScriptVersion.Type;

/** One effect that a run performed or refused. */
export const AutomationScriptLedgerEntry = Schema.Struct({
  index: Schema.NonNegativeInt,
  kind: Schema.Literal("source", "api", "mcp", "state", "emit_rows"),
  target: NonEmptyText,
  operation: NonEmptyText,
  write: Schema.Boolean,
  status: Schema.Literal("ok", "failed", "would_send", "rejected_undeclared"),
  idempotencyKey: optional(NonEmptyText),
  startedAt: Schema.String,
  durationMs: optional(Schema.NonNegative),
  requestDigest: optional(NonEmptyText),
  responseDigest: optional(NonEmptyText),
  error: optional(Schema.String),
});
/**
 * `index` starts at 0 or above and must be whole, whereas `durationMs` may be a fraction: 12.5
 * passes and -1 fails. The kind "emit_rows" has no list of its own in AutomationScriptEffects.
 * `error` is not tied to `status`, so a failed entry may come without one.
 */
export type AutomationScriptLedgerEntry = typeof AutomationScriptLedgerEntry.Type;

/** The document that a run of a script stores. */
export const AutomationScriptRun = Schema.Struct({
  version: Schema.Literal(1),
  scriptRunId: NonEmptyText,
  scriptVersionId: NonEmptyText,
  automationId: NonEmptyText,
  status: Schema.Literal("succeeded", "failed"),
  dryRun: Schema.Boolean,
  input: AnyJson,
  outcome: AnyJson,
  ledger: list(AutomationScriptLedgerEntry),
  logs: list(
    Schema.Struct({
      at: Schema.String,
      level: Schema.Literal("debug", "info", "warn", "error"),
      message: Schema.String,
    }),
  ),
  startedAt: Schema.String,
  finishedAt: Schema.String,
  error: optional(Schema.String),
  rowsNodeRunId: optional(NonEmptyText),
});
/**
 * `version` is the number of this document's format, not of the script, which `scriptVersionId`
 * identifies. Any value other than 1 fails to decode, so a changed format needs a schema that
 * still accepts the stored runs.
 */
export type AutomationScriptRun = typeof AutomationScriptRun.Type;
