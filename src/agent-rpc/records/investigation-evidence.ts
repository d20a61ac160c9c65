/**
 * What a step of an investigation found: the queries with their provenance, observed values and
 * calculations, the brief and the report about them, and what to test next. Numbers from query
 * results are sent as text, so that they keep all their digits. Computed statistics are sent as
 * numbers.
 */
import { Schema } from "effect";
import {
  CanonicalDateString,
  MetricPercentModeSchema,
  MetricSourceRevisionSchema,
  MetricTimeGrainSchema,
  MetricYAxisFormatSchema,
} from "../../shared/metrics/metric-values.ts";
import { AnyJson, list, mapOf, nullable, optional, PositiveInt, trimmedText } from "./fields.ts";
import {
  DecisionOptionId,
  InvestigationComparisonRequest,
  InvestigationDecisionBrief,
  InvestigationMeasurementRequest,
  InvestigationOperation,
  InvestigationOutcome,
  InvestigationPlan,
  InvestigationPublicationContract,
  InvestigationStoredResultRequest,
  InvestigationText,
} from "./investigation-requests.ts";

/**
 * Says how to read the change and the limits next to it. The schema doesn't fix whether five
 * percent is written as 5 or 0.05, so look at the code that fills these fields before you format
 * them.
 */
const Unit = Schema.Literal("percent", "absolute");
/**
 * The first three values place a change relative to its range; the last two say that there was no
 * basis for this. The schema doesn't tie the status to the limits, which can be null with any
 * status, so check for null even after "within".
 */
const RangeStatus = Schema.Literal(
  "above",
  "below",
  "within",
  "insufficient_history",
  "data_missing",
);
/**
 * `gap` is one of two numbers, not a boolean: `true` is refused.
 */
const Baseline = Schema.Struct({ end: CanonicalDateString, gap: Schema.Literal(0, 1) });
/**
 * Both the range of a whole metric and the ranges of single groups use this list. `value` and
 * `sourceRowCount` are text because a count such as 9007199254740993 would lose its last digit as
 * a number. `change` is a computed statistic and therefore a number. `setAside` marks one point
 * here, whereas in `InvestigationRecentRange` the same name holds the list of excluded periods.
 */
const Points = list(
  Schema.Struct({
    start: CanonicalDateString,
    end: CanonicalDateString,
    value: nullable(Schema.String),
    sourceRowCount: Schema.String,
    change: optional(Schema.Finite),
    setAside: optional(Schema.Boolean),
  }),
).pipe(Schema.maxItems(26));

/** How a measured change compares with the metric's own recent history. */
export const InvestigationRecentRange = Schema.Struct({
  lagDays: PositiveInt,
  requestedPeriods: Schema.Int.pipe(Schema.between(6, 12)),
  meanPer: nullable(Schema.Literal("day", "week")),
  unit: Unit,
  status: RangeStatus,
  reference: Schema.Literal("typical", "unusual", "unknown"),
  baseline: optional(Baseline),
  change: nullable(Schema.Finite),
  center: nullable(Schema.Finite),
  lower: nullable(Schema.Finite),
  upper: nullable(Schema.Finite),
  surprise: nullable(Schema.Finite),
  multiplier: nullable(Schema.Finite),
  historyCount: Schema.NonNegativeInt,
  historyHigh: nullable(Schema.Finite),
  historyLow: nullable(Schema.Finite),
  /** Periods that were left out of the history. */
  setAside: list(
    Schema.Struct({
      title: InvestigationText,
      kind: Schema.Literal("data_quality", "incident", "definition_change"),
      start: Schema.String,
      end: nullable(Schema.String),
    }),
  ).pipe(Schema.maxItems(8)),
  points: Points,
});
/**
 * `requestedPeriods` is limited to 6 to 12, but `historyCount` can be any whole number from 0, so
 * don't take one for the other. The statistics must be present and are null when there is no
 * value; NaN is refused. `baseline` is different: it can be missing but not null.
 */
export type InvestigationRecentRange = typeof InvestigationRecentRange.Type;

/**
 * A closed set, checked apart from the numbers: nothing compares the pattern with the
 * contributions. `lead` in the decomposition has two kinds of null. `lead: null` names no group,
 * while `lead: { key: null }` names the group whose key is null.
 */
export const InvestigationDecompositionPattern = Schema.Literal(
  "concentrated",
  "offsetting",
  "proportional",
  "mixed",
  "unattributed",
  "diffuse",
);
export type InvestigationDecompositionPattern = typeof InvestigationDecompositionPattern.Type;

/** A change split by the groups of one dimension. */
export const InvestigationDecomposition = Schema.Struct({
  dimension: InvestigationText,
  pattern: InvestigationDecompositionPattern,
  totalChange: Schema.Finite,
  lead: nullable(Schema.Struct({ key: nullable(Schema.String) })),
  rateTotal: nullable(Schema.Finite),
  mixTotal: nullable(Schema.Finite),
  groups: list(
    Schema.Struct({
      key: nullable(Schema.String),
      selected: nullable(Schema.Finite),
      reference: nullable(Schema.Finite),
      contribution: Schema.Finite,
      rateEffect: nullable(Schema.Finite),
      mixEffect: nullable(Schema.Finite),
      baseShare: Schema.Finite,
    }),
  ).pipe(Schema.maxItems(49)),
  requestedPeriods: Schema.Int.pipe(Schema.between(6, 12)),
  baseline: optional(Baseline),
  groupRanges: list(
    Schema.Struct({
      key: nullable(Schema.String),
      status: RangeStatus,
      unit: Unit,
      change: nullable(Schema.Finite),
      lower: nullable(Schema.Finite),
      upper: nullable(Schema.Finite),
      surprise: nullable(Schema.Finite),
      historyCount: Schema.NonNegativeInt,
      points: Points,
    }),
  ).pipe(Schema.maxItems(6)),
  groupHistoryQuery: nullable(Schema.Struct({ queryId: InvestigationText, sql: Schema.String })),
});
/**
 * Up to 49 groups can be listed but only 6 group ranges, so a group may have no range. Match the
 * two lists by `key`, not by position, and treat null as a key of its own. The rate and mix
 * effects can be null for a group even though its `contribution` is always a number.
 */
export type InvestigationDecomposition = typeof InvestigationDecomposition.Type;

/** How one measured value was computed. */
export const InvestigationMeasurementProvenance = Schema.Struct({
  measurementId: InvestigationText,
  metricId: InvestigationText,
  metricVersionId: InvestigationText,
  metricName: InvestigationText,
  metricDescription: optional(nullable(Schema.String)),
  metricDimensions: optional(list(InvestigationText)),
  sourceRevision: MetricSourceRevisionSchema,
  sourceSqlHash: InvestigationText,
  sourceSnapshot: optional(
    Schema.Struct({
      runId: InvestigationText,
      capturedAt: InvestigationText,
      rowCount: Schema.NonNegativeInt,
    }),
  ),
  expression: InvestigationText,
  timeColumn: InvestigationText,
  timeGrain: optional(MetricTimeGrainSchema),
  request: InvestigationMeasurementRequest,
  sourceRowCount: Schema.String,
  title: InvestigationText,
  unit: InvestigationText,
  percentMode: optional(MetricPercentModeSchema),
  valueFormat: optional(MetricYAxisFormatSchema),
  population: InvestigationText,
  periodLabel: InvestigationText,
  comparison: nullable(InvestigationComparisonRequest),
  operands: list(
    Schema.Struct({
      role: InvestigationText,
      label: InvestigationText,
      value: Schema.String,
      context: InvestigationText,
      request: InvestigationMeasurementRequest,
      sourceRowCount: Schema.String,
    }),
  ).pipe(Schema.maxItems(2)),
  recentRange: optional(InvestigationRecentRange),
  decomposition: optional(InvestigationDecomposition),
});
/**
 * The computed value itself is not here but in the `InvestigationMeasurement` that holds this
 * provenance. Each of the at most two operands has its own request and row count, next to those of
 * the whole measurement.
 */
export type InvestigationMeasurementProvenance = typeof InvestigationMeasurementProvenance.Type;

/** One cell of one query result. */
export const InvestigationObservationRef = Schema.Struct({
  queryId: InvestigationText,
  rowIndex: Schema.NonNegativeInt,
  column: InvestigationText,
});
export type InvestigationObservationRef = typeof InvestigationObservationRef.Type;

/**
 * The `kind` decides which columns are needed. `{ kind: "ratio" }` is complete, but `{ kind:
 * "time_change" }` fails both forms because the two period columns are missing.
 */
export const InvestigationCalculationMeaning = Schema.Union(
  Schema.Struct({
    kind: Schema.Literal("time_change"),
    periodStartColumn: InvestigationText,
    periodEndColumn: InvestigationText,
  }),
  Schema.Struct({ kind: Schema.Literal("proportion", "ratio", "difference") }),
);
export type InvestigationCalculationMeaning = typeof InvestigationCalculationMeaning.Type;

/**
 * The order matters for operations such as a difference, so `left` and `right` can't be swapped
 * freely. The schema accepts any index from 0 and doesn't look at the list: with three
 * observations, an index of 3 still decodes. The result is not part of this record;
 * `InvestigationEvidence` adds it as `value`.
 */
export const InvestigationCalculation = Schema.Struct({
  operation: InvestigationOperation,
  /** Indexes in the list of observations. */
  left: Schema.NonNegativeInt,
  right: Schema.NonNegativeInt,
  meaning: optional(InvestigationCalculationMeaning),
});
export type InvestigationCalculation = typeof InvestigationCalculation.Type;

/**
 * The limit equals the maximum number of observations in `InvestigationEvidence`, so one entry can
 * refer to all of them. Repeated indexes are accepted. The list can be empty unless a user of this
 * schema adds a minimum, as the findings of a brief do.
 */
const ObservationIndexes = list(Schema.NonNegativeInt).pipe(Schema.maxItems(16));

/**
 * Text is trimmed before it is measured: a statement of 330 characters, 10 of them outer spaces,
 * counts as 320 and passes. Each finding needs an observation to rest on, while
 * `calculationIndexes` must be present but can be empty.
 */
export const InvestigationBrief = Schema.Struct({
  answer: trimmedText(500),
  implication: trimmedText(300),
  findings: list(
    Schema.Struct({
      statement: trimmedText(320),
      scope: trimmedText(240),
      observationIndexes: ObservationIndexes.pipe(Schema.minItems(1)),
      calculationIndexes: list(Schema.NonNegativeInt).pipe(Schema.maxItems(8)),
    }),
  ).pipe(Schema.minItems(1), Schema.maxItems(3)),
});
export type InvestigationBrief = typeof InvestigationBrief.Type;

/**
 * `measurementIndex` counts from 0 in the `measurements` of the same evidence. That list holds at
 * most four entries, so 3 is the highest index that can match, but the schema also accepts higher
 * ones. Two findings may refer to the same measurement.
 */
export const InvestigationReportFinding = Schema.Struct({
  measurementIndex: Schema.NonNegativeInt,
  title: trimmedText(160),
  explanation: trimmedText(500),
  population: trimmedText(300),
  period: trimmedText(240),
  unit: trimmedText(80),
  limitation: trimmedText(400),
});
export type InvestigationReportFinding = typeof InvestigationReportFinding.Type;

/**
 * Even a report with the coverage "unanswered" needs an answer, a next action and at least one
 * finding. `scopeDifference` has to be written as null when there is none, whereas the optional
 * fields are left out. Of these, `headline` and `implication` can be named in `reportWithheld`, so
 * their absence may be explained there.
 */
export const InvestigationReport = Schema.Struct({
  format: optional(Schema.Literal("measurement")),
  answer: trimmedText(800),
  coverage: Schema.Literal("answered", "partial", "unanswered"),
  scopeDifference: nullable(trimmedText(500)),
  unmeasuredMetrics: optional(list(InvestigationText).pipe(Schema.maxItems(10))),
  nextAction: trimmedText(300),
  findings: list(InvestigationReportFinding).pipe(Schema.minItems(1), Schema.maxItems(4)),
  headline: optional(trimmedText(600)),
  outcome: optional(InvestigationOutcome),
  confidence: optional(
    Schema.Struct({
      level: Schema.Literal("high", "medium", "low"),
      reason: trimmedText(300),
    }),
  ),
  /** The option that the result favours. Nothing checks that the decision brief has this option. */
  implication: optional(
    Schema.Struct({
      favors: DecisionOptionId,
      option: trimmedText(80),
      note: trimmedText(200),
    }),
  ),
});
export type InvestigationReport = typeof InvestigationReport.Type;

/**
 * Already optional, so it is used directly as a field. Only the two requests that point to an
 * observation or a calculation by index have it.
 */
const ContextColumns = optional(list(InvestigationText).pipe(Schema.maxItems(3)));

/**
 * There are two ways to name the data. "observation" and "comparison" take an index in the lists
 * of the evidence; the others take a query and its columns. "range" and "distribution" share one
 * form, in which `groupColumn` is null for an ungrouped result. That key and `dateColumn` can't be
 * left out.
 */
export const InvestigationEvidenceRequest = Schema.Union(
  Schema.Struct({
    operation: Schema.Literal("observation"),
    observationIndex: Schema.NonNegativeInt,
    contextColumns: ContextColumns,
  }),
  Schema.Struct({
    queryId: InvestigationText,
    dateColumn: nullable(InvestigationText),
    operation: Schema.Literal("range", "distribution"),
    column: InvestigationText,
    groupColumn: nullable(InvestigationText),
  }),
  Schema.Struct({
    queryId: InvestigationText,
    dateColumn: nullable(InvestigationText),
    operation: Schema.Literal("correlation"),
    leftColumn: InvestigationText,
    rightColumn: InvestigationText,
  }),
  Schema.Struct({
    operation: Schema.Literal("comparison"),
    calculationIndex: Schema.NonNegativeInt,
    contextColumns: ContextColumns,
  }),
);
export type InvestigationEvidenceRequest = typeof InvestigationEvidenceRequest.Type;

/** One executed query with its result. */
export const InvestigationMeasurement = Schema.Struct({
  provenance: optional(InvestigationMeasurementProvenance),
  request: InvestigationEvidenceRequest,
  queryId: InvestigationText,
  sql: Schema.String,
  statement: InvestigationText,
  scope: InvestigationText,
  sourceCoverage: Schema.Literal("unknown"),
  columns: list(InvestigationText),
  inputRows: list(mapOf(AnyJson)).pipe(Schema.maxItems(100)),
  sampleCount: Schema.NonNegativeInt,
  excludedCount: Schema.NonNegativeInt,
  value: nullable(Schema.String),
  observedFrom: nullable(Schema.String),
  observedThrough: nullable(Schema.String),
  rows: list(
    Schema.Struct({
      label: InvestigationText,
      value: Schema.String,
      share: nullable(Schema.String),
    }),
  ).pipe(Schema.maxItems(100)),
});
/**
 * `inputRows` holds at most 100 rows, but `sampleCount` has no upper limit. Use the counts, not
 * the length of the list, to say how much data a value rests on. A cell of an input row can be
 * null but not undefined. `value` and `share` are text, so convert them before calculating.
 */
export type InvestigationMeasurement = typeof InvestigationMeasurement.Type;

/**
 * `observationIndexes` can be empty, so a question doesn't have to rest on an observation.
 */
export const InvestigationQuestion = Schema.Struct({
  question: InvestigationText,
  observationIndexes: ObservationIndexes,
  nextTest: InvestigationText,
});
export type InvestigationQuestion = typeof InvestigationQuestion.Type;

/**
 * The lists refer to each other by position. Calculations, findings, questions and measurement
 * requests hold indexes in `observations`, `calculations` or `measurements`. Append to these
 * lists, but don't sort or filter them without rewriting the indexes: if observation 0 is removed,
 * `left: 1` silently means what used to be observation 2. `observations` and `calculations` must
 * be present and can be empty, but `measurements` is left out when there are none, because an
 * empty list is refused.
 */
export const InvestigationEvidence = Schema.Struct({
  publicationContract: optional(InvestigationPublicationContract),
  method: optional(Schema.Literal("governed")),
  brief: optional(InvestigationBrief),
  report: optional(InvestigationReport),
  measurements: optional(
    list(InvestigationMeasurement).pipe(Schema.minItems(1), Schema.maxItems(4)),
  ),
  observations: list(
    Schema.Struct({
      ...InvestigationObservationRef.fields,
      value: Schema.String,
      sourceRow: optional(mapOf(AnyJson)),
      sql: Schema.String,
      resultTruncated: Schema.Boolean,
      resultRowCount: Schema.NonNegativeInt,
    }),
  ).pipe(Schema.maxItems(16)),
  calculations: list(
    Schema.Struct({ ...InvestigationCalculation.fields, value: nullable(Schema.String) }),
  ).pipe(Schema.maxItems(8)),
  questions: list(InvestigationQuestion).pipe(Schema.maxItems(4)),
  limitations: list(InvestigationText).pipe(Schema.maxItems(6)),
  /**
   * What the investigation does after this step. Stored as recorded, without the checks of
   * `InvestigationNextStep`.
   */
  nextStep: Schema.Struct({
    trigger: Schema.Literal("data_change", "scheduled", "continue", "review", "conclude"),
    test: InvestigationText,
    reviewAt: nullable(Schema.String),
    requestedResult: optional(nullable(InvestigationStoredResultRequest)),
    plan: optional(InvestigationPlan),
    admission: optional(Schema.Literal("not_admitted")),
  }),
  decisionBrief: optional(InvestigationDecisionBrief),
  priorOutcomes: optional(
    list(Schema.Struct({ sequence: PositiveInt, outcome: InvestigationOutcome })).pipe(
      Schema.maxItems(20),
    ),
  ),
  reportWithheld: optional(
    list(Schema.Literal("headline", "implication")).pipe(Schema.maxItems(2)),
  ),
});
/**
 * A new field has to be optional if evidence recorded without it is still to be read.
 */
export type InvestigationEvidence = typeof InvestigationEvidence.Type;

/** One step of an investigation as it is handed to an agent. */
export const InvestigationContext = Schema.Struct({
  investigationId: Schema.UUID,
  sequence: PositiveInt,
  question: InvestigationText,
  analyticalDatabaseId: Schema.UUID,
  analysisAsOf: Schema.String,
  evidence: InvestigationEvidence,
});
/**
 * Has both fields of an `InvestigationReference`, so a context can be passed to
 * `investigationReferenceKey` as it is. `analysisAsOf` is any text and is not checked as a date.
 */
export type InvestigationContext = typeof InvestigationContext.Type;

/** Names one step of an investigation. */
export const InvestigationReference = Schema.Struct({
  investigationId: Schema.UUID,
  sequence: PositiveInt,
});
export type InvestigationReference = typeof InvestigationReference.Type;

/**
 * Gives equal text for equal references, as a key for a map or set, where two separate objects
 * would count as different. A UUID contains no colon, so the id and the sequence can't run
 * together: step 12 ends in ":12" and can't be confused with step 2. The id is used as written, so
 * the same UUID in capitals gives another key.
 */
export function investigationReferenceKey(reference: InvestigationReference): string {
  return `${reference.investigationId}:${reference.sequence}`;
}
