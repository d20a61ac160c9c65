/**
 * The progress of an investigation: what to test next, tests that are prepared or cannot run, what
 * must be repaired first, and the overall state. No RPC operation uses these records, so the typed
 * client does not load them.
 */
import { Schema } from "effect";
import {
  MetricSourceRevisionSchema,
  MetricTimeGrainSchema,
} from "../../shared/metrics/metric-values.ts";
import { list, nullable, optional, trimmedText } from "./fields.ts";
import {
  InvestigationCalculation,
  InvestigationEvidence,
  InvestigationEvidenceRequest,
  InvestigationObservationRef,
  InvestigationQuestion,
  InvestigationReport,
} from "./investigation-evidence.ts";
import {
  InvestigationDecisionBrief,
  InvestigationMeasurementRequest,
  InvestigationPlan,
  InvestigationPublicationContract,
  InvestigationStoredResultRequest,
  InvestigationText,
} from "./investigation-requests.ts";

/**
 * The trigger and requested result of a recorded step are taken from the evidence record, so the
 * plans below accept the same values. This works only while `nextStep` there is a plain struct,
 * because a schema wrapped in a filter has no `fields`.
 */
const recorded = InvestigationEvidence.fields.nextStep.fields;

/** What an investigation does after a step. The trigger determines which other fields are set. */
export const InvestigationNextStep = Schema.Union(
  Schema.Struct({
    trigger: Schema.Literal("continue", "data_change"),
    test: Schema.String,
    reviewAt: Schema.Null,
    requestedResult: Schema.typeSchema(InvestigationStoredResultRequest),
  }),
  Schema.Struct({
    trigger: Schema.Literal("scheduled"),
    test: Schema.String,
    reviewAt: Schema.String,
    requestedResult: Schema.typeSchema(InvestigationStoredResultRequest),
  }),
  Schema.Struct({
    trigger: Schema.Literal("review", "conclude"),
    test: Schema.String,
    reviewAt: Schema.Null,
    requestedResult: optional(Schema.Null),
  }),
);
/**
 * Checking `trigger` narrows the other fields: under "scheduled", `reviewAt` is a string, and
 * under "continue" it is null while `requestedResult` is present. "review" and "conclude" leave
 * `requestedResult` out or set it to null.
 */
export type InvestigationNextStep = typeof InvestigationNextStep.Type;
/**
 * `Schema.is` tests decoded values and does no decoding of its own, which suits the filter in
 * `InvestigationFollowUp`, where the step has already been decoded.
 */
const isInvestigationNextStep = Schema.is(InvestigationNextStep);

/**
 * At least one measurement, observation and question is needed, while calculations may be an empty
 * list. Each observation adds the expected value to the fields of a reference. The trigger and
 * `reviewAt` are checked separately here, so "scheduled" with a null `reviewAt` decodes; the rule
 * that ties them together is applied in `InvestigationFollowUp`.
 */
export const InvestigationEvidencePlan = Schema.Struct({
  measurements: list(InvestigationEvidenceRequest).pipe(Schema.minItems(1), Schema.maxItems(4)),
  observations: list(
    Schema.Struct({ ...InvestigationObservationRef.fields, expectedValue: Schema.String }),
  ).pipe(Schema.minItems(1), Schema.maxItems(16)),
  calculations: list(InvestigationCalculation).pipe(Schema.maxItems(8)),
  questions: list(InvestigationQuestion).pipe(Schema.minItems(1), Schema.maxItems(4)),
  nextStep: Schema.Struct({
    trigger: recorded.trigger,
    test: trimmedText(300),
    reviewAt: nullable(Schema.String),
  }),
});
export type InvestigationEvidencePlan = typeof InvestigationEvidencePlan.Type;

/**
 * Spreading copies the fields with their own limits, but nothing set on the plan struct itself. An
 * annotation added to `InvestigationEvidencePlan` would have to be repeated here.
 */
export const ReportedInvestigationEvidencePlan = Schema.Struct({
  ...InvestigationEvidencePlan.fields,
  report: InvestigationReport,
});
export type ReportedInvestigationEvidencePlan = typeof ReportedInvestigationEvidencePlan.Type;

/**
 * The step is decoded field by field first and then compared as a whole with
 * `InvestigationNextStep`, which refuses wrong combinations of valid fields. The test of the next
 * step is limited to 300 characters, but `nextTest` of a question may have up to 2,000. Unknown
 * fields are an error at this level and in the nested records.
 */
export const InvestigationFollowUp = Schema.Struct({
  measurementIds: list(InvestigationText).pipe(Schema.minItems(1), Schema.maxItems(4)),
  questions: list(Schema.Struct({ question: trimmedText(280), nextTest: InvestigationText })).pipe(
    Schema.minItems(1),
    Schema.maxItems(4),
  ),
  nextStep: Schema.Struct({
    trigger: recorded.trigger,
    test: trimmedText(300),
    reviewAt: nullable(Schema.String),
    requestedResult: recorded.requestedResult,
  }).pipe(
    Schema.filter((step) => isInvestigationNextStep(step), {
      // The check gives only true or false, so one text has to explain every way to fail. For
      // example, "continue" with a null `requestedResult` fits no member of the union and is
      // reported with this text at `nextStep`.
      message: () =>
        "Automatic next tests require requestedResult. Scheduled tests require reviewAt, and other triggers require reviewAt=null. Review and conclude cannot carry requestedResult.",
    }),
  ),
}).annotations({ parseOptions: { onExcessProperty: "error" } });
export type InvestigationFollowUp = typeof InvestigationFollowUp.Type;

export const MeasurementReadFlag = Schema.Literal("over_read_budget", "read_unchecked", "grain");
export type MeasurementReadFlag = typeof MeasurementReadFlag.Type;

/**
 * The string becomes the `_tag` by which Effect's `catchTag` selects the error. Renaming it also
 * means changing the handlers that match on it.
 */
export class InvalidMeasurementDisplay extends Schema.TaggedError<InvalidMeasurementDisplay>()(
  "InvalidMeasurementDisplay",
  { message: Schema.String },
) {}

/**
 * Unknown fields inside `plan` are refused, because that schema sets its own parse options. At
 * this level the options of the caller decide.
 */
export const InvestigationPreparedTest = Schema.Struct({
  identityCertificate: optional(
    Schema.Struct({
      subject: InvestigationText,
      outputDigest: InvestigationText,
      planDigest: InvestigationText,
      reviewedSubjects: list(InvestigationText),
    }),
  ),
  requestedResult: optional(InvestigationStoredResultRequest),
  analysisAsOf: InvestigationText,
  capabilityRevision: InvestigationText,
  nextTest: InvestigationText,
  plan: InvestigationPlan,
  publicationContract: optional(InvestigationPublicationContract),
});
export type InvestigationPreparedTest = typeof InvestigationPreparedTest.Type;

/**
 * Only the first form has a `kind`. The other two are told apart by the presence of `dimension` or
 * `multiDayValues`, so a reader cannot simply switch on `kind`. A choice of metric carries no
 * `metricId` of its own and needs two or more candidates.
 */
export const InvestigationMetricRequirement = Schema.Union(
  Schema.Struct({
    kind: Schema.Literal("chooseMetric"),
    metricName: InvestigationText,
    candidates: list(
      Schema.Struct({ metricId: InvestigationText, displayName: InvestigationText }),
    ).pipe(Schema.minItems(2)),
  }),
  Schema.Struct({
    metricId: InvestigationText,
    metricName: InvestigationText,
    dimension: InvestigationText,
  }),
  Schema.Struct({
    metricId: InvestigationText,
    metricName: InvestigationText,
    multiDayValues: Schema.Literal(true),
  }),
);
export type InvestigationMetricRequirement = typeof InvestigationMetricRequirement.Type;

/** The definitions that are missing before a step can measure anything. */
export const InvestigationDefinitionRequirements = Schema.Struct({
  analyticalDatabaseId: Schema.UUID,
  checkedAt: InvestigationText,
  capabilityRevision: InvestigationText,
  aggregationRepairVerified: optional(Schema.Literal(true)),
  explanation: InvestigationText,
  requirements: list(InvestigationMetricRequirement).pipe(Schema.minItems(1), Schema.maxItems(10)),
});
export type InvestigationDefinitionRequirements = typeof InvestigationDefinitionRequirements.Type;

/**
 * The version and the source revision are recorded beside the metric, so a failure can be matched
 * to the definition it was found in. Another reason must be added to the literal before a record
 * with it can be decoded.
 */
export const InvestigationSourceFailure = Schema.Struct({
  metricId: InvestigationText,
  metricName: InvestigationText,
  metricVersionId: InvestigationText,
  sourceRevision: MetricSourceRevisionSchema,
  reason: Schema.Literal("invalid_identifier"),
});
export type InvestigationSourceFailure = typeof InvestigationSourceFailure.Type;

/**
 * Definition requirements have no `kind`, so its presence marks a source failure. Both forms share
 * the database, the time of the check, the capability revision and the explanation, and both list
 * 1 to 10 entries, so a repair need is never empty.
 */
export const InvestigationRepairNeed = Schema.Union(
  InvestigationDefinitionRequirements,
  Schema.Struct({
    kind: Schema.Literal("source_execution"),
    analyticalDatabaseId: Schema.UUID,
    checkedAt: InvestigationText,
    capabilityRevision: InvestigationText,
    explanation: InvestigationText,
    failures: list(InvestigationSourceFailure).pipe(Schema.minItems(1), Schema.maxItems(10)),
  }),
);
export type InvestigationRepairNeed = typeof InvestigationRepairNeed.Type;

/**
 * A cause outside this list fails to decode. "unknown" has to be written by the code that records
 * the attempt; the schema does not fall back to it.
 */
export const InvestigationAttemptCause = Schema.Literal(
  "review_rejected",
  "plan_rejected",
  "incomplete",
  "metric_changed",
  "too_large",
  "data_not_ready",
  "review_unavailable",
  "agent_error",
  "time_limit",
  "stopped",
  "unknown",
);
export type InvestigationAttemptCause = typeof InvestigationAttemptCause.Type;

/** Why the next test of an investigation cannot run. */
export const InvestigationTestBlocker = Schema.Union(
  Schema.Struct({
    kind: Schema.Literal("needs_other_metrics"),
    metricNames: list(InvestigationText).pipe(Schema.minItems(1), Schema.maxItems(10)),
  }),
  Schema.Struct({
    kind: Schema.Literal("test_not_prepared"),
    unsupportedAnalysis: optional(Schema.Struct({ explanation: trimmedText(600) })),
  }),
  Schema.Struct({
    kind: Schema.Literal("no_source_value", "zero_reference"),
    measurements: list(
      Schema.Struct({
        metricName: InvestigationText,
        start: InvestigationText,
        end: InvestigationText,
        filters: InvestigationMeasurementRequest.fields.filters,
        timeGrain: optional(MetricTimeGrainSchema),
      }),
    ).pipe(Schema.minItems(1), Schema.maxItems(6)),
  }),
  Schema.Struct({ kind: Schema.Literal("attempts_ended") }),
  Schema.Struct({
    kind: Schema.Literal("no_automatic_next_step"),
    reason: optional(Schema.Literal("already_measured")),
  }),
  Schema.Struct({
    kind: Schema.Literal("attempt_failed"),
    attemptKey: InvestigationText,
    cause: InvestigationAttemptCause,
    reviewNotes: optional(list(trimmedText(300)).pipe(Schema.maxItems(3))),
  }),
);
/**
 * Narrow this type by `kind`. "no_source_value" and "zero_reference" share one form, so
 * `measurements` can be read after a check for either. The explanation, reason and review notes of
 * the other forms may be missing.
 */
export type InvestigationTestBlocker = typeof InvestigationTestBlocker.Type;

/**
 * A proposal names at least one metric, but its list of pulses may be empty. A decision brief, if
 * given, must also pass the checks across its options and rules. `Schema.Finite` keeps NaN and the
 * infinities out of the score, so scores can be sorted.
 */
export const InvestigationProposal = Schema.Struct({
  question: InvestigationText,
  reason: InvestigationText,
  metricIds: list(InvestigationText).pipe(Schema.minItems(1), Schema.maxItems(10)),
  sourcePulseIds: list(Schema.UUID).pipe(Schema.maxItems(8)),
  decisionBrief: optional(InvestigationDecisionBrief),
  valueScore: optional(Schema.Finite),
});
export type InvestigationProposal = typeof InvestigationProposal.Type;

/**
 * None of these values is also an `InvestigationStatus`, so the two cannot stand in for each
 * other.
 */
export const InvestigationEndState = Schema.Literal(
  "concluded",
  "superseded",
  "stopped",
  "stalled",
);
export type InvestigationEndState = typeof InvestigationEndState.Type;

export const InvestigationStatus = Schema.Literal(
  "investigating",
  "waiting",
  "revisit",
  "review",
  "failed",
  "needs_definition",
  "needs_source_repair",
  "closed",
);
export type InvestigationStatus = typeof InvestigationStatus.Type;

/**
 * The number and length of the notes are not limited here, whereas an "attempt_failed" blocker
 * takes at most three notes of up to 300 characters. Notes that move from this error into a
 * blocker must be shortened to fit.
 */
export class InvestigationResearchRejected extends Schema.TaggedError<InvestigationResearchRejected>()(
  "InvestigationResearchRejected",
  { message: Schema.String, reviewNotes: optional(list(Schema.String)) },
) {}
