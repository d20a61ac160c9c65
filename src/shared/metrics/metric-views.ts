/** How a metric is shown: its time grain, its comparison, and the time window of each view. */
import type { MetricConfigV2, MetricVisualizationDefaults } from "./metric-config.ts";
import type { CalculationViewPreset } from "./metric-values.ts";

export type CalculationViewWindow =
  | { readonly type: "period" }
  | { readonly type: "trailing"; readonly count: 7 | 30; readonly unit: "day" }
  | { readonly type: "calendar_to_date"; readonly unit: "week" | "month" | "year" };

// These functions also get configurations that were not validated, so any field may be absent.
type Given<Key extends keyof MetricConfigV2> = Partial<Pick<MetricConfigV2, Key>>;

export function effectiveMetricTimeGrain(config: Given<"timeGrainOverride" | "inferredTimeGrain">) {
  return config.timeGrainOverride ?? config.inferredTimeGrain;
}

export function metricPeriodComparisonPreset(
  config: Given<"visualizationDefaults"> | undefined,
): NonNullable<MetricVisualizationDefaults["periodComparison"]>["defaultPreset"] {
  return config?.visualizationDefaults?.periodComparison?.defaultPreset ?? "previous_period";
}

export function metricQueryNodeSourceId({ source }: Given<"source">): string | undefined {
  return source?.type === "query_node" ? source.nodeId : undefined;
}

const WINDOWS: Readonly<Record<CalculationViewPreset, CalculationViewWindow>> = {
  trailing_7_days: { type: "trailing", count: 7, unit: "day" },
  trailing_30_days: { type: "trailing", count: 30, unit: "day" },
  week_to_date: { type: "calendar_to_date", unit: "week" },
  month_to_date: { type: "calendar_to_date", unit: "month" },
  year_to_date: { type: "calendar_to_date", unit: "year" },
};

/** Returns the time window of a calculation view, or undefined for an unknown preset. */
export function calculationViewPresetWindow(preset: string): CalculationViewWindow | undefined {
  return Object.hasOwn(WINDOWS, preset) ? WINDOWS[preset as CalculationViewPreset] : undefined;
}
