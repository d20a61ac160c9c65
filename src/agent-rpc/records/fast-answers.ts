/**
 * Fast answers. A data question that needs only a simple lookup in one dataset is answered
 * directly. Any other question falls through to an agent, with a reason. The agent's prompt then
 * contains a record of the attempt as JSON, with the fields in the order in which they are declared
 * here.
 */
import { Schema } from "effect";
import { CanonicalDateString, IanaTimeZone } from "../../shared/metrics/metric-values.ts";
import { ExplorationFieldId, ExplorationLiteral, ExplorationQuery } from "./exploration-model.ts";
import { boundedText, list, NonEmptyText, nullable, optional, trimmedText } from "./fields.ts";

/**
 * The length limits come on top of the time zone check. "Mars/Base" has an allowed length of 9
 * characters and still fails, because it is no known zone.
 */
const TimeZone = IanaTimeZone.pipe(Schema.minLength(1), Schema.maxLength(100));
/**
 * A fraction with both ends included: 0.85 passes, 85 fails. NaN fails too, since it is neither at
 * least 0 nor at most 1.
 */
const Share = Schema.Number.pipe(Schema.between(0, 1));

/**
 * The `_tag` selects the form. Only "Connection" carries an id, and it must be a UUID.
 */
export const FastAnswerRetrievalFilter = Schema.Union(
  Schema.TaggedStruct("DcpExternalSources", {}),
  Schema.TaggedStruct("Connection", { analyticalDatabaseId: Schema.UUID }),
);
export type FastAnswerRetrievalFilter = typeof FastAnswerRetrievalFilter.Type;

/**
 * The question is trimmed before its length is checked. A question of spaces alone therefore
 * becomes empty and is refused, while 1,000 characters with a space on either side pass.
 */
export const FastAnswerRequest = Schema.Struct({
  version: Schema.Literal(1),
  question: trimmedText(1_000),
  analyticalDatabaseId: optional(Schema.UUID),
  retrievalFilter: optional(FastAnswerRetrievalFilter),
  today: CanonicalDateString,
});
export type FastAnswerRequest = typeof FastAnswerRequest.Type;

/**
 * A question offers 2 to 5 options. Ids need at least one character, but the question, labels and
 * descriptions can be empty. The schema doesn't compare the ids with each other, so whoever builds
 * the options has to keep them distinct.
 */
export const FastAnswerClarificationQuestion = Schema.Struct({
  id: boundedText(1, 300),
  role: Schema.Literal("Measure", "Window", "Basis"),
  question: boundedText(0, 240),
  options: list(
    Schema.Struct({
      id: boundedText(1, 300),
      label: boundedText(0, 240),
      description: boundedText(0, 240),
      recommended: optional(Schema.Boolean),
    }),
  ).pipe(Schema.minItems(2), Schema.maxItems(5)),
});
export type FastAnswerClarificationQuestion = typeof FastAnswerClarificationQuestion.Type;

/** The questions that the user has answered so far. */
export const FastAnswerClarificationHistory = list(
  Schema.Struct({
    question: FastAnswerClarificationQuestion,
    selectedId: boundedText(0, 300),
    answer: boundedText(0, 1_000),
  }),
).pipe(Schema.maxItems(3));
export type FastAnswerClarificationHistory = typeof FastAnswerClarificationHistory.Type;

/**
 * Takes over the fields of version 1 and then replaces `version`. A replaced key keeps its place
 * in the object, so `version` is still declared first. The replacement must come after the spread,
 * or the literal 1 would win. `continuation` carries the answer to a clarification: its token, the
 * question, the chosen option and the history before it, of at most three entries.
 */
export const FastAnswerRequestV2 = Schema.Struct({
  ...FastAnswerRequest.fields,
  version: Schema.Literal(2),
  timeZone: TimeZone,
  standaloneFollowup: optional(Schema.Boolean),
  continuation: optional(
    Schema.Struct({
      token: boundedText(1, 16_000),
      questionId: boundedText(0, 300),
      optionId: boundedText(0, 300),
      history: FastAnswerClarificationHistory,
      question: FastAnswerClarificationQuestion,
    }),
  ),
});
export type FastAnswerRequestV2 = typeof FastAnswerRequestV2.Type;

/**
 * A closed set: a trace with another step name fails to decode, and with it the whole result that
 * contains the trace. Add a new name here before a step reports it.
 */
export const FastAnswerStepName = Schema.Literal(
  "Flag",
  "Gate",
  "Retrieve",
  "Route",
  "Plan",
  "Compile",
  "Execute",
  "Render",
  "Budget",
);
export type FastAnswerStepName = typeof FastAnswerStepName.Type;

/**
 * `ms` can be 0 or a fraction, but not negative.
 */
export const FastAnswerStepTrace = Schema.Struct({
  step: FastAnswerStepName,
  outcome: Schema.Literal("Pass", "Stop"),
  detail: Schema.String,
  ms: Schema.NonNegative,
});
export type FastAnswerStepTrace = typeof FastAnswerStepTrace.Type;

/**
 * `gate` and `choice` are free text, so unlike a step name, a new gate needs no change here.
 */
export const FastAnswerGateChoice = Schema.Struct({
  gate: Schema.String,
  choice: Schema.String,
  confidence: Share,
});
export type FastAnswerGateChoice = typeof FastAnswerGateChoice.Type;

/** Every result ends with these fields. */
export const FastAnswerTrace = Schema.Struct({
  steps: list(FastAnswerStepTrace),
  gates: list(FastAnswerGateChoice),
  totalMs: Schema.NonNegative,
});
export type FastAnswerTrace = typeof FastAnswerTrace.Type;

/**
 * Both versions of the result use these reasons. The first version has no "Clarification" form, so
 * there "NeedsClarification" is a reason to fall through. A reader of the second version has to
 * handle both.
 */
export const FastAnswerFallThroughReason = Schema.Literal(
  "Disabled",
  "NoDataset",
  "Diagnostic",
  "Hybrid",
  "NotALookup",
  "UnsupportedMeasure",
  "NeedsClarification",
  "LowConfidence",
  "UnsupportedQuery",
  "UnsupportedGrammar",
  "NoRows",
  "Unavailable",
);
export type FastAnswerFallThroughReason = typeof FastAnswerFallThroughReason.Type;

/**
 * `FastAnswerQueryContext` lists its own shapes and leaves out "TimeSeries". A shape added here is
 * not accepted there until it is added there too.
 */
export const FastAnswerShape = Schema.Literal("SingleNumber", "TimeSeries", "RankedList");
export type FastAnswerShape = typeof FastAnswerShape.Type;

/** Both dates are inclusive, so a window can be a single day. */
export const FastAnswerWindow = Schema.Struct({
  name: NonEmptyText,
  label: NonEmptyText,
  startDate: CanonicalDateString,
  endDate: CanonicalDateString,
}).pipe(
  Schema.filter(({ startDate, endDate }) => startDate <= endDate, {
    // Comparing the dates as text gives the order of the calendar because they are written year
    // first with a fixed width: "2026-02-28" sorts before "2026-03-01". Equal dates pass. The
    // filter runs only after both dates have passed their own checks, so this message is not shown
    // for a malformed date.
    message: () => "A fast-answer window cannot end before it starts.",
  }),
);
export type FastAnswerWindow = typeof FastAnswerWindow.Type;

/**
 * `value` must be present, even if it is null. `comparisonValue` has three states: missing, null
 * or a number. Only finite numbers are accepted, because JSON would turn NaN or Infinity into null
 * without notice.
 */
export const FastAnswerRow = Schema.Struct({
  key: ExplorationLiteral,
  label: Schema.String,
  value: nullable(Schema.Finite),
  comparisonValue: optional(nullable(Schema.Finite)),
});
export type FastAnswerRow = typeof FastAnswerRow.Type;

export const FastAnswerBasis = Schema.Literal("ActualTotals", "MatchedDays", "Rolling30Days");
export type FastAnswerBasis = typeof FastAnswerBasis.Type;

/** The days that an answer can cover. */
export const FastAnswerReporting = Schema.Struct({
  today: CanonicalDateString,
  timeZone: TimeZone,
  cutoffExclusive: CanonicalDateString,
  partial: Schema.Boolean,
  basis: optional(FastAnswerBasis),
  coverage: Schema.Literal("NotVerified"),
});
export type FastAnswerReporting = typeof FastAnswerReporting.Type;

/**
 * `fieldId` has the same schema as `measureFieldId` in `FastAnswerQueryContext`, so the id of an
 * answer's measure fits there unchanged. Name and label can be empty.
 */
const AnsweredField = Schema.Struct({
  fieldId: ExplorationFieldId,
  name: Schema.String,
  label: Schema.String,
});

/**
 * The schema checks each field by itself. It doesn't relate `dimension`, `rows` or `chart` to
 * `shape`, or `comparisonValue` to `comparisonWindow`, so the code that builds an answer has to
 * keep them consistent. At least one query is required, whereas `rows` can be empty and `value`
 * null.
 */
export const FastAnswer = Schema.Struct({
  dataset: Schema.Struct({ id: Schema.String, name: Schema.String }),
  reporting: optional(FastAnswerReporting),
  documentationSnapshotId: optional(NonEmptyText),
  materializationId: optional(NonEmptyText),
  shape: FastAnswerShape,
  measure: AnsweredField,
  dimension: optional(AnsweredField),
  window: FastAnswerWindow,
  comparisonWindow: optional(FastAnswerWindow),
  queries: list(ExplorationQuery).pipe(Schema.minItems(1)),
  value: nullable(Schema.Finite),
  comparisonValue: optional(nullable(Schema.Finite)),
  change: optional(nullable(Schema.Finite)),
  rows: list(FastAnswerRow),
  text: NonEmptyText,
  chart: Schema.Literal("none", "line", "bar"),
  source: Schema.Literal("Cache", "Warehouse", "ManagedDataset"),
});
export type FastAnswer = typeof FastAnswer.Type;

/**
 * The trace fields are spread into each form, so they are read as `result.steps`, not from a
 * nested object. The spread comes last to keep them at the end, after `_tag` and the form's own
 * fields.
 */
export const FastAnswerResult = Schema.Union(
  Schema.TaggedStruct("Answer", { answer: FastAnswer, ...FastAnswerTrace.fields }),
  Schema.TaggedStruct("FallThrough", {
    reason: FastAnswerFallThroughReason,
    ...FastAnswerTrace.fields,
  }),
);
export type FastAnswerResult = typeof FastAnswerResult.Type;

/**
 * A record of one attempt at a fast answer: the question, the data that was used, and the answer.
 */
export const FastAnswerContext = Schema.Struct({
  version: Schema.Literal(1),
  originalQuestion: boundedText(0, 1_000),
  admission: optional(Schema.Literal("UnsupportedGrammar", "Admitted")),
  answerText: optional(boundedText(0, 4_000)),
  additionalRequest: optional(boundedText(0, 1_000)),
  history: FastAnswerClarificationHistory,
  reporting: FastAnswerReporting,
  source: optional(
    Schema.Struct({
      datasetId: boundedText(0, 100),
      datasetName: boundedText(0, 240),
      measure: boundedText(0, 240),
      documentationSnapshotId: boundedText(0, 100),
    }),
  ),
  window: optional(FastAnswerWindow),
  comparisonWindow: optional(FastAnswerWindow),
});
export type FastAnswerContext = typeof FastAnswerContext.Type;

/** The chat data part that carries the context into an agent's turn. */
export const FastAnswerContextPart = Schema.Struct({
  type: Schema.Literal("data-fast-answer-context"),
  data: FastAnswerContext,
});
export type FastAnswerContextPart = typeof FastAnswerContextPart.Type;

/**
 * The context is required with a clarification, optional with an answer or a fall-through, and not
 * declared for an invalid continuation. A token of a clarification can be as long as
 * `continuation.token` in `FastAnswerRequestV2`, so change both limits together. "Unavailable" is
 * a reason in two of the forms; check `_tag` before `reason`.
 */
export const FastAnswerResultV2 = Schema.Union(
  Schema.TaggedStruct("Clarification", {
    question: FastAnswerClarificationQuestion,
    token: boundedText(0, 16_000),
    expiresAt: Schema.String,
    context: FastAnswerContext,
    ...FastAnswerTrace.fields,
  }),
  Schema.TaggedStruct("Answer", {
    answer: FastAnswer,
    context: optional(FastAnswerContext),
    ...FastAnswerTrace.fields,
  }),
  Schema.TaggedStruct("FallThrough", {
    reason: FastAnswerFallThroughReason,
    context: optional(FastAnswerContext),
    ...FastAnswerTrace.fields,
  }),
  Schema.TaggedStruct("InvalidContinuation", {
    reason: Schema.Literal("ExpiredOrInvalid", "SourceChanged", "Unavailable"),
    ...FastAnswerTrace.fields,
  }),
);
export type FastAnswerResultV2 = typeof FastAnswerResultV2.Type;

/** The data that a dataset query keeps from the fast answer on which it is based. */
export const FastAnswerQueryContext = Schema.Struct({
  shape: Schema.Literal("SingleNumber", "RankedList"),
  reporting: optional(FastAnswerReporting),
  originalRowLimit: Schema.Int.pipe(Schema.between(1, 10_000)),
  window: FastAnswerWindow,
  measureFieldId: ExplorationFieldId,
  documentationSnapshotId: NonEmptyText,
  materializationId: optional(NonEmptyText),
});
export type FastAnswerQueryContext = typeof FastAnswerQueryContext.Type;

/**
 * `mode` alone tells the forms apart. Since unknown keys are dropped by default, a first form
 * without the `mode` field would accept `{ mode: "Other", datasetId, context, query }` and lose
 * the mode. The query is required with a context and optional with the mode "Dataset".
 */
export const FastAnswerDatasetQuery = Schema.Union(
  Schema.Struct({
    /** Absent in this form. The form below has a `mode`. */
    mode: Schema.optionalWith(Schema.Never, { exact: true }),
    datasetId: Schema.UUID,
    context: FastAnswerQueryContext,
    query: ExplorationQuery,
  }),
  Schema.Struct({
    mode: Schema.Literal("Dataset"),
    datasetId: Schema.UUID,
    query: optional(ExplorationQuery),
  }),
);
export type FastAnswerDatasetQuery = typeof FastAnswerDatasetQuery.Type;
