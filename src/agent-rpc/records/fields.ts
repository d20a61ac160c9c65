/**
 * Field schemas that the records of the agent RPC share. The records declare a great many fields,
 * so equal schemas are the same object. This halves the time that the declarations take.
 */
import { Schema } from "effect";

/** Any value, unchecked. Null is allowed. A missing key is not, unlike with `Schema.Unknown`. */
export const AnyJson = Schema.Unknown.pipe(
  Schema.filter((value) => value !== undefined, { identifier: "AnyValue" }),
);

export const NonEmptyText = Schema.NonEmptyString;

export const PositiveInt = Schema.Int.pipe(Schema.positive());

/** An agent's id, a UUID. If it begins with "a-", this prefix is removed once. */
export const AgentId = Schema.transform(Schema.String, Schema.UUID, {
  strict: true,
  decode: (text) => (text.startsWith("a-") ? text.slice(2) : text),
  encode: (id) => id,
}).annotations({ identifier: "AgentId" });

/** Milliseconds since 1970, up to the last moment that a date can hold. */
export const EpochMillis = Schema.Int.pipe(Schema.between(0, 8_640_000_000_000_000));

/** Lengths count UTF-16 code units and are inclusive. */
export const boundedText = (minLength: number, maxLength: number) =>
  Schema.String.pipe(Schema.minLength(minLength), Schema.maxLength(maxLength));

/** Text of 1 to `maxLength` characters; white space around it is removed when it is read. */
export const trimmedText = (maxLength: number) =>
  Schema.Trim.pipe(Schema.minLength(1), Schema.maxLength(maxLength));

/**
 * Makes a field of `Schema.optionalWith` refuse `undefined`. A plain optional field accepts it, and
 * therefore reports a second problem for every invalid value.
 */
export const absent = { exact: true } as const;

export const optional = memoize(Schema.optional);
export const nullable = memoize(Schema.NullOr);
export const list = memoize(Schema.Array);
/** A JSON object whose values have one type. */
export const mapOf = memoize(<Value extends Schema.Schema.All>(value: Value) =>
  Schema.Record({ key: Schema.String, value }),
);

function memoize<Make extends (schema: any) => object>(make: Make): Make {
  const made = new WeakMap<object, object>();
  return ((schema: object) => {
    const known = made.get(schema) ?? make(schema);
    made.set(schema, known);
    return known;
  }) as Make;
}
