/** What authors send to create a metric on a dataset or to change a metric. */
import { z } from "zod";
import {
  COUNT_DISTINCT_MESSAGE,
  DENOMINATOR_MESSAGE,
  DIMENSION_LABELS_MESSAGE,
  DatasetMetricSource,
  MetricCalculation,
  countsSomething,
  labelsNameDimensions,
  metricConfigFields,
  ratioIsComputed,
} from "./metric-config.ts";

/**
 * Spreading `shape` into a strict object makes undeclared keys an error, while
 * `metricConfigFields` itself drops them. An author therefore cannot send `aggregation` or
 * `valueColumn` here; the required `calculation` says what to compute. The default for
 * `dimensions` is filled in before the label check, so labels for `country` without any dimensions
 * are refused.
 */
export const DatasetMetricAuthoringInput = z
  .strictObject({
    ...metricConfigFields.pick({
      version: true,
      timeColumn: true,
      dimensionLabels: true,
      filters: true,
      targetNodeId: true,
      targetTimeColumn: true,
      targetValueColumn: true,
      preferredDirection: true,
      yAxisFormat: true,
      percentMode: true,
      visualizationDefaults: true,
      timeGrainOverride: true,
      outputMaturity: true,
      additionalTimeGrains: true,
      additionalCalculationViewPresets: true,
    }).shape,
    source: DatasetMetricSource,
    calculation: MetricCalculation,
    dimensions: z.array(z.string()).default([]),
  })
  .refine(labelsNameDimensions, { path: ["dimensionLabels"], message: DIMENSION_LABELS_MESSAGE });
/**
 * The type after parsing, in which `dimensions` is always present.
 */
export type DatasetMetricAuthoringInput = z.infer<typeof DatasetMetricAuthoringInput>;

/**
 * Looser than the stored configuration: the three columns may be empty texts. A missing source
 * fails the same check as a dataset source, because `undefined` is not "query_node".
 */
const config = metricConfigFields
  .extend({
    entityColumn: z.string().nullable(),
    timeColumn: z.string(),
    valueColumn: z.string().nullable(),
  })
  .refine(countsSomething, { message: COUNT_DISTINCT_MESSAGE })
  .refine(({ source }) => source?.type === "query_node", {
    message: "config must include a query_node source",
  })
  .refine(ratioIsComputed, { message: DENOMINATOR_MESSAGE });

/**
 * Only `metricId` is required. Undeclared keys are refused at this level but dropped inside
 * `config`.
 */
export const MetricUpdateInput = z.strictObject({
  metricId: z.string(),
  expectedVersionId: z.string().optional(),
  expectedAnalyticalDatabaseConfigId: z.guid().optional(),
  name: z.string().optional(),
  description: z.string().optional(),
  config: config.optional(),
  ...metricConfigFields.pick({
    targetTimeColumn: true,
    targetValueColumn: true,
    preferredDirection: true,
    yAxisFormat: true,
    percentMode: true,
    sourceRevision: true,
    sourceNodeVersionId: true,
    previewNodeId: true,
    previewNodeVersionId: true,
    targetNodeId: true,
    metricFlowId: true,
  }).shape,
});
export type MetricUpdateInput = z.infer<typeof MetricUpdateInput>;
