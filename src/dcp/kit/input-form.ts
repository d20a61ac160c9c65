/**
 * Describes the input form of a source. An input schema is an ordinary record schema. Its fields
 * are annotated with a title, a description and, under `INPUT_UI_HINTS`, the hints for their
 * widget.
 */
import { Schema } from "effect";
import { optional } from "../contract/fields.ts";

/** A global symbol, so that it is the same in a plugin with its own copy of this module. */
export const INPUT_UI_HINTS: unique symbol = Symbol.for("halvex/dcp/ui");

export const DcpInputUiHints = Schema.Struct({
  widget: optional(
    Schema.Literal(
      "text",
      "textarea",
      "select",
      "checkbox",
      "number",
      "file",
      "json",
      "secret",
      "lookup",
    ),
  ),
  /** Whether a lookup field also accepts text that is not among its options. */
  acceptsFreeText: optional(Schema.Boolean),
  placeholder: optional(Schema.String),
  order: optional(Schema.Number),
  group: optional(Schema.String),
  advanced: optional(Schema.Boolean),
}).annotations({ identifier: "DcpInputUiHints" });
export type DcpInputUiHints = typeof DcpInputUiHints.Type;

/** An option of a lookup field. */
export const DcpLookupOption = Schema.Struct({
  value: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  badges: optional(Schema.Array(Schema.NonEmptyString)),
}).annotations({ identifier: "DcpLookupOption" });
export type DcpLookupOption = typeof DcpLookupOption.Type;

/** A form field in the format in which hosts exchange forms. */
export const DcpInputPropertySchema = Schema.Struct({
  type: Schema.Literal("string", "number", "integer", "boolean", "object", "array"),
  title: optional(Schema.String),
  description: optional(Schema.String),
  default: optional(Schema.Unknown),
  enum: optional(Schema.Array(Schema.Union(Schema.String, Schema.Number, Schema.Boolean))),
  format: optional(Schema.String),
  "x-dcp-ui": optional(DcpInputUiHints),
}).annotations({ identifier: "DcpInputPropertySchema" });
export type DcpInputPropertySchema = typeof DcpInputPropertySchema.Type;

export const DcpInputObjectSchema = Schema.Struct({
  type: Schema.Literal("object"),
  properties: Schema.Record({ key: Schema.String, value: DcpInputPropertySchema }),
  required: optional(Schema.Array(Schema.String)),
}).annotations({ identifier: "DcpInputObjectSchema" });
export type DcpInputObjectSchema = typeof DcpInputObjectSchema.Type;
