/** Determines today's date in the time zone of an organisation. */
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
  const parts = new Intl.DateTimeFormat("en-US", {
    timeZone: zone,
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    weekday: "long",
  }).formatToParts(now);
  const part = (type: string) => parts.find((found) => found.type === type)?.value ?? "";
  const date = `${part("year")}-${part("month")}-${part("day")}`;
  console.info(`[CliAgentPrompt] Current-date context: zone=${zone} source=${source} date=${date}`);
  return {
    date,
    dayOfWeek: part("weekday"),
    timeZoneLabel: zone === "UTC" ? zone : `${zone} (organization reporting timezone)`,
  };
}

function chooseZone(zone: string | undefined) {
  if (!zone) return { zone: "UTC", source: "absent" };
  if (isTimeZone(zone)) return { zone, source: "org" };
  console.warn(
    `[CliAgentPrompt] Ignoring unrecognized organization reporting timezone ${JSON.stringify(zone)}; falling back to UTC for the current-date prompt section.`,
  );
  return { zone: "UTC", source: "invalid" };
}
