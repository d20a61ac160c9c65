/*
 * Decodes sample texts with the three Effect schemas for dates, timestamps and time zones, and
 * reduces each result to one string that is compared with the expected verdict.
 */
import { Either, Schema } from "effect";
import { expect, it } from "vitest";
import { CanonicalDateString, CanonicalUtcTimestamp, IanaTimeZone } from "./metric-values.ts";

const DATE = "Expected a canonical calendar date";
const TIMESTAMP = "Expected a canonical UTC timestamp";

it.each([
  [CanonicalDateString, "2024-02-29", "accepted"],
  [CanonicalDateString, "2023-02-29", DATE],
  [CanonicalDateString, "2024-2-9", DATE],
  [CanonicalUtcTimestamp, "2024-02-29T10:00:00.000Z", "accepted"],
  [CanonicalUtcTimestamp, "2024-02-29T10:00:00Z", TIMESTAMP],
  [CanonicalUtcTimestamp, "2024-02-30T10:00:00.000Z", TIMESTAMP],
  [IanaTimeZone, "Europe/Berlin", "accepted"],
  [IanaTimeZone, "Europe/Atlantis", "Expected a valid IANA timezone"],
])('the schema %s checks the text "%s": %s', (schema: Schema.Schema<string>, text, verdict) => {
  // Returns a failure as a value instead of throwing, so both outcomes reach the same check.
  const read = Schema.decodeEither(schema)(text);
  // Uses `toContain` because the printed error can hold more than the message.
  expect(Either.match(read, { onLeft: String, onRight: () => "accepted" })).toContain(verdict);
});
