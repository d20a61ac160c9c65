/** Determines dates in the time zone of an organisation: today's, and that of a run's request. */
import { isTimeZone } from "../../shared/metrics/metric-values.ts";

export interface ReportingDate {
  /** YYYY-MM-DD */
  readonly date: string;
  readonly dayOfWeek: string;
  readonly timeZoneLabel: string;
}

/** Uses UTC if the time zone is missing or unknown. */
export function resolveReportingDate(
  reportingTimeZone: string | undefined,
  now: Date,
): ReportingDate {
  const { zone, source } = chooseZone(reportingTimeZone);
  const { date, dayOfWeek } = dayIn(zone, now);
  console.info(`[CliAgentPrompt] Current-date context: zone=${zone} source=${source} date=${date}`);
  return {
    date,
    dayOfWeek,
    timeZoneLabel: zone === "UTC" ? zone : `${zone} (organization reporting timezone)`,
  };
}

/** Returns the day on which a run was requested, if that was before `today`. */
export function earlierRequestDay(
  requestedAt: string | undefined,
  reportingTimeZone: string | undefined,
  today: string,
) {
  const time = new Date(requestedAt ?? NaN);
  if (Number.isNaN(time.getTime())) return undefined;
  const { date, dayOfWeek } = dayIn(chooseZone(reportingTimeZone).zone, time);
  return date < today ? { requestDate: date, requestDayOfWeek: dayOfWeek } : undefined;
}

function dayIn(timeZone: string, time: Date) {
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    weekday: "long",
  }).formatToParts(time);
  const part = (type: string) => parts.find((found) => found.type === type)?.value ?? "";
  return { date: `${part("year")}-${part("month")}-${part("day")}`, dayOfWeek: part("weekday") };
}

function chooseZone(zone: string | undefined) {
  if (!zone) return { zone: "UTC", source: "absent" };
  if (isTimeZone(zone)) return { zone, source: "org" };
  console.warn(
    `[CliAgentPrompt] Ignoring unrecognized organization reporting timezone ${JSON.stringify(zone)}; falling back to UTC for the current-date prompt section.`,
  );
  return { zone: "UTC", source: "invalid" };
}
