/** Errors of element documents and of their storage. */
import { Schema } from "effect";

/**
 * `message` is a declared field, so the code that raises the error must supply the text.
 * `elementId` is optional, so handlers cannot count on it.
 */
export class ElementTreeError extends Schema.TaggedError<ElementTreeError>()("ElementTreeError", {
  code: Schema.Literal(
    "INVALID_ELEMENT",
    "INVALID_BIND",
    "INVALID_REORDER",
    // Reserved for later: no check uses the following codes yet.
    "MISSING_ROOT",
    "MULTIPLE_ROOTS",
    "ORPHAN_ELEMENT",
    "CYCLE",
    "DUPLICATE_ID",
    "INVALID_ROW",
    "INVALID_RICHTEXT",
    "UNKNOWN_COMPONENT",
    "INVALID_COMPONENT_ICON",
    "INVALID_COMPONENT_PROPS",
  ),
  message: Schema.String,
  elementId: Schema.optional(Schema.String),
}) {}

/**
 * `cause` can keep the underlying failure; `Schema.Defect` lets an arbitrary thrown value be
 * encoded with the error.
 */
export class ElementStoreError extends Schema.TaggedError<ElementStoreError>()(
  "ElementStoreError",
  {
    code: Schema.Literal(
      "NOT_FOUND",
      "READ_FAILED",
      "WRITE_FAILED",
      "VERSION_NOT_FOUND",
      "CONFLICT",
    ),
    message: Schema.String,
    docId: Schema.optional(Schema.String),
    cause: Schema.optional(Schema.Defect),
  },
) {}

export class ElementParseError extends Schema.TaggedError<ElementParseError>()(
  "ElementParseError",
  {
    code: Schema.Literal("HTML_PARSE_FAILED", "UNSUPPORTED_NODE"),
    message: Schema.String,
    cause: Schema.optional(Schema.Defect),
  },
) {}

/**
 * Unlike in `ElementTreeError`, `elementId` is required here. `issue` accepts any value unchecked,
 * so narrow it before use.
 */
export class ChartBindError extends Schema.TaggedError<ChartBindError>()("ChartBindError", {
  message: Schema.String,
  elementId: Schema.String,
  issue: Schema.Unknown,
}) {}
