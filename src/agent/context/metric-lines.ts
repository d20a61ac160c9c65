/**
 * Describes an attached metric to the model: its definition, and the view that the user has chosen.
 */
import { listOrEmpty } from "../../base/untyped-values.ts";
import type { MetricConfigV2 } from "../../shared/metrics/metric-config.ts";
import {
  calculationViewPresetWindow,
  effectiveMetricTimeGrain,
  metricPeriodComparisonPreset,
} from "../../shared/metrics/metric-views.ts";
import {
  labelled,
  labelledJson,
  recordOf,
  textOf,
  type Fields,
  type Lines,
} from "./item-fields.ts";

export function metricLines(metadata: Fields): Lines {
  // The values are not validated. That is harmless, because they are only passed on.
  const config = recordOf(metadata["metricConfig"]) as Partial<MetricConfigV2> | undefined;
  const view = recordOf(metadata["viewSelection"]);
  return [
    labelled("Metric ID", metadata["id"]),
    config && labelledJson("Metric configuration", summaryOf(config)),
    ...(config && view ? viewLines(view, config) : []),
    "Use this metric definition as your starting context. It is only a summary, without the metric's filters, and can be out of date. So run `kelto metric get <metricId>` before you explain or compute the metric, and verify the current data before you draw conclusions.",
  ];
}

function summaryOf(config: Partial<MetricConfigV2>): Fields {
  return {
    aggregation: config.aggregation,
    entityColumn: config.entityColumn,
    valueColumn: config.valueColumn,
    denominatorColumn: config.denominatorColumn,
    denominatorAggregation: config.denominatorAggregation,
    timeColumn: config.timeColumn,
    inferredTimeGrain: config.inferredTimeGrain,
    timeGrainOverride: config.timeGrainOverride,
    effectiveTimeGrain: effectiveMetricTimeGrain(config),
    defaultPeriodComparison: metricPeriodComparisonPreset(config),
    supportedOutputGrains: ["source", ...new Set(listOrEmpty(config.additionalTimeGrains))],
    supportedCalculationViews: [
      "period",
      ...new Set(listOrEmpty(config.additionalCalculationViewPresets)),
    ],
    dimensions: config.dimensions,
    yAxisFormat: config.yAxisFormat,
    percentMode: config.percentMode,
    source: config.source,
    previewNodeId: config.previewNodeId,
    targetNodeId: config.targetNodeId,
    targetTimeColumn: config.targetTimeColumn,
    targetValueColumn: config.targetValueColumn,
  };
}

function viewLines(view: Fields, config: Partial<MetricConfigV2>): Lines {
  const chosenGrain = textOf(view["outputGrain"]) ?? "source";
  const grain =
    chosenGrain === "source" ? (textOf(effectiveMetricTimeGrain(config)) ?? "source") : chosenGrain;
  if (view["calculationView"] === "period") {
    return [`Active Metric view: period values grouped into ${grain} intervals.`];
  }
  const window = calculationViewPresetWindow(textOf(view["calculationView"]) ?? "");
  switch (window?.type) {
    case "calendar_to_date":
      return [
        `Active Metric view: ${window.unit}-to-date values at ${grain} intervals.`,
        `Each point is recomputed from the source rows between the start of its calendar ${window.unit} and that point. A comparison with the previous ${window.unit} uses the same elapsed cutoff.`,
      ];
    case "trailing":
      return [
        `Active Metric view: trailing ${window.count}-${window.unit} values at ${grain} intervals.`,
        "Each point is recomputed from the source rows across its full trailing window, so do not sum the displayed points. A period comparison compares completed trailing values.",
      ];
    default:
      return [];
  }
}
