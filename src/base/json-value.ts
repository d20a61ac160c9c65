/** Schemas for JSON values. Decoding returns the very same value, not a copy. */
import { Schema } from "effect";
import { isPlainRecord } from "./untyped-values.ts";

export type JsonValue = null | boolean | number | string | readonly JsonValue[] | JsonObject;
export interface JsonObject {
  readonly [key: string]: JsonValue;
}

export const JsonValue = Schema.declare(isJsonValue, {
  identifier: "JsonValue",
  description: "a JSON value",
});
export const JsonObject = Schema.declare(isJsonObject, {
  identifier: "JsonObject",
  description: "a JSON object",
});

function isJsonValue(value: unknown): value is JsonValue {
  switch (typeof value) {
    case "string":
    case "boolean":
      return true;
    case "number":
      return Number.isFinite(value);
    default:
      return (
        value === null ||
        (Array.isArray(value) ? value.every((item) => isJsonValue(item)) : isJsonObject(value))
      );
  }
}

function isJsonObject(value: unknown): value is JsonObject {
  return isPlainRecord(value) && !isClassInstance(value) && Object.values(value).every(isJsonValue);
}

// The prototype of a plain object has no prototype itself. Comparing with our `Object.prototype`
// would not be enough, because each script context has its own.
function isClassInstance(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype !== null && Object.getPrototypeOf(prototype) !== null;
}
