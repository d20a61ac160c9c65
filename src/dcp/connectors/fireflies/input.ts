/**
 * The input forms of Fireflies' sources. Missing dates are filled in here, so that fingerprints
 * contain the exact time range.
 */
import { Effect, Schema } from "effect";
import type { FirstPartyContext } from "../frame/connector.ts";
import {
  cappedMaxRows,
  commaList,
  maxRowsField,
  optionalField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";
import { DAY_MS, isoTimestamp, parseIsoInstant } from "../frame/time.ts";
import { FirefliesError } from "./graphql.ts";

const DEFAULT_WINDOW_MS = 30 * DAY_MS;

/**
 * Dates and email lists are plain texts at this stage. `normalizeFirefliesInput` parses them, so a
 * malformed date passes the form and fails there.
 */
export const firefliesTranscriptInput = Schema.Struct({
  fromDate: textField({
    title: "From date",
    description:
      "Inclusive ISO-8601 transcript creation time. Defaults to 30 days before the refresh.",
    placeholder: "2026-07-01T00:00:00Z",
    order: 0,
  }),
  toDate: textField({
    title: "To date",
    description:
      "Inclusive ISO-8601 transcript creation time. Defaults to the start of the refresh.",
    placeholder: "2026-07-31T23:59:59Z",
    order: 1,
  }),
  mine: optionalField(Schema.Boolean, {
    title: "Only my transcripts",
    description: "Limit results to transcripts owned by the API-key user.",
    widget: "checkbox",
    order: 2,
  }),
  userId: textField({
    title: "User ID",
    description: "Optional Fireflies user ID filter.",
    order: 3,
    advanced: true,
  }),
  organizers: textField({
    title: "Organizer emails",
    description: "Comma-separated organizer email addresses.",
    placeholder: "host@example.com",
    order: 4,
    advanced: true,
  }),
  participants: textField({
    title: "Participant emails",
    description: "Comma-separated participant email addresses.",
    placeholder: "guest@example.com",
    order: 5,
    advanced: true,
  }),
  channelId: textField({
    title: "Channel ID",
    description: "Optional Fireflies channel ID filter.",
    order: 6,
    advanced: true,
  }),
  maxRows: maxRowsField(7),
}).annotations({ identifier: "firefliesTranscriptInput" });

export const firefliesUsersInput = Schema.Struct({ maxRows: maxRowsField(0) }).annotations({
  identifier: "firefliesUsersInput",
});

type Form = typeof firefliesTranscriptInput.Type;
/**
 * Derived from the function's result, so a member added there appears in this type without further
 * edits.
 */
export type FirefliesInput = Effect.Effect.Success<ReturnType<typeof normalizeFirefliesInput>>;

/**
 * Turns raw form input into the exact values to query with. The result has the same members for
 * every source, except that `mine` is left out when it was not set.
 */
export const normalizeFirefliesInput = Effect.fnUntraced(function* (
  input: unknown,
  { sourceKey, now }: FirstPartyContext,
) {
  // The transcript form decodes the input of every source, including users, for whom only
  // `maxRows` is then used.
  const raw = yield* undecodedInput(firefliesTranscriptInput, input);
  // Users take no filters. Dropping them here keeps leftover values from changing the normalized
  // input.
  const filters = sourceKey === "users" ? {} : raw;
  // For users the window is never computed, so a bad date cannot make them fail. Repeated emails
  // are removed and the first occurrence keeps its place: `b, a, b` becomes `b`, `a`. The
  // comparison is case-sensitive.
  return {
    sourceKey,
    ...(sourceKey === "users" ? { fromDate: "", toDate: "" } : yield* windowOf(raw, now)),
    ...(filters.mine !== undefined && { mine: filters.mine }),
    userId: trimmed(filters.userId),
    organizers: [...new Set(commaList(filters.organizers))],
    participants: [...new Set(commaList(filters.participants))],
    channelId: trimmed(filters.channelId),
    maxRows: cappedMaxRows(raw.maxRows),
  };
});

const windowOf = Effect.fnUntraced(function* (raw: Form, now: Date) {
  // Must be settled first, because the default start is counted back from this end and not from
  // `now`. With an end of 2026-07-31T00:00:00Z and no start, the start is 2026-07-01T00:00:00Z.
  const toDate = yield* bound("To date", trimmed(raw.toDate), now.getTime());
  const fromDate = yield* bound(
    "From date",
    trimmed(raw.fromDate),
    Date.parse(toDate) - DEFAULT_WINDOW_MS,
  );
  // This compares texts, which matches the order in time only while `isoTimestamp` writes every
  // value in one fixed-width UTC format. Equal bounds are allowed.
  if (fromDate > toDate)
    return yield* new FirefliesError({
      message: "From date must be earlier than or equal to the to date.",
    });
  return { fromDate, toDate };
});

function bound(
  title: string,
  text: string,
  fallback: number,
): Effect.Effect<string, FirefliesError> {
  // Only an empty text gets the fallback. A text that cannot be parsed becomes NaN, for which no
  // timestamp results, so a typing error is reported instead of being silently replaced by the
  // default.
  const timestamp = isoTimestamp(text === "" ? fallback : (parseIsoInstant(text) ?? NaN));
  return timestamp
    ? Effect.succeed(timestamp)
    : new FirefliesError({ message: `${title} must be a valid ISO-8601 date-time.` });
}
