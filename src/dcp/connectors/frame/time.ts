/** Converts between timestamps and text. Does not throw for numbers that are no valid dates. */

export const DAY_MS = 86_400_000;

const ISO_8601 =
  /^(\d{4}-\d{2}-\d{2})(?:T\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:\d{2})?)?$/i;

/**
 * Converts an ISO date (midnight UTC) or date-time (without offset: local time) to milliseconds.
 */
export function parseIsoInstant(text: string): number | undefined {
  const day = ISO_8601.exec(text)?.[1];
  // `Date.parse` reads 31 February as a day in March.
  if (day === undefined || isoDate(Date.parse(day)) !== day) return undefined;
  const instant = Date.parse(text);
  return isoTimestamp(instant) === null ? undefined : instant;
}

/** ISO text in UTC, or null for an instant outside the years 0 to 9999. */
export function isoTimestamp(milliseconds: number): string | null {
  return isRepresentableDate(milliseconds) ? new Date(milliseconds).toISOString() : null;
}

export function isoDate(milliseconds: number): string | null {
  return isoTimestamp(milliseconds)?.slice(0, 10) ?? null;
}

export function isRepresentableDate(milliseconds: number): boolean {
  return -62_167_219_200_000 <= milliseconds && milliseconds < 253_402_300_800_000;
}

/** Returns by how many milliseconds a time zone is ahead of UTC at a given time. */
export type ZoneOffset = (instant: number) => number;

const NUMERIC = {
  year: "numeric",
  month: "numeric",
  day: "numeric",
  hour: "numeric",
  minute: "numeric",
  second: "numeric",
} as const;

/**
 * Earlier times get the offset of the year 1000. No time zone had changed its offset by then, and
 * `Date.UTC` would read the year 50 as 1950.
 */
const EARLIEST_LOOKUP = Date.UTC(1000, 0);

/**
 * Returns undefined for an unknown time zone. The returned function accepts only times that a
 * `Date` can represent.
 */
export function zoneOffset(timeZone: string): ZoneOffset | undefined {
  let wallClock: Intl.DateTimeFormat;
  try {
    wallClock = new Intl.DateTimeFormat("en-US", { ...NUMERIC, timeZone, hourCycle: "h23" });
  } catch {
    return undefined;
  }
  const ask = (instant: number) => {
    const asked = Math.max(instant, EARLIEST_LOOKUP);
    const [month, day, year, hour, minute, second] = wallClock
      .format(asked)
      .split(/\D+/)
      .map(Number);
    return Date.UTC(year!, month! - 1, day, hour, minute, second) - Math.floor(asked / 1000) * 1000;
  };
  // Caches the offset of each day, since the lookup is slow. Null: the offset changes on that day.
  const offsets = new Map<number, number | null>();
  return (instant) => {
    const day = Math.floor(instant / DAY_MS);
    let offset = offsets.get(day);
    if (offset === undefined) {
      const atStart = ask(day * DAY_MS);
      offset = atStart === ask((day + 1) * DAY_MS) ? atStart : null;
      offsets.set(day, offset);
    }
    return offset ?? ask(instant);
  };
}
