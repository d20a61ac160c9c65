/** The fields that argument records are made of. */
import type { ReadonlyJSONValue } from "@rocicorp/zero";
import { Schema } from "effect";

export const text = Schema.String;
export const texts = Schema.Array(text);
export const nonEmptyText = Schema.NonEmptyString;
export const optionalText = Schema.optional(text);
/** In an update, null clears the column and an absent field keeps it. */
export const clearableText = Schema.optional(Schema.NullOr(text));
export const optionalNumber = Schema.optional(Schema.Number);
export const optionalBoolean = Schema.optional(Schema.Boolean);

/**
 * The caller's time in milliseconds since the epoch. Client and server both store this time, so
 * that their results agree.
 */
export const timestamp = Schema.Number;

/** Any JSON value. Needs no check, because arguments are sent as JSON. */
export const anyValue: Schema.Schema<ReadonlyJSONValue> = Schema.Any;
/** Like `anyValue`, but required. */
export const givenValue = anyValue.pipe(
  Schema.filter((value) => value !== undefined, { message: () => "is missing" }),
);
export const anyValues = Schema.Record({ key: text, value: anyValue });

export function optionalOneOf<const Values extends readonly [string, ...string[]]>(
  ...values: Values
) {
  return Schema.optional(Schema.Literal(...values));
}
