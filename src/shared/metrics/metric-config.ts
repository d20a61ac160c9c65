/**
 * The configuration of a metric, version `v2`: which columns of its source it reads, how it
 * aggregates, splits and filters them, and how it is shown. A wrong configuration is reported with
 * all of its broken rules at once: zod runs the rules of a record even when a field is invalid,
 * unless the field has a wrong type.
 *
 * Do not use plain unions here, because their errors always stop the rules of the record. Do not
 * call `omit` on a schema that already has rules, because it throws.
 */
import { z } from "zod";
import {
  CALCULATION_VIEW_PRESETS,
  METRIC_AGGREGATIONS,
  METRIC_PERCENT_MODES,
  METRIC_TIME_GRAINS,
  MetricYAxisFormat,
  isCanonicalUtcTimestamp,
} from "./metric-values.ts";

const aggregation = z.enum(METRIC_AGGREGATIONS);
const timeGrain = z.enum(METRIC_TIME_GRAINS);

/** The same record as `MetricSourceRevisionSchema`, as a zod schema. */
const metricSourceRevision = z.discriminatedUnion("type", [
  z.object({ type: z.literal("query_node"), nodeVersionId: z.string().min(1) }),
  z.object({
    type: z.literal("dataset"),
    documentationSnapshotId: z.string().min(1),
    execution: z.discriminatedUnion("type", [
      z.object({
        type: z.literal("warehouse_relation"),
        analyticalDatabaseConfigId: z.string().min(1),
        relationName: z.string().min(1),
      }),
      z.object({
        type: z.literal("managed_materialization"),
        managedDatasetId: z.string().min(1),
        materializationId: z.string().min(1),
        materializationVersion: z.int().positive(),
        definitionNodeVersionId: z.string().min(1),
        schemaHash: z.string().min(1).nullable(),
      }),
    ]),
  }),
]);

export const MetricEvaluationWindow = z.object({
  type: z.literal("utc_inclusive_dates"),
  startParameterNodeId: z.guid(),
  endParameterNodeId: z.guid(),
});
export type MetricEvaluationWindow = z.infer<typeof MetricEvaluationWindow>;

export const MetricCalculation = z.discriminatedUnion("type", [
  z
    .object({
      type: z.literal("aggregate"),
      aggregation,
      field: z.string().min(1, "Aggregate field is required").optional(),
    })
    .refine(
      (calculation) => calculation.aggregation === "count" || calculation.field !== undefined,
      {
        message: "Aggregate field is required unless counting rows",
      },
    ),
  z.object({
    type: z.literal("semantic_measure"),
    measureId: z.string().min(1, "Measure id is required"),
  }),
]);
export type MetricCalculation = z.infer<typeof MetricCalculation>;

export const MetricFilter = z
  .strictObject({
    field: z.string().min(1, "Metric filter field is required"),
    operator: z.enum([
      "equals",
      "not_equals",
      "greater_than",
      "greater_than_or_equal",
      "less_than",
      "less_than_or_equal",
      "is_null",
      "is_not_null",
    ]),
    value: z.union([z.string(), z.number(), z.boolean()]).optional(),
  })
  .refine(
    ({ operator, value }) =>
      (operator === "is_null" || operator === "is_not_null") === (value === undefined),
    { message: "Metric filter values are required except for null checks" },
  );
export type MetricFilter = z.infer<typeof MetricFilter>;

export const DatasetMetricSource = z.object({
  type: z.literal("dataset"),
  datasetId: z.string().min(1, "Metric source datasetId is required"),
});
export const MetricSource = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("query_node"),
    nodeId: z.string().min(1, "Metric source nodeId is required"),
  }),
  DatasetMetricSource,
]);
export type MetricSource = z.infer<typeof MetricSource>;

const annotationTimestamp = z
  .string()
  // `toISOString` writes years beyond four digits with a sign, which is refused here.
  .refine((text) => /^\d/.test(text) && isCanonicalUtcTimestamp(text), {
    message: "Annotation timestamps must be canonical UTC ISO timestamps",
  });

/** A text whose error messages name the field. Surrounding spaces are refused, not trimmed. */
const annotationText = (name: string, maxLength: number, emptyMessage: string) =>
  z
    .string()
    .min(1, emptyMessage)
    .max(maxLength)
    .refine(isTrimmed, { message: `Annotation ${name} cannot have surrounding whitespace` });

export const MetricAnnotation = z
  .object({
    id: annotationText("id", 128, "Annotation id is required"),
    startAt: annotationTimestamp,
    endAt: annotationTimestamp.optional(),
    title: annotationText("title", 160, "Annotation title is required"),
    description: annotationText(
      "description",
      1000,
      "Annotation description cannot be blank",
    ).optional(),
    kind: z
      .string()
      .max(64)
      .regex(/^[a-z][a-z0-9]*(?:_[a-z0-9]+)*$/)
      .optional(),
    sourceUrl: z
      .string()
      .max(2048)
      .refine(isTrimmed, { message: "Annotation source URL cannot have surrounding whitespace" })
      .refine((url) => URL.parse(url)?.protocol === "https:", {
        message: "Annotation source URL must use HTTPS",
      })
      .optional(),
  })
  .refine(
    // An invalid date becomes NaN, which passes here. The check of the field itself reports it.
    ({ startAt, endAt }) => !(endAt !== undefined && Date.parse(endAt) <= Date.parse(startAt)),
    { path: ["endAt"], message: "Annotation end must be after its start" },
  );
export type MetricAnnotation = z.infer<typeof MetricAnnotation>;

export const MetricVisualizationDefaults = z.object({
  timeRange: z
    .object({
      defaultPreset: z.enum(["30d", "90d", "1y", "ytd", "previous_year", "3y", "all"]),
      /** The range ends at the latest data, not today. */
      anchor: z.literal("latestData").optional(),
    })
    .optional(),
  outputGrain: z.object({ defaultValue: timeGrain }).optional(),
  calculationView: z.object({ defaultValue: z.enum(CALCULATION_VIEW_PRESETS) }).optional(),
  periodComparison: z
    .object({
      defaultPreset: z.enum([
        "previous_period",
        "previous_week",
        "previous_month",
        "previous_year",
      ]),
    })
    .optional(),
  annotations: z
    .array(MetricAnnotation)
    .superRefine((annotations, context) => {
      const seen = new Set<string>();
      for (const [index, { id }] of annotations.entries()) {
        if (seen.has(id)) {
          context.addIssue({
            code: "custom",
            path: [index, "id"],
            message: "Annotation ids must be unique within a metric",
          });
        }
        seen.add(id);
      }
    })
    .optional(),
});
export type MetricVisualizationDefaults = z.infer<typeof MetricVisualizationDefaults>;

export const MetricOutputMaturityRule = z.discriminatedUnion("type", [
  z.object({ type: z.literal("source_aligned") }),
  z.object({
    type: z.literal("after_period_end"),
    observationWindowDays: z.int().min(1).max(3650),
  }),
]);
export type MetricOutputMaturityRule = z.infer<typeof MetricOutputMaturityRule>;

/** Has no rules that compare fields, so that other schemas can be derived from this one. */
export const metricConfigFields = z.object({
  version: z.literal("v2"),
  /** If set, the metric is computed from a first to a last report date (UTC, both inclusive). */
  reportingWindow: z.literal("utc_inclusive_dates").optional(),
  evaluationWindow: MetricEvaluationWindow.optional(),
  sourceOutputGrain: timeGrain.optional(),
  entityColumn: z.string().min(1, "Entity column is required").nullable(),
  timeColumn: z.string().min(1, "Time column is required"),
  datasetId: z.string().optional(),
  joinedDatasetIds: z.array(z.string()).optional(),
  valueColumn: z.string().min(1, "Value column is required").nullable(),
  aggregation,
  calculation: MetricCalculation.optional(),
  /** The columns by which the metric can be split. */
  dimensions: z.array(z.string()),
  dimensionLabels: z
    .record(
      z.string(),
      z.string().refine((label) => label.trim() !== "", { message: "Dimension label is required" }),
    )
    .optional(),
  filters: z.array(MetricFilter).optional(),
  pulseRollup: z.enum(["total", "average"]).optional(),
  investigationTimeAggregation: z.enum(["source_rows", "single_source_date"]).optional(),
  /** If this is a text, even an empty one, the metric is a ratio. */
  denominatorColumn: z.string().nullable(),
  denominatorAggregation: aggregation.optional(),
  targetTimeColumn: z.string().optional(),
  targetValueColumn: z.string().optional(),
  preferredDirection: z.enum(["higher", "lower", "neutral"]).nullable().optional(),
  yAxisFormat: z.enum(MetricYAxisFormat).optional(),
  percentMode: z.enum(METRIC_PERCENT_MODES).optional(),
  visualizationDefaults: MetricVisualizationDefaults.optional(),
  inferredTimeGrain: timeGrain.optional(),
  /** The author's choice, which wins over the inferred grain. */
  timeGrainOverride: timeGrain.optional(),
  outputMaturity: MetricOutputMaturityRule.optional(),
  /** The time grains that users can choose in addition to the source's own grain. */
  additionalTimeGrains: z.array(timeGrain).optional(),
  /** The views that users can choose in addition to the plain view of one period. */
  additionalCalculationViewPresets: z.array(z.enum(CALCULATION_VIEW_PRESETS)).optional(),
  source: MetricSource.optional(),
  sourceRevision: metricSourceRevision.optional(),
  sourceNodeVersionId: z.string().optional(),
  previewNodeId: z.string().optional(),
  previewNodeVersionId: z.string().optional(),
  /** The node that holds the metric's targets. */
  targetNodeId: z.string().optional(),
  metricFlowId: z.string().optional(),
});

export const MetricConfigV2 = metricConfigFields.superRefine(checkRecordRules);
export type MetricConfigV2 = z.infer<typeof MetricConfigV2>;

/** The configurations that may be saved. */
export const WritableMetricConfigV2 = MetricConfigV2.refine(isWritable, {
  path: ["source"],
  message:
    "Writable Dataset Metrics require a calculation and pinned Dataset revision; reporting-window imports must use the guarded importer",
});

/**
 * The part of a configuration that a save stores. Parsing a writable configuration with this schema
 * drops the other fields and cannot fail: fewer fields can only break fewer rules.
 */
export const LegacyMetricSaveConfig = metricConfigFields
  .omit({
    inferredTimeGrain: true,
    sourceRevision: true,
    sourceNodeVersionId: true,
    previewNodeId: true,
    previewNodeVersionId: true,
    metricFlowId: true,
    additionalCalculationViewPresets: true,
  })
  .extend({
    visualizationDefaults: MetricVisualizationDefaults.omit({ calculationView: true }).optional(),
  })
  .superRefine(checkRecordRules);
export type LegacyMetricSaveConfig = z.infer<typeof LegacyMetricSaveConfig>;

type Fields = z.infer<typeof metricConfigFields>;

function checkRecordRules(config: Fields, context: z.RefinementCtx): void {
  const { aggregation, valueColumn, visualizationDefaults: defaults } = config;
  const defaultGrain = defaults?.outputGrain?.defaultValue;
  const defaultView = defaults?.calculationView?.defaultValue;
  const grains = config.additionalTimeGrains ?? [];
  const views = config.additionalCalculationViewPresets ?? [];
  const hasTrailingView = views.some((view) => view.startsWith("trailing_"));
  const canTrail = ["sum", "count", "count_distinct"].includes(aggregation);

  const rule = (isKept: boolean, message: string, path: string[] = []) => {
    if (!isKept) {
      context.addIssue({ code: "custom", path, message });
    }
  };
  rule(labelsNameDimensions(config), DIMENSION_LABELS_MESSAGE, ["dimensionLabels"]);
  rule(
    valueColumn !== null || ["count", "count_distinct"].includes(aggregation),
    "Value column is required for sum, avg, min, and max aggregations",
  );
  rule(countsSomething(config), COUNT_DISTINCT_MESSAGE);
  rule(config.source !== undefined, "Metric config requires a source");
  rule(ratioIsComputed(config), DENOMINATOR_MESSAGE);
  rule(
    defaultGrain === undefined || grains.includes(defaultGrain),
    "Default output grain must be one of the enabled intervals",
  );
  rule(
    defaultView === undefined || views.includes(defaultView),
    "Default calculation view must be one of the enabled calculation views",
  );
  rule(
    defaultGrain === undefined || defaultView === undefined,
    "Default interval and default calculation view cannot both be derived",
  );
  rule(!hasTrailingView || canTrail, "Trailing calculation views do not support avg aggregation");
  rule(
    !hasTrailingView || config.denominatorColumn === null,
    "Trailing calculation views do not support ratio metrics",
  );
}

export const DIMENSION_LABELS_MESSAGE = "Dimension label keys must reference configured dimensions";
export function labelsNameDimensions({
  dimensions,
  dimensionLabels = {},
}: Pick<Fields, "dimensions" | "dimensionLabels">): boolean {
  return Object.keys(dimensionLabels).every((name) => dimensions.includes(name));
}

export const COUNT_DISTINCT_MESSAGE = "count_distinct requires either valueColumn or entityColumn";
export function countsSomething(
  config: Pick<Fields, "aggregation" | "valueColumn" | "entityColumn">,
): boolean {
  return (
    config.aggregation !== "count_distinct" ||
    config.valueColumn !== null ||
    config.entityColumn !== null
  );
}

export const DENOMINATOR_MESSAGE = "Denominator metrics always produce ratios";
export function ratioIsComputed(
  config: Pick<Fields, "denominatorColumn" | "percentMode">,
): boolean {
  return config.denominatorColumn === null || config.percentMode !== "precomputed";
}

function isWritable(config: Fields): boolean {
  const { source, sourceRevision, calculation } = config;
  return (
    config.reportingWindow === undefined &&
    config.evaluationWindow === undefined &&
    (source?.type === "query_node" ||
      (source?.type === "dataset" &&
        sourceRevision?.type === "dataset" &&
        calculation !== undefined))
  );
}

function isTrimmed(text: string): boolean {
  return text.trim() === text;
}
