/** Turns a funnel chart into a table, with one row for each series, date and step. */
import { Schema } from "effect";
import type { FreeRecord } from "../../contract/fields.ts";

/**
 * The form by which a funnel chart is recognized. Further members do not prevent a match.
 */
const Chart = Schema.Array(
  Schema.Struct({
    dayFunnels: Schema.Struct({
      xValues: Schema.Array(Schema.String),
      series: Schema.Array(Schema.Array(Schema.Number)),
      isComplete: Schema.Array(Schema.Boolean),
    }),
    events: Schema.Array(Schema.String),
    groupValue: Schema.optional(Schema.Unknown),
    meta: Schema.optional(
      Schema.NullOr(Schema.Struct({ segmentIndex: Schema.optional(Schema.Number) })),
    ),
    novaSegmentIndex: Schema.optional(Schema.NullOr(Schema.Number)),
  }),
);

/** Returns charts of other kinds unchanged. */
export function chartRows(report: readonly FreeRecord[]): readonly FreeRecord[] {
  // A single item of another form returns the whole report as it is. An empty report matches and
  // gives no rows.
  if (!Schema.is(Chart)(report)) return report;
  const chart: typeof Chart.Type = report;
  return chart.flatMap(({ dayFunnels, events, groupValue, meta, novaSegmentIndex }, position) =>
    dayFunnels.xValues.flatMap((date, day) => {
      // `series` is indexed by date, then by step. A date without counts gives no rows.
      const counts = dayFunnels.series[day] ?? [];
      // Conversion is relative to the first step, not the previous one: 2 of 3 gives 6,667 / 100 =
      // 66.67. A base of 0 gives 0, which avoids a division by zero.
      const base = counts[0] ?? 0;
      return counts.map((count, step) => ({
        date,
        segment_index: novaSegmentIndex ?? meta?.segmentIndex ?? position,
        group: groupText(groupValue),
        step: step + 1,
        event: events[step] ?? `Step ${step + 1}`,
        count,
        conversion_pct: base > 0 ? Math.round((count / base) * 10_000) / 100 : 0,
        is_complete: dayFunnels.isComplete[day] ?? false,
      }));
    }),
  );
}

function groupText(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
}
