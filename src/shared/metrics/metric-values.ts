/**
 * The value types of metrics: dates, time grains, formats and the pinned revision of a source. The
 * schemas here are Effect schemas. `metric-config.ts` uses the same lists and checks in zod
 * schemas. This file does not import zod, so that other records can use its types without loading
 * zod.
 */
import { Schema } from "effect";

/**
 * `as const` keeps the literal types, which both `z.enum` and `Schema.Literal` need to infer a
 * union instead of `string`.
 */
export const METRIC_AGGREGATIONS = ["sum", "avg", "count", "count_distinct", "min", "max"] as const;

export const METRIC_TIME_GRAINS = ["hour", "day", "week", "month", "quarter", "year"] as const;
export const MetricTimeGrainSchema = Schema.Literal(...METRIC_TIME_GRAINS);

/**
 * The values are what a configuration stores, not the keys: "numberCompact" is accepted,
 * "NUMBER_COMPACT" is not.
 */
export const MetricYAxisFormat = {
  NUMBER: "number",
  NUMBER_COMPACT: "numberCompact",
  CURRENCY: "currency",
  CURRENCY_COMPACT: "currencyCompact",
  PERCENT: "percent",
} as const;
export type MetricYAxisFormat = (typeof MetricYAxisFormat)[keyof typeof MetricYAxisFormat];
export const MetricYAxisFormatSchema = Schema.Enums(MetricYAxisFormat);

export const METRIC_PERCENT_MODES = ["ratio", "precomputed"] as const;
export const MetricPercentModeSchema = Schema.Literal(...METRIC_PERCENT_MODES);

/**
 * The prefix `trailing_` has a meaning: `metric-config.ts` uses it to find the views that it
 * refuses for ratios and for some aggregations. A new preset's name therefore decides whether
 * those rules apply to it.
 */
export const CALCULATION_VIEW_PRESETS = [
  "trailing_7_days",
  "trailing_30_days",
  "week_to_date",
  "month_to_date",
  "year_to_date",
] as const;
export const CalculationViewPresetSchema = Schema.Literal(...CALCULATION_VIEW_PRESETS);
export type CalculationViewPreset = typeof CalculationViewPresetSchema.Type;

/**
 * The check is a function declaration further down. It is hoisted, so it can be used here while
 * the module loads; a `const` function could not.
 */
export const CanonicalDateString = Schema.String.pipe(
  Schema.filter(isCanonicalDate, {
    identifier: "CanonicalDateString",
    message: () => "Expected a canonical calendar date",
  }),
);

export const UTC_TIMESTAMP_MESSAGE = "Expected a canonical UTC timestamp";
export const CanonicalUtcTimestamp = Schema.String.pipe(
  Schema.filter(isCanonicalUtcTimestamp, {
    identifier: "CanonicalUtcTimestamp",
    message: () => UTC_TIMESTAMP_MESSAGE,
  }),
);

export const TIME_ZONE_MESSAGE = "Expected a valid IANA timezone";
export const IanaTimeZone = Schema.String.pipe(
  Schema.filter(isTimeZone, { identifier: "IanaTimeZone", message: () => TIME_ZONE_MESSAGE }),
);

/** The pinned revision of a metric's source. `metric-config.ts` has the same record in zod. */
export const MetricSourceRevisionSchema = Schema.Union(
  Schema.Struct({
    type: Schema.Literal("query_node"),
    nodeVersionId: Schema.NonEmptyString,
  }),
  Schema.Struct({
    type: Schema.Literal("dataset"),
    documentationSnapshotId: Schema.NonEmptyString,
    execution: Schema.Union(
      Schema.Struct({
        type: Schema.Literal("warehouse_relation"),
        analyticalDatabaseConfigId: Schema.NonEmptyString,
        relationName: Schema.NonEmptyString,
      }),
      Schema.Struct({
        type: Schema.Literal("managed_materialization"),
        managedDatasetId: Schema.NonEmptyString,
        materializationId: Schema.NonEmptyString,
        materializationVersion: Schema.Int.pipe(Schema.positive()),
        definitionNodeVersionId: Schema.NonEmptyString,
        schemaHash: Schema.NullOr(Schema.NonEmptyString),
      }),
    ),
  }),
);

/**
 * The pattern fixes the width, so "2024-2-9" fails at once. "2023-02-29" matches it and is refused
 * by the timestamp check, because that day does not exist.
 */
export function isCanonicalDate(text: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(text) && isCanonicalUtcTimestamp(`${text}T00:00:00.000Z`);
}

/**
 * A text is canonical if printing the parsed instant gives the same text. "2024-02-29T10:00:00Z"
 * is a valid time but prints with ".000Z", so it is refused.
 */
export function isCanonicalUtcTimestamp(text: string): boolean {
  const instant = new Date(text);
  // The NaN check must come first, because `toISOString` throws on an invalid date.
  return !Number.isNaN(instant.getTime()) && instant.toISOString() === text;
}

export function isTimeZone(name: string): boolean {
  try {
    // Only the constructor's error matters: it throws a RangeError for a zone that the runtime
    // does not know.
    new Intl.DateTimeFormat("en-US", { timeZone: name });
    return true;
  } catch {
    return false;
  }
}
