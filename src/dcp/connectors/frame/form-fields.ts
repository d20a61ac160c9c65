/**
 * Defines the fields of input forms, and reads their values. Titles and hints are annotations of a
 * field, not of its type. Otherwise decode errors would show them in place of the type.
 */
import { Effect, Schema } from "effect";
import { plainText } from "../../../base/error-cause.ts";
import { PositiveInteger } from "../../contract/fields.ts";
import { type DcpInputUiHints, INPUT_UI_HINTS } from "../../kit/input-form.ts";

export const MAX_ROWS = 50_000;
const DEFAULT_ROWS = 10_000;

interface FieldOptions extends DcpInputUiHints {
  readonly title: string;
  readonly description: string;
}

export function optionalField<Type>(type: Schema.Schema<Type>, options: FieldOptions) {
  return Schema.optionalWith(type, { exact: true }).annotations(annotationsOf(options));
}

export function requiredField<Type>(type: Schema.Schema<Type>, options: FieldOptions) {
  return Schema.propertySignature(type).annotations(annotationsOf(options));
}

export function textField(options: Omit<FieldOptions, "widget">) {
  return optionalField(Schema.String, { widget: "text", ...options });
}

export function maxRowsField(order: number, type: Schema.Schema<number> = PositiveInteger) {
  const description = `Row cap per refresh (up to ${MAX_ROWS}).`;
  return optionalField(type, {
    title: "Max rows",
    description,
    widget: "number",
    order,
    advanced: true,
  });
}

/**
 * Returns the input without decoding it, since the host does that. Leaves out fields that are null.
 * Fails for a field with a list or a record, which cannot be converted to text.
 */
export function undecodedInput<Form>(form: Schema.Schema<Form>, input: unknown) {
  const given = Object.entries(input ?? {}).filter(([, value]) => value !== null);
  const nested = given.filter(([, value]) => typeof value === "object");
  return Effect.as(
    Schema.decodeUnknown(form)(Object.fromEntries(nested)),
    Object.fromEntries(given) as Form,
  );
}

export function trimmed(text: string | undefined): string {
  return plainText(text ?? "").trim();
}

export function commaList(text: string | undefined): string[] {
  return trimmed(text).split(",").map(trimmed).filter(Boolean);
}

export function cappedMaxRows(given: number | undefined): number {
  const capped = Math.floor(Math.min(given ?? DEFAULT_ROWS, MAX_ROWS));
  return Number.isNaN(capped) ? DEFAULT_ROWS : capped;
}

function annotationsOf({ title, description, ...hints }: FieldOptions) {
  return { title, description, [INPUT_UI_HINTS]: hints };
}
