/**
 * Validates and normalizes the input of an authored source. Such a source is described in JSON,
 * with templates that contain placeholders for the input, as in the URL.
 */
import { isPlainRecord } from "../../base/untyped-values.ts";
import { type JsonObject, ownMember } from "./json-object.ts";
import { DcpAuthoredRuntimeError } from "./runtime-errors.ts";
import type { DcpAuthoredInputField } from "./source-spec.ts";

/** Keeps only the declared fields, in their declared order. */
export function normalizeAuthoredInput(
  fields: readonly DcpAuthoredInputField[],
  input: unknown,
): JsonObject {
  if (!isPlainRecord(input)) {
    throw new DcpAuthoredRuntimeError({ message: "Authored source input must be an object" });
  }
  return Object.fromEntries(
    fields.flatMap((field) => {
      const value = ownMember(input, field.name) ?? field.default ?? undefined;
      if (value !== undefined) return [[field.name, normalizeValue(field, value)] as const];
      if (!field.required) return [];
      throw new DcpAuthoredRuntimeError({ message: `Missing required input field ${field.name}` });
    }),
  );
}

function normalizeValue(field: DcpAuthoredInputField, value: unknown): unknown {
  const hasType =
    field.type === "json" ||
    (field.type === "integer" ? Number.isInteger(value) : typeof value === field.type);
  if (!hasType) {
    throw new DcpAuthoredRuntimeError({
      message: `Input field ${field.name} must be ${field.type}`,
    });
  }
  if (typeof value !== "string") return value;
  switch (field.normalization) {
    case "trim":
      return value.trim();
    case "lowercase":
      return value.trim().toLowerCase();
    case "uppercase":
      return value.trim().toUpperCase();
    default:
      return value;
  }
}
