/**
 * The specification of an authored source, which reads an HTTPS API without code of its own: the
 * input, a request template, paging, where an answer contains the rows, and how to measure
 * freshness.
 */
import { Schema } from "effect";
import { NonNegativeInteger, optional, PositiveInteger, TextTable } from "../contract/fields.ts";
import { DcpSchemaStrategy } from "../contract/source-definition.ts";
import { DcpFieldType } from "../contract/vocabularies.ts";
import { AuthoredSourceKey, DcpAuthoredContractEvidence } from "./spec-fields.ts";

/**
 * Error messages print the identifier of a schema instead of its whole structure, which keeps them
 * short. The `default` is decoded as an unknown value, so it is not compared with `type` here.
 */
export const DcpAuthoredInputField = Schema.Struct({
  name: Schema.NonEmptyString,
  type: Schema.Literal("string", "number", "integer", "boolean", "json"),
  required: Schema.Boolean,
  description: optional(Schema.NonEmptyString),
  /** Used if the field is missing or null in the input. */
  default: optional(Schema.Unknown),
  normalization: optional(Schema.Literal("none", "trim", "lowercase", "uppercase")),
}).annotations({ identifier: "DcpAuthoredInputField" });
export type DcpAuthoredInputField = typeof DcpAuthoredInputField.Type;

export const DcpAuthoredResponseField = Schema.Struct({
  name: Schema.NonEmptyString,
  /** The path of the value within a row. */
  path: Schema.NonEmptyString,
  type: optional(DcpFieldType),
  nullable: optional(Schema.Boolean),
}).annotations({ identifier: "DcpAuthoredResponseField" });
export type DcpAuthoredResponseField = typeof DcpAuthoredResponseField.Type;

/**
 * The member `type` selects the variant. Apart from `none`, each variant requires a positive
 * `maxPages`, so paging cannot be declared without a bound. `page` and `offset` also require
 * `hasMorePath`, since they read no cursor or URL from the answer that could show the end. For
 * `cursor` it is optional, and `next_url` has no such member.
 */
export const DcpAuthoredPagination = Schema.Union(
  Schema.Struct({ type: Schema.Literal("none") }),
  Schema.Struct({
    type: Schema.Literal("cursor"),
    requestParameter: Schema.NonEmptyString,
    responseCursorPath: Schema.NonEmptyString,
    hasMorePath: optional(Schema.NonEmptyString),
    maxPages: PositiveInteger,
  }).annotations({ identifier: "DcpAuthoredPaginationCursor" }),
  Schema.Struct({
    type: Schema.Literal("page"),
    requestParameter: Schema.NonEmptyString,
    startAt: NonNegativeInteger,
    pageSizeParameter: optional(Schema.NonEmptyString),
    pageSize: optional(PositiveInteger),
    hasMorePath: Schema.NonEmptyString,
    maxPages: PositiveInteger,
  }).annotations({ identifier: "DcpAuthoredPaginationPage" }),
  Schema.Struct({
    type: Schema.Literal("offset"),
    requestParameter: Schema.NonEmptyString,
    limitParameter: Schema.NonEmptyString,
    pageSize: PositiveInteger,
    hasMorePath: Schema.NonEmptyString,
    maxPages: PositiveInteger,
  }).annotations({ identifier: "DcpAuthoredPaginationOffset" }),
  Schema.Struct({
    type: Schema.Literal("next_url"),
    responseNextUrlPath: Schema.NonEmptyString,
    maxPages: PositiveInteger,
  }).annotations({ identifier: "DcpAuthoredPaginationNextUrl" }),
).annotations({ identifier: "DcpAuthoredPagination" });
export type DcpAuthoredPagination = typeof DcpAuthoredPagination.Type;

/**
 * Shared by three variants of freshness below. The name can be left out, but an empty one is
 * refused.
 */
const header = optional(Schema.NonEmptyString);

/**
 * A time to live of 0 is refused, because `ttlSeconds` must be positive; `no_cache` is a variant
 * of its own. A `weak` freshness needs at least one key part, and none of the parts can be empty.
 */
export const DcpAuthoredFreshness = Schema.Union(
  Schema.Struct({ type: Schema.Literal("ttl"), ttlSeconds: PositiveInteger }),
  Schema.Struct({ type: Schema.Literal("no_cache") }),
  Schema.Struct({ type: Schema.Literal("etag"), header }),
  Schema.Struct({ type: Schema.Literal("last_modified"), header }),
  Schema.Struct({ type: Schema.Literal("object_version"), header }),
  Schema.Struct({
    type: Schema.Literal("weak"),
    keyParts: Schema.NonEmptyArray(Schema.NonEmptyString),
  }).annotations({ identifier: "DcpAuthoredFreshnessWeak" }),
).annotations({ identifier: "DcpAuthoredFreshness" });
export type DcpAuthoredFreshness = typeof DcpAuthoredFreshness.Type;

export const DcpAuthoredSourceSpec = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  /** Only a label: requests are built the same way for every kind. */
  kind: Schema.Literal("rest", "graphql", "object_store", "internal_service"),
  sourceKey: AuthoredSourceKey,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  inputSchemaKey: Schema.NonEmptyString,
  input: Schema.Struct({ fields: Schema.Array(DcpAuthoredInputField) }),
  auth: Schema.Struct({ secretKeys: Schema.Array(Schema.NonEmptyString) }),
  request: Schema.Struct({
    url: Schema.NonEmptyString,
    method: Schema.Literal("GET", "POST", "PUT"),
    query: TextTable,
    headers: TextTable,
    body: optional(Schema.Unknown),
  }).annotations({ identifier: "DcpAuthoredSourceSpecRequest" }),
  response: Schema.Struct({
    rowsPath: Schema.NonEmptyString,
    fields: optional(Schema.Array(DcpAuthoredResponseField)),
    /** If an answer has a value at this path, other than null or false, it counts as an error. */
    errorPath: optional(Schema.NonEmptyString),
    errorMessagePath: optional(Schema.NonEmptyString),
  }).annotations({ identifier: "DcpAuthoredSourceSpecResponse" }),
  pagination: DcpAuthoredPagination,
  freshness: DcpAuthoredFreshness,
  incremental: Schema.Struct({
    supported: Schema.Boolean,
    cursorInputField: optional(Schema.NonEmptyString),
    cursorOutputPath: optional(Schema.NonEmptyString),
  }).annotations({ identifier: "DcpAuthoredSourceSpecIncremental" }),
  schemaStrategy: DcpSchemaStrategy,
  maxRowsPerExecution: PositiveInteger,
  contractEvidence: DcpAuthoredContractEvidence,
})
  .annotations({ identifier: "DcpAuthoredSourceSpec" })
  .pipe(
    Schema.filter(
      ({ request }) =>
        isHttpsUrl(request.url.replace(/\{\{[^{}]+\}\}/g, "x")) ||
        "Authored source request.url must be an HTTPS URL",
      { identifier: "DcpAuthoredSourceSpec" },
    ),
    Schema.filter(
      // Network permissions are granted per host, so an input must not be able to change the host.
      ({ request }) =>
        /^https:\/\/(?![^/]*\{\{)[^/]+/.test(request.url) ||
        "Authored source request.url must use a static host for sandbox network permissions",
      { identifier: "DcpAuthoredSourceSpec" },
    ),
    Schema.filter(
      ({ incremental, input }) =>
        !incremental.supported ||
        (incremental.cursorOutputPath !== undefined &&
          input.fields.some(({ name }) => name === incremental.cursorInputField)) ||
        "Incremental sources require cursorInputField, cursorOutputPath, and a matching declared input field",
    ),
  )
  .annotations({ identifier: "DcpAuthoredSourceSpec" });
export type DcpAuthoredSourceSpec = typeof DcpAuthoredSourceSpec.Type;

/**
 * Throws a `ParseError` if the value breaks the struct or a filter, so a caller that gets a result
 * does not have to repeat the checks on the URL or the cursor.
 */
export const decodeAuthoredSourceSpec: (value: unknown) => DcpAuthoredSourceSpec =
  Schema.decodeUnknownSync(DcpAuthoredSourceSpec);

/**
 * Gets the URL after its placeholders have been replaced. Their pattern allows no brace between
 * the outer braces, so in a long run of `{` each attempt to match ends at once, and the work grows
 * only with the length of the text.
 */
function isHttpsUrl(text: string): boolean {
  try {
    return new URL(text).protocol === "https:";
  } catch {
    // `new URL` throws on text without a scheme, such as the `x` that remains of `{{input.url}}`.
    // Returning false lets the filter report its own message.
    return false;
  }
}
