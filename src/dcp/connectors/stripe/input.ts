/** The input form of Stripe's sources: a range of creation times, converted to Unix seconds. */
import { Data, Effect, Schema } from "effect";
import {
  cappedMaxRows,
  maxRowsField,
  textField,
  trimmed,
  undecodedInput,
} from "../frame/form-fields.ts";
import { parseIsoInstant } from "../frame/time.ts";

export class StripeError extends Data.TaggedError("StripeError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/**
 * These titles label the form fields and also appear in the error messages, so a message names the
 * field as the user sees it.
 */
const FROM = "Created on or after";
const UNTIL = "Created before";

export const stripeListInput = Schema.Struct({
  createdGte: textField({
    title: FROM,
    description:
      "Optional ISO date lower bound, e.g. 2024-01-01. Leave empty to pull all-time history.",
    placeholder: "2024-01-01",
    order: 0,
    advanced: true,
  }),
  createdLt: textField({
    title: UNTIL,
    description: "Optional ISO date upper bound (exclusive).",
    placeholder: "2025-01-01",
    order: 1,
    advanced: true,
  }),
  maxRows: maxRowsField(2),
}).annotations({ identifier: "stripeListInput" });

/**
 * Follows the return value of the normalizer, in which the bounds are seconds or null.
 */
export type StripeInput = Effect.Effect.Success<ReturnType<typeof normalizeStripeInput>>;

export const normalizeStripeInput = Effect.fnUntraced(function* (
  input: unknown,
  sourceKey: string,
) {
  const raw = yield* undecodedInput(stripeListInput, input);
  const createdGte = yield* unixSeconds(FROM, trimmed(raw.createdGte));
  const createdLt = yield* unixSeconds(UNTIL, trimmed(raw.createdLt));
  // Compares with null because 0 is a valid bound. Equal bounds are refused as well: the upper one
  // is exclusive, so no object could match.
  if (createdGte !== null && createdLt !== null && createdGte >= createdLt) {
    return yield* new StripeError({
      message: `The "${FROM}" bound must be earlier than the "${UNTIL}" bound.`,
    });
  }
  return { sourceKey, createdGte, createdLt, maxRows: cappedMaxRows(raw.maxRows) };
});

/**
 * Gives null for "no bound" and fails for text that is not a real date, such as "2024-02-31".
 */
function unixSeconds(title: string, text: string): Effect.Effect<number | null, StripeError> {
  if (text === "") return Effect.succeed(null);
  const instant = parseIsoInstant(text);
  // Rounds down to whole seconds: "2024-01-01T00:00:00.5Z" is 1704067200500 milliseconds and
  // becomes 1704067200.
  return instant === undefined
    ? new StripeError({
        message: `Invalid ${title} value "${text}". Use an ISO date like 2024-01-01.`,
      })
    : Effect.succeed(Math.floor(instant / 1_000));
}
