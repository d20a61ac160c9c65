/**
 * What a step of an investigation is asked to do: the measurements to take, the result to publish,
 * and the business decision that the result could change. The evidence that a step records is
 * described in `investigation-evidence.ts`.
 */
import { Schema } from "effect";
import {
  CanonicalDateString,
  MetricSourceRevisionSchema,
} from "../../shared/metrics/metric-values.ts";
import { list, nullable, optional, PositiveInt, trimmedText } from "./fields.ts";

/**
 * Ids and prose share this limit of 2,000 characters. Decoding trims the text, so an id with
 * spaces around it matches the same id without them. The identifier gives the schema a name in
 * error messages and in generated JSON Schema.
 */
export const InvestigationText = trimmedText(2_000).annotations({
  identifier: "InvestigationText",
});

/** Refuses unknown fields, in all nested records too. */
const strict = { parseOptions: { onExcessProperty: "error" } } as const;

/**
 * Only the pattern is checked, so 2026-02-31 is accepted. `CanonicalDateString` refuses such a
 * date.
 */
const DateText = Schema.String.pipe(Schema.pattern(/^\d{4}-\d{2}-\d{2}$/));

/**
 * `value` must be given even when it is null, so a filter for null differs from having no filter.
 * The type counts too: the number 1 and the text "1" are different values.
 */
export const InvestigationMetricFilter = Schema.Struct({
  field: InvestigationText,
  value: Schema.Union(Schema.String, Schema.Number, Schema.Boolean, Schema.Null),
}).annotations({
  identifier: "InvestigationMetricFilter",
  // `Schema.equivalence` uses this in place of the comparison it would derive from the fields.
  // With `===`, a filter on NaN would not equal its own copy; `Object.is` makes the two equal, but
  // it also tells 0 from -0.
  equivalence: () => (one, other) => one.field === other.field && Object.is(one.value, other.value),
});
export type InvestigationMetricFilter = typeof InvestigationMetricFilter.Type;

/**
 * An empty list is valid and stands for no filters. Where a field also allows null, as in
 * `requiredMetrics`, readers have to handle both.
 */
const Filters = list(InvestigationMetricFilter).pipe(Schema.maxItems(8));

/** One metric measured over one range of dates. */
export const InvestigationMeasurementRequest = Schema.Struct({
  metricId: InvestigationText,
  start: DateText,
  end: DateText,
  filters: Filters,
  groupBy: nullable(InvestigationText),
}).annotations(strict);
export type InvestigationMeasurementRequest = typeof InvestigationMeasurementRequest.Type;

export const InvestigationOperation = Schema.Literal("difference", "relative_change", "ratio");
export type InvestigationOperation = typeof InvestigationOperation.Type;

/**
 * The operands are texts here, while the comparisons of an `InvestigationPlan` point to their
 * measurements by number. One form cannot be used as the other without a lookup.
 */
export const InvestigationComparisonRequest = Schema.Struct({
  left: InvestigationText,
  right: InvestigationText,
  operation: InvestigationOperation,
}).annotations(strict);
export type InvestigationComparisonRequest = typeof InvestigationComparisonRequest.Type;

/**
 * Canonical dates sort as text in calendar order, so `<` is enough to compare them. The shortest
 * window runs from 2026-02-01 to 2026-02-02; equal dates are refused as a window of no length.
 */
export const InvestigationCalendarWindow = Schema.Struct({
  start: CanonicalDateString,
  end: CanonicalDateString,
  role: Schema.Literal("selected", "reference", "either", "event_start"),
}).pipe(
  Schema.filter(({ start, end }) => start < end, {
    message: () => "A requested calendar window must end after its start.",
  }),
);
export type InvestigationCalendarWindow = typeof InvestigationCalendarWindow.Type;

/** What the user or an earlier step has asked to test. */
export const InvestigationRequestedAnalysis = Schema.Struct({
  origin: optional(Schema.Literal("independent_next_test_v1")),
  originalQuestion: InvestigationText,
  nextTest: InvestigationText,
  calendar: optional(
    Schema.Struct({
      analysisAsOf: InvestigationText,
      windows: list(InvestigationCalendarWindow).pipe(Schema.maxItems(8)),
    }),
  ),
  requiredMetrics: list(
    Schema.Struct({
      name: InvestigationText,
      metricId: nullable(InvestigationText),
      filters: nullable(Filters),
    }),
  ).pipe(Schema.minItems(1), Schema.maxItems(10)),
  operation: nullable(InvestigationOperation),
  operandDays: nullable(PositiveInt),
  lagDays: nullable(Schema.NonNegativeInt),
  operandMonths: optional(nullable(PositiveInt)),
  lagMonths: optional(nullable(PositiveInt)),
  minPairs: Schema.Int.pipe(Schema.between(0, 4)),
  broadMetrics: list(
    Schema.Struct({ name: InvestigationText, metricId: nullable(InvestigationText) }),
  ).pipe(Schema.maxItems(10)),
}).annotations(strict);
/**
 * The day fields must be present and are null when they do not apply, while the month fields may
 * also be left out. A lag of 0 days is valid, but a lag of 0 months is refused, since `lagMonths`
 * must be positive when it has a value. `metricId` is null where only the name of a metric is
 * given.
 */
export type InvestigationRequestedAnalysis = typeof InvestigationRequestedAnalysis.Type;

/** The question of a step, and how far its result answers it. */
const answeredQuestion = {
  question: trimmedText(500),
  coverage: Schema.Literal("answered", "partial"),
  remainingQuestion: nullable(trimmedText(500)),
};

/**
 * An index is checked only for being a whole number of 0 or more. A plan has at most four
 * comparisons, at 0 to 3, yet a `comparisonIndex` of 4 decodes here, so code that looks up an
 * index must handle one that is out of range. The number of indexes depends on the kind: two or
 * three for related changes, exactly four for daily ones.
 */
export const InvestigationObjective = Schema.Struct({
  ...answeredQuestion,
  /** The result that answers the question, by its index in the plan. */
  result: Schema.Union(
    Schema.Struct({
      kind: Schema.Literal("level", "group"),
      measurementIndex: Schema.NonNegativeInt,
    }),
    Schema.Struct({
      kind: Schema.Literal("comparison"),
      comparisonIndex: Schema.NonNegativeInt,
    }),
    Schema.Struct({
      kind: Schema.Literal("related_changes"),
      comparisonIndexes: list(Schema.NonNegativeInt).pipe(Schema.minItems(2), Schema.maxItems(3)),
    }),
    Schema.Struct({
      kind: Schema.Literal("daily_related_changes"),
      comparisonIndexes: list(Schema.NonNegativeInt).pipe(Schema.itemsCount(4)),
    }),
    Schema.Struct({ kind: Schema.Literal("movement"), comparisonIndex: Schema.NonNegativeInt }),
    Schema.Struct({
      kind: Schema.Literal("decomposition"),
      comparisonIndex: Schema.NonNegativeInt,
      decompositionIndex: Schema.NonNegativeInt,
    }),
  ),
});
export type InvestigationObjective = typeof InvestigationObjective.Type;

/**
 * Both bounds are included, so 6 and 12 periods are valid. The end of the baseline must be a date
 * that exists, unlike the dates of a measurement request.
 */
export const InvestigationHistoryRequest = Schema.Struct({
  periods: Schema.Int.pipe(Schema.between(6, 12)),
  baseline: optional(Schema.Struct({ end: CanonicalDateString })),
});
export type InvestigationHistoryRequest = typeof InvestigationHistoryRequest.Type;

/**
 * `InvestigationPublicationOutput` spreads these fields, so a change here also changes the outputs
 * of a publication contract.
 */
export const InvestigationMetricIdentity = Schema.Struct({
  metricId: InvestigationText,
  metricVersionId: InvestigationText,
  sourceRevision: MetricSourceRevisionSchema,
  sourceSqlHash: InvestigationText,
});
export type InvestigationMetricIdentity = typeof InvestigationMetricIdentity.Type;

/**
 * The reference of a comparison is a complete measurement request, not an index, so it can have
 * its own metric, dates and filters. A null `comparison` means that the output is a single
 * measurement.
 */
export const InvestigationPublicationOutput = Schema.Struct({
  ...InvestigationMetricIdentity.fields,
  request: InvestigationMeasurementRequest,
  comparison: nullable(
    Schema.Struct({
      operation: InvestigationOperation,
      reference: InvestigationMeasurementRequest,
    }),
  ),
  history: optional(InvestigationHistoryRequest),
});
export type InvestigationPublicationOutput = typeof InvestigationPublicationOutput.Type;

/** What a step promises to publish. */
export const InvestigationPublicationContract = Schema.Struct({
  originalQuestion: InvestigationText,
  requestedAnalysis: optional(InvestigationRequestedAnalysis),
  objective: InvestigationObjective,
  analysisAsOf: InvestigationText,
  outputs: list(InvestigationPublicationOutput).pipe(Schema.minItems(1), Schema.maxItems(4)),
});
export type InvestigationPublicationContract = typeof InvestigationPublicationContract.Type;

// The descriptions of these fields tell agents how to fill in a result request.
const SelectedStart = DateText.annotations({
  description:
    "The first complete source day of the selected window; for an event, the first day on which it was in force.",
});
/**
 * These are plain objects of fields, to be spread into the kinds of results below.
 * `SegmentComparison` takes only the metric id, because it needs two lists of filters in place of
 * one.
 */
const metric = { metricId: InvestigationText, filters: Filters };
/** Exactly one of these fields should be given, but nothing checks this. */
const length = {
  dayCount: optional(
    PositiveInt.annotations({
      description:
        "How many complete source calendar days the range has from its start on; 1 for a single day. Give it for every metric that is not tracked per month, and leave it out for one that is.",
    }),
  ),
  monthCount: optional(
    PositiveInt.annotations({
      description:
        "How many complete calendar months the range has from its start on, which must then be the 1st of a month. Only for a metric that is tracked per month, in place of dayCount.",
    }),
  ),
};
/**
 * The end is not stored but follows from the start and the length. With `selectedStart` 2026-02-01
 * and 7 days, the window covers February 1 to 7 and the window before it January 25 to 31. The
 * lengths above one day are whole weeks, so both windows contain the same weekdays.
 */
const window = {
  selectedStart: SelectedStart,
  windowDays: Schema.Literal(1, 7, 14, 28).annotations({
    description:
      "How many complete source days each window has. One day is compared with the same weekday a week earlier, a longer window with the window right before it.",
  }),
};
/**
 * For a window of 7 days that starts on 2026-02-01, "previous_window" means the one from January
 * 25, and "baseline" the average of the windows that start on January 25, 18, 11 and 4.
 */
const ComparedWith = Schema.Literal("previous_window", "baseline").annotations({
  description:
    "previous_window compares the selected window with the one right before it (for a single day, with the same weekday a week earlier): choose it to ask whether something changed since the last window. baseline compares it with the average of the four windows before it at the same spacing: choose it for the window of an event, a launch or a promotion, and to ask whether a window is unlike its recent normal.",
});
/**
 * This keeps the baseline in place while the selected window moves on. If the window from
 * 2026-02-01 was flagged and the one from February 8 is checked next, a value of 2026-02-01 keeps
 * the flagged window out of the average.
 */
const BaselineEnd = CanonicalDateString.annotations({
  description:
    "The first day of the flagged window, as the allowed next step states it. Only for a next step that checks the window after a flagged one against the same baseline.",
});
/**
 * Trimming comes first, so a text of only spaces becomes empty and is refused. In the other order
 * it would pass the length check and then be stored as an empty name.
 */
const GroupBy = Schema.Trim.pipe(Schema.minLength(1));
const Series = list(Schema.Struct(metric)).pipe(Schema.minItems(2), Schema.maxItems(3));

/**
 * The comparison is left out of these two field sets because the request schemas below differ on
 * it: it is required in `InvestigationResultRequest` and optional in the stored form.
 */
const movement = { kind: Schema.Literal("movement"), ...metric, ...window };
const decomposition = {
  kind: Schema.Literal("decomposition"),
  ...metric,
  ...window,
  groupBy: GroupBy,
};
/**
 * The range is given by its start and a count. From 2026-02-01, a `dayCount` of 28 and a
 * `monthCount` of 1 describe the same days.
 */
const Level = Schema.Struct({
  kind: Schema.Literal("level"),
  ...metric,
  start: DateText,
  ...length,
});
const Group = Schema.Struct({
  kind: Schema.Literal("group"),
  ...metric,
  start: DateText,
  ...length,
  groupBy: GroupBy,
});
/**
 * One length serves both ranges, so they have the same number of days or of months. With months
 * the days can still differ: one month from 2026-02-01 has 28 days, and one from 2026-01-01 has
 * 31.
 */
const TimeComparison = Schema.Struct({
  kind: Schema.Literal("time_comparison"),
  ...metric,
  selectedStart: SelectedStart,
  referenceStart: DateText,
  ...length,
  operation: InvestigationOperation,
});
/**
 * Both sides share the metric and the range of dates and differ only in their filters.
 */
const SegmentComparison = Schema.Struct({
  kind: Schema.Literal("segment_comparison"),
  metricId: InvestigationText,
  start: DateText,
  ...length,
  selectedFilters: Filters,
  referenceFilters: Filters,
  operation: InvestigationOperation,
});

/**
 * Each request that is valid here is also valid as an `InvestigationStoredResultRequest`, but not
 * the other way round. A movement or decomposition must name its comparison here and has no
 * `baselineEnd`.
 */
export const InvestigationResultRequest = Schema.Struct({
  ...answeredQuestion,
  result: Schema.Union(
    Schema.Struct({ ...movement, comparison: ComparedWith }),
    Schema.Struct({ ...decomposition, comparison: ComparedWith }),
    Level,
    Group,
    TimeComparison,
    SegmentComparison,
  ),
}).annotations({ identifier: "InvestigationResultRequest" });
export type InvestigationResultRequest = typeof InvestigationResultRequest.Type;

/**
 * Both fields may be missing, so code that reads a stored movement or decomposition must handle
 * one that does not say what it is compared with.
 */
const storedComparison = {
  comparison: optional(ComparedWith),
  baselineEnd: optional(BaselineEnd),
};

/**
 * A request for a result, as an `InvestigationNextStep` stores it. It allows more kinds of results
 * than `InvestigationResultRequest`.
 */
export const InvestigationStoredResultRequest = Schema.Struct({
  ...answeredQuestion,
  result: Schema.Union(
    Schema.Struct({ ...movement, ...storedComparison }),
    Schema.Struct({ ...decomposition, ...storedComparison }),
    Level,
    Group,
    TimeComparison,
    SegmentComparison,
    Schema.Struct({
      kind: Schema.Literal("related_changes"),
      currentStart: DateText,
      referenceStart: DateText,
      dayCount: PositiveInt,
      series: Series,
    }),
    Schema.Struct({
      kind: Schema.Literal("daily_related_changes"),
      lastSelectedDay: DateText.annotations({
        description:
          "The latest selected complete source day. The comparisons end on it and reach backward.",
      }),
      comparisonCount: Schema.Int.pipe(Schema.between(2, 4)),
      series: Series,
    }),
  ),
}).annotations({ identifier: "InvestigationStoredResultRequest" });
/**
 * Related changes give two starts and one `dayCount`, which applies to both ranges and to all two
 * or three series. The daily form instead gives its last day and how many comparisons reach back
 * from it, from 2 to 4.
 */
export type InvestigationStoredResultRequest = typeof InvestigationStoredResultRequest.Type;

/** The measurements and comparisons that a step will run. */
export const InvestigationPlan = Schema.Struct({
  observable: InvestigationText,
  requestedAnalysis: optional(InvestigationRequestedAnalysis),
  objective: optional(InvestigationObjective),
  measurements: list(
    Schema.Struct({
      metricVersionId: InvestigationText,
      request: InvestigationMeasurementRequest,
    }),
  ).pipe(Schema.minItems(1), Schema.maxItems(8)),
  comparisons: list(
    Schema.Struct({
      /** Indexes in `measurements`. */
      left: Schema.NonNegativeInt,
      right: Schema.NonNegativeInt,
      operation: InvestigationOperation,
      history: optional(InvestigationHistoryRequest),
    }),
  ).pipe(Schema.maxItems(4)),
}).annotations(strict);
/**
 * The order of `measurements` and `comparisons` carries meaning. A comparison with `left` 0 and
 * `right` 1 uses the first two measurements, and the objective points into these lists in the same
 * way, so inserting or sorting entries changes what the indexes refer to. The schema does not
 * compare the indexes with the length of the list.
 */
export type InvestigationPlan = typeof InvestigationPlan.Type;

/**
 * The rules of a decision brief are keyed by these values. Renaming one makes a stored brief that
 * uses the old value fail to decode.
 */
export const InvestigationOutcome = Schema.Literal(
  "above_typical",
  "below_typical",
  "within_typical",
  "inconclusive",
  "insufficient_history",
  "reference_unusual",
  "data_missing",
  "no_unusual_change",
  "segment_unusual",
  "concentrated",
  "offsetting",
  "proportional",
  "mixed",
  "unattributed",
  "diffuse",
);
export type InvestigationOutcome = typeof InvestigationOutcome.Type;

/**
 * There are as many ids as a brief may have options. A fourth option needs a new id here as well
 * as a higher limit there.
 */
export const DecisionOptionId = Schema.Literal("a", "b", "c");
export type DecisionOptionId = typeof DecisionOptionId.Type;

/** The business decision that a result could change. It is written before anything is measured. */
export const InvestigationDecisionBrief = Schema.Struct({
  /**
   * The decision between the options, such as "Raise the price or keep it". "Monitor" is not a
   * decision.
   */
  choice: trimmedText(200),
  /** The role of the person who would decide. */
  owner: trimmedText(60),
  options: list(Schema.Struct({ id: DecisionOptionId, label: trimmedText(80) })).pipe(
    Schema.minItems(2),
    Schema.maxItems(3),
  ),
  /** The metric that the decision is meant to influence. */
  stakeMetricId: InvestigationText,
  /** The smallest change of that metric that would change the decision. */
  materiality: Schema.Struct({
    unit: Schema.Literal("percent", "absolute"),
    value: Schema.Finite.pipe(Schema.positive()),
  }),
  /** The source that shows why the decision matters, with an exact quote. */
  grounding: Schema.Struct({
    kind: Schema.Literal(
      "shared_question",
      "customer_report",
      "favorite_metric",
      "company_context",
      "pulse",
    ),
    ref: trimmedText(200),
    quote: trimmedText(200),
  }),
  rule: list(
    Schema.Struct({
      outcome: InvestigationOutcome,
      favors: DecisionOptionId,
      note: trimmedText(200),
    }),
  ).pipe(Schema.minItems(2), Schema.maxItems(8)),
  screenedWindow: optional(Schema.Struct({ start: CanonicalDateString, end: CanonicalDateString })),
}).pipe(
  Schema.filter(
    ({ options, rule }) => {
      // A set drops duplicates, so a size below the number of options shows that an id was used
      // twice.
      const offered = new Set(options.map(({ id }) => id));
      const favored = new Set(rule.map(({ favors }) => favors));
      // Rules that all favor one option are refused, because then no listed outcome could change
      // the decision. With options a and b, the rules mixed to a and diffuse to b pass; adding
      // unattributed to c fails, as c is not offered. An option that no rule favors is allowed as
      // long as two others are favored. `isSubsetOf` needs a runtime with the newer `Set` methods.
      return (
        offered.size === options.length &&
        new Set(rule.map(({ outcome }) => outcome)).size === rule.length &&
        favored.isSubsetOf(offered) &&
        favored.size > 1
      );
    },
    {
      // The filter covers the whole brief and returns a single boolean, so the problem is reported
      // for the brief itself and not for the option or rule that caused it.
      message: () =>
        "Options need distinct ids, each outcome may appear once, every rule must favor a listed option, and at least two outcomes must favor different options.",
    },
  ),
);
export type InvestigationDecisionBrief = typeof InvestigationDecisionBrief.Type;
