/** The input form of Sentry's sources, and the parser for its list of extra attribute columns. */
import { Data, Effect, Schema } from "effect";
import {
  cappedMaxRows,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";
import type { SentryField, SentrySource } from "./sources.ts";

export class SentryError extends Data.TaggedError("SentryError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/**
 * The source's fixed fields count towards this limit: logs has 13 and leaves 7 attributes, errors
 * has 11 and leaves 9. An attribute that repeats a fixed field, such as `environment`, still uses
 * up one place.
 */
const MAX_FIELDS = 20;
/**
 * Captures the tag name and, if present, the type after the comma. The name needs at least one
 * character, so `tags[,number]` does not match and is refused later as an invalid expression.
 */
const TAG_EXPRESSION = /^(?:sentry_)?tags\[([^,\]]+)(?:,([^\]]+))?\]$/;
const isAttributeType = Schema.is(Schema.Literal("string", "number", "integer", "boolean"));

/**
 * The manifest refers to this schema by the key "sentryQueryInput", which `inputSchemas` takes
 * from the name of this constant, so a new name has to be changed in both places.
 */
export const sentryQueryInput = Schema.Struct({
  project: textField({
    title: "Project",
    description: "Sentry project slug or numeric project ID. Leave empty to query all projects.",
    placeholder: "api",
    order: 0,
  }),
  query: textField({
    title: "Query",
    description: 'Sentry search syntax, e.g. severity:error message:"*timeout*".',
    placeholder: "severity:error",
    order: 1,
  }),
  window: optionalField(Schema.Literal("1h", "6h", "24h", "3d", "7d", "14d", "30d"), {
    title: "Time window",
    description: "Relative time window fetched on every refresh. Sentry retains logs for 30 days.",
    widget: "select",
    order: 2,
  }),
  environment: textField({
    title: "Environment",
    description: "Optional Sentry environment filter, e.g. production.",
    placeholder: "production",
    order: 3,
    advanced: true,
  }),
  attributes: textField({
    title: "Attribute columns",
    description:
      "Comma-separated extra attribute columns, e.g. agentId, fiberId, code.file.path. Add :number, :integer, or :boolean for typed attributes. Bracket expressions like tags[foo,number] pass through as-is.",
    placeholder: "agentId, fiberId",
    order: 4,
    advanced: true,
  }),
  maxRows: maxRowsField(5),
}).annotations({ identifier: "sentryQueryInput" });

/**
 * Derived from what the normalizer returns, so a property added there appears here without a
 * second declaration.
 */
export type SentryInput = Effect.Effect.Success<ReturnType<typeof normalizeSentryInput>>;

/**
 * Turns the raw form into the input that the other hooks work with. An empty window becomes "24h",
 * and the allowance for attributes is whatever the source's own fields leave free.
 */
export const normalizeSentryInput = Effect.fnUntraced(function* (
  input: unknown,
  sourceKey: string,
  { fields }: SentrySource,
) {
  const raw = yield* undecodedInput(sentryQueryInput, input);
  return {
    sourceKey,
    project: trimmed(raw.project),
    query: trimmed(raw.query),
    window: raw.window || "24h",
    environment: trimmed(raw.environment),
    maxRows: cappedMaxRows(raw.maxRows),
    attributes: yield* parseSentryAttributes(trimmed(raw.attributes), MAX_FIELDS - fields.length),
  };
});

const parseSentryAttributes = Effect.fnUntraced(function* (text: string, allowance: number) {
  // Stops at the first piece that cannot be parsed, so a syntax error is reported before an excess
  // of attributes or a duplicate.
  const attributes = yield* Effect.forEach(splitOutsideBrackets(text), parseAttribute);
  if (attributes.length > allowance) {
    return yield* refusal(
      `Too many attribute columns (${attributes.length}). Sentry allows ${MAX_FIELDS} fields per request; this source supports at most ${allowance} extra attributes.`,
    );
  }
  // Compares column names rather than the typed text, since two spellings can meet in one column:
  // `agentId` and `agent_id` both become `attr_agent_id`. An entry is a repeat if its name first
  // occurs at an earlier index.
  const repeated = attributes
    .map(({ column }) => column)
    .find((column, index, all) => all.indexOf(column) < index);
  return repeated ? yield* refusal(`Duplicate attribute column "${repeated}".`) : attributes;
});

/**
 * Splits at commas, except for those inside brackets: `a, tags[b,number]` gives `a` and
 * `tags[b,number]`. Blank pieces are dropped, so empty text and trailing commas add no attribute.
 */
function splitOutsideBrackets(text: string): string[] {
  const pieces = [""];
  let depth = 0;
  for (const character of text) {
    if (character === "[") depth++;
    // Without the lower bound of 0, a stray "]" would make the depth negative and later commas
    // would no longer split.
    if (character === "]") depth = Math.max(0, depth - 1);
    if (character === "," && depth === 0) pieces.push("");
    else pieces[pieces.length - 1] += character;
  }
  return pieces.map(trimmed).filter(Boolean);
}

function parseAttribute(piece: string): Effect.Effect<SentryField, SentryError> {
  const [, tag, tagType] = TAG_EXPRESSION.exec(piece)?.map(trimmed) ?? [];
  // The expression goes into the request as typed. A type outside the four known ones, such as
  // `float`, gives a string column here, which the reported type may still replace.
  if (tag)
    return Effect.succeed({
      requestField: piece,
      column: toSentryColumnName(tag),
      type: isAttributeType(tagType) ? tagType : "string",
    });
  // Brackets that did not form a complete tag expression end here, before the text is split at the
  // colon.
  if (/[[\]]/.test(piece))
    return refusal(
      `Invalid attribute expression "${piece}". Use a bare attribute name, name:type, or tags[name,type].`,
    );
  // The default type applies only if there is no colon. `foo:` has an empty type, which is refused
  // below.
  const [name = "", type = "string"] = piece.split(":").map(trimmed);
  if (!/^[\w.-]+$/.test(name))
    return refusal(
      `Invalid attribute name "${piece}". Attribute names may contain letters, digits, underscores, dots, and dashes.`,
    );
  if (!isAttributeType(type))
    return refusal(
      `Invalid attribute type "${type}" in "${piece}". Valid types: string, number, integer, boolean.`,
    );
  // A typed attribute has to be requested in bracket form: `fiberId:number` becomes
  // `tags[fiberId,number]` with the column `attr_fiber_id`. A string is requested by its bare
  // name.
  return Effect.succeed({
    requestField: type === "string" ? name : `tags[${name},${type}]`,
    column: toSentryColumnName(name),
    type,
  });
}

function toSentryColumnName(attribute: string): string {
  // Puts an underscore between a lower-case letter or digit and a capital, then turns runs of
  // spaces, dots and dashes into one: `code.file.path` becomes `code_file_path`.
  const words = attribute.replace(/(?<=[a-z\d])(?=[A-Z])/g, "_").replace(/[\s.-]+/g, "_");
  // The prefix keeps attributes apart from the fixed columns, so `environment` can be both
  // `environment` and `attr_environment`.
  return `attr_${words.replace(/\W/g, "").toLowerCase()}`;
}

/**
 * The error is itself a failing Effect, so callers can return it or yield it without
 * `Effect.fail`.
 */
function refusal(message: string): SentryError {
  return new SentryError({ message });
}
