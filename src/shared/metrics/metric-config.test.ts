/*
 * Lays small changes over one valid metric configuration and compares the issues that the zod
 * schemas report. Most cases go through `issuesOf`, which turns a parse result into a list of
 * strings, so an empty list means that the configuration was accepted. The first group covers the
 * rules of `MetricConfigV2`, from single fields up to rules that compare fields. The second group
 * covers which configurations may be saved and which fields a save keeps.
 */
import { describe, expect, it } from "vitest";
import type { z } from "zod";
import { LegacyMetricSaveConfig, MetricConfigV2, WritableMetricConfigV2 } from "./metric-config.ts";

/**
 * Valid for `MetricConfigV2` and for `WritableMetricConfigV2`, so any issue in a test comes from
 * its change. Both `entityColumn` and `denominatorColumn` are null: a distinct count without a
 * value column then has nothing to count, and the metric is no ratio until a case makes it one.
 */
const minimal = {
  version: "v2",
  entityColumn: null,
  timeColumn: "day",
  valueColumn: "amount",
  aggregation: "sum",
  dimensions: ["country"],
  denominatorColumn: null,
  source: { type: "query_node", nodeId: "n1" },
};

/** Returns each issue as its place and its message. */
function issuesOf(schema: z.ZodType, change: object): string[] {
  // The spread is shallow: a change replaces a whole top-level field. A change to `undefined`
  // removes the field's value, which is how the cases take away `source`.
  const { error } = schema.safeParse({ ...minimal, ...change });
  // On success there is no `error`, which gives an empty list. An issue of the whole record has an
  // empty path, so its text starts with ": ", while the path ["filters", 1] becomes "filters.1: ".
  return (error?.issues ?? []).map(({ path, message }) => `${path.join(".")}: ${message}`);
}

/**
 * Has no `endAt`, so the rule that compares start and end applies only to cases that add one.
 */
const annotation = { id: "a", startAt: "2024-01-02T00:00:00.000Z", title: "Launch" };
/**
 * Makes one annotation per argument. An empty object gives an unchanged copy, so several of them
 * share the id "a".
 */
const annotated = (...changes: object[]) => ({
  visualizationDefaults: { annotations: changes.map((change) => ({ ...annotation, ...change })) },
});
const TIMESTAMP = "Annotation timestamps must be canonical UTC ISO timestamps";
const FILTER_VALUE = "Metric filter values are required except for null checks";
/**
 * Starts with a colon because the rule belongs to the record and its issue has no path.
 */
const COUNT_DISTINCT = ": count_distinct requires either valueColumn or entityColumn";
/**
 * The common start of two messages; the cases append the part that names what is not supported.
 */
const TRAILING = ": Trailing calculation views do not support";

describe("MetricConfigV2", () => {
  // The expected issues stand in the order in which zod finds them: fields in schema order, then
  // the record's rules in the order of their checks. In the annotation times, February 30 is
  // refused whether the engine rejects it or rolls it over to March 1. Its end on March 2 breaks
  // no order rule either way, so only `startAt` is reported. The third annotation ends exactly at
  // its start, which is refused because the end must be later.
  it.each<[string, object, string[]]>([
    ["a count without columns", { aggregation: "count", valueColumn: null }, []],
    [
      "a sum without a value column",
      { valueColumn: null },
      [": Value column is required for sum, avg, min, and max aggregations"],
    ],
    [
      "a distinct count of nothing",
      { aggregation: "count_distinct", valueColumn: null },
      [COUNT_DISTINCT],
    ],
    ["no source", { source: undefined }, [": Metric config requires a source"]],
    [
      "an empty denominator, which still makes a ratio",
      {
        denominatorColumn: "",
        percentMode: "precomputed",
        additionalCalculationViewPresets: ["trailing_7_days"],
      },
      [": Denominator metrics always produce ratios", `${TRAILING} ratio metrics`],
    ],
    [
      "a trailing maximum",
      { aggregation: "max", additionalCalculationViewPresets: ["trailing_7_days"] },
      [`${TRAILING} avg aggregation`],
    ],
    [
      "two derived defaults, neither enabled",
      {
        visualizationDefaults: {
          outputGrain: { defaultValue: "week" },
          calculationView: { defaultValue: "week_to_date" },
        },
      },
      [
        ": Default output grain must be one of the enabled intervals",
        ": Default calculation view must be one of the enabled calculation views",
        ": Default interval and default calculation view cannot both be derived",
      ],
    ],
    [
      "wrong dimension labels",
      { dimensionLabels: { country: " ", city: "City" } },
      [
        "dimensionLabels.country: Dimension label is required",
        "dimensionLabels: Dimension label keys must reference configured dimensions",
      ],
    ],
    [
      "an aggregate of no field",
      { calculation: { type: "aggregate", aggregation: "avg" } },
      ["calculation: Aggregate field is required unless counting rows"],
    ],
    [
      "filters with and without a value",
      {
        filters: [
          { field: "a", operator: "is_null" },
          { field: "a", operator: "is_null", value: 1 },
          { field: "a", operator: "equals" },
        ],
      },
      [`filters.1: ${FILTER_VALUE}`, `filters.2: ${FILTER_VALUE}`],
    ],
    [
      "annotation times",
      annotated(
        { startAt: "2024-01-01T00:00:00Z" },
        { id: "b", startAt: "2024-02-30T00:00:00.000Z", endAt: "2024-03-02T00:00:00.000Z" },
        { id: "c", endAt: annotation.startAt },
      ),
      [
        `visualizationDefaults.annotations.0.startAt: ${TIMESTAMP}`,
        `visualizationDefaults.annotations.1.startAt: ${TIMESTAMP}`,
        "visualizationDefaults.annotations.2.endAt: Annotation end must be after its start",
      ],
    ],
    [
      "annotation texts",
      annotated({ id: " a", title: "", sourceUrl: "http://example.com" }),
      [
        "visualizationDefaults.annotations.0.id: Annotation id cannot have surrounding whitespace",
        "visualizationDefaults.annotations.0.title: Annotation title is required",
        "visualizationDefaults.annotations.0.sourceUrl: Annotation source URL must use HTTPS",
      ],
    ],
    [
      "three annotations with one id",
      annotated({}, {}, {}),
      [1, 2].map(
        (index) =>
          `visualizationDefaults.annotations.${index}.id: Annotation ids must be unique within a metric`,
      ),
    ],
    [
      "mistakes at every level at once",
      {
        timeColumn: "",
        valueColumn: null,
        filters: [{ field: "", operator: "equals" }],
        ...annotated({ kind: "a__b" }, {}),
        source: undefined,
      },
      [
        "timeColumn: Time column is required",
        "filters.0.field: Metric filter field is required",
        `filters.0: ${FILTER_VALUE}`,
        expect.stringMatching(/^visualizationDefaults\.annotations\.0\.kind: /),
        "visualizationDefaults.annotations.1.id: Annotation ids must be unique within a metric",
        ": Value column is required for sum, avg, min, and max aggregations",
        ": Metric config requires a source",
      ],
    ],
  ])("reports the errors of %s, if any", (_name, change, issues) => {
    // Compares the whole list, so an additional, missing or reordered issue fails the case.
    expect(issuesOf(MetricConfigV2, change)).toEqual(issues);
  });

  it("does not check the rules of the record while a field has a wrong type", () => {
    // The null `valueColumn` would break the rule for sums, but a text in place of the
    // `dimensions` array stops the record's rules. One issue is left instead of two.
    expect(issuesOf(MetricConfigV2, { dimensions: "country", valueColumn: null })).toHaveLength(1);
  });

  // Both limits are inclusive, so 1 and 3650 pass while their outer neighbours fail. 1.5 lies
  // within the range and fails only because it is no integer.
  it.each([
    [1, true],
    [3650, true],
    [0, false],
    [3651, false],
    [1.5, false],
  ])("an observation window of %d days is accepted: %s", (observationWindowDays, isAccepted) => {
    const outputMaturity = { type: "after_period_end", observationWindowDays };
    // Looks only at whether there are issues, because the schema sets no messages of its own for
    // this number.
    expect(issuesOf(MetricConfigV2, { outputMaturity }).length === 0).toBe(isAccepted);
  });

  it("drops undeclared keys, but refuses them in a filter", () => {
    expect(MetricConfigV2.parse({ ...minimal, extra: 1 })).toEqual(minimal);
    // An `is_null` filter without a value keeps the filter's own rule, so the single issue comes
    // from the undeclared key.
    const filters = [{ field: "a", operator: "is_null", extra: 1 }];
    expect(issuesOf(MetricConfigV2, { filters })).toHaveLength(1);
  });
});

describe("saving a metric", () => {
  // Replaces the query node of `minimal` and holds the three things a writable dataset metric
  // needs together: a dataset source, a dataset revision and a calculation. The refused dataset
  // cases each take away one of them.
  const datasetMetric = {
    source: { type: "dataset", datasetId: "d1" },
    sourceRevision: {
      type: "dataset",
      documentationSnapshotId: "s1",
      execution: {
        type: "warehouse_relation",
        analyticalDatabaseConfigId: "w1",
        relationName: "orders",
      },
    },
    calculation: { type: "semantic_measure", measureId: "m1" },
  };

  // The `undefined` values must come after the spread, or `datasetMetric` would put the field
  // back.
  it.each<[string, boolean, object]>([
    ["a query node's metric", true, {}],
    ["a pinned dataset metric", true, datasetMetric],
    [
      "a dataset metric without its revision",
      false,
      { ...datasetMetric, sourceRevision: undefined },
    ],
    ["a dataset metric without a calculation", false, { ...datasetMetric, calculation: undefined }],
    ["a metric with a reporting window", false, { reportingWindow: "utc_inclusive_dates" }],
  ])("%s is writable: %s", (_name, isWritable, change) => {
    // One rule covers all the reasons for refusal, so each refused case gives the same single
    // issue at `source`, even when the change is a reporting window.
    expect(issuesOf(WritableMetricConfigV2, change)).toEqual(
      isWritable
        ? []
        : [
            "source: Writable Dataset Metrics require a calculation and pinned Dataset revision; reporting-window imports must use the guarded importer",
          ],
    );
  });

  it("drops the fields of a writable configuration that a save does not store", () => {
    // These fields must survive the save. `timeGrainOverride` is kept although `inferredTimeGrain`
    // is dropped.
    const kept = { ...minimal, targetNodeId: "t", timeGrainOverride: "week" };
    const defaults = { timeRange: { defaultPreset: "90d" } };
    // The default view `month_to_date` must also be listed in the additional presets, or this
    // parse would throw before the save is tested.
    const writable = WritableMetricConfigV2.parse({
      ...kept,
      inferredTimeGrain: "day",
      sourceRevision: { type: "query_node", nodeVersionId: "v" },
      sourceNodeVersionId: "v",
      previewNodeId: "p",
      previewNodeVersionId: "pv",
      metricFlowId: "f",
      additionalCalculationViewPresets: ["month_to_date"],
      visualizationDefaults: { ...defaults, calculationView: { defaultValue: "month_to_date" } },
    });
    // The presets and the default view are dropped together. If only the presets went, the default
    // would no longer be among the enabled views and the parse would fail.
    expect(LegacyMetricSaveConfig.parse(writable)).toEqual({
      ...kept,
      visualizationDefaults: defaults,
    });
  });
});
