/**
 * The date ranges that the predefined reports cover. All ranges end before today, whose data is
 * incomplete.
 */
import { DAY_MS } from "../frame/time.ts";

export const WINDOW_KINDS = [
  "last_7_complete_days",
  "previous_7_complete_days",
  "week_to_date",
  "previous_complete_week",
  "month_to_date",
  "calendar_month",
  "calendar_quarter",
] as const;
type WindowKind = (typeof WINDOW_KINDS)[number];

export type DateStrategy =
  | { readonly grain: "daily"; readonly backfillDays: number }
  | {
      readonly grain: "period";
      readonly backfillDays: number;
      readonly windows: readonly WindowKind[];
    };

/** Both dates are inclusive. `kind` is absent for daily reports, which have a single range. */
export interface DateWindow {
  readonly kind?: WindowKind;
  readonly startDate: string;
  readonly endDate: string;
}

/** `first` and `last` are days since 1970-01-01. */
type DayRange = readonly [kind: WindowKind, first: number, last: number];

export function dateWindows(strategy: DateStrategy, referenceDate: string): DateWindow[] {
  const today = Date.parse(referenceDate) / DAY_MS;
  const earliest = today - strategy.backfillDays;
  if (strategy.grain === "daily")
    return [{ startDate: dateText(earliest), endDate: dateText(today - 1) }];
  return candidates(today, earliest)
    .filter(
      ([kind, first, last]) =>
        strategy.windows.includes(kind) && earliest <= first && first <= last,
    )
    .map(([kind, first, last]) => ({ kind, startDate: dateText(first), endDate: dateText(last) }));
}

function candidates(today: number, earliest: number): DayRange[] {
  const date = new Date(today * DAY_MS);
  const monday = today - ((date.getUTCDay() + 6) % 7);
  const thisMonth = date.getUTCMonth();
  // `month` can be negative, which is a month of an earlier year.
  const firstDayOf = (month: number) => new Date(date).setUTCMonth(month, 1) / DAY_MS;
  const periodsBefore = (kind: WindowKind, months: number) => {
    const periods: DayRange[] = [];
    for (
      let end = thisMonth - (thisMonth % months);
      firstDayOf(end - months) >= earliest;
      end -= months
    ) {
      periods.push([kind, firstDayOf(end - months), firstDayOf(end) - 1]);
    }
    return periods;
  };
  return [
    ["last_7_complete_days", today - 7, today - 1],
    ["previous_7_complete_days", today - 14, today - 8],
    ["week_to_date", monday, today - 1],
    ["previous_complete_week", monday - 7, monday - 1],
    ["month_to_date", firstDayOf(thisMonth), today - 1],
    ...periodsBefore("calendar_month", 1),
    ...periodsBefore("calendar_quarter", 3),
  ];
}

function dateText(day: number): string {
  return new Date(day * DAY_MS).toISOString().slice(0, 10);
}
