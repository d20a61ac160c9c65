/**
 * The request that feeds a dataset from an outside HTTP API, and the saved connection it goes
 * through. An agent writes the request and a person reviews it, so the rules keep it harmless: it
 * stays below the connection's base URL, carries no credentials and steers neither authentication
 * nor routing. Checking stops at the first failure, whose message says what to change.
 */
import { Option, Schema, identity } from "effect";
import { JsonObject } from "../base/json-value.ts";
import { isObjectRecord } from "../base/untyped-values.ts";

const MAX_BODY_BYTES = 65_536;
/** Checking, measuring and sending a body are recursive: a deeper body could overflow the stack. */
const MAX_BODY_DEPTH = 500;

const Name = Schema.String.pipe(Schema.minLength(1), Schema.maxLength(256));
const KeyPath = Schema.Array(Schema.String).pipe(Schema.maxItems(32));
const NonEmptyKeyPath = KeyPath.pipe(Schema.minItems(1));

/** One query parameter or header. */
export const ExternalHttpNameValue = Schema.Struct({
  name: Name,
  value: Schema.String.pipe(Schema.maxLength(4096)),
});
export type ExternalHttpNameValue = typeof ExternalHttpNameValue.Type;

export const ExternalHttpColumn = Schema.Struct({
  name: Name,
  /** The keys that lead to the column's value inside a row. */
  path: NonEmptyKeyPath,
  type: Schema.Literal("string", "number", "integer", "boolean", "json"),
  nullable: Schema.optionalWith(Schema.Boolean, { exact: true, default: () => true }),
});
export type ExternalHttpColumn = typeof ExternalHttpColumn.Type;

const ObjectRows = Schema.Struct({ kind: Schema.Literal("objects") });
const ArrayRows = Schema.Struct({ kind: Schema.Literal("arrays"), columnsPath: NonEmptyKeyPath });
export const ExternalHttpRowFormat = Schema.Union(ObjectRows, ArrayRows);
export type ExternalHttpRowFormat = typeof ExternalHttpRowFormat.Type;

export const ExternalHttpPagination = Schema.Union(
  Schema.Struct({ type: Schema.Literal("none") }),
  Schema.Struct({
    type: Schema.Literal("page-number"),
    placement: Schema.Union(
      Schema.Struct({ type: Schema.Literal("query"), name: Name }),
      Schema.Struct({
        type: Schema.Literal("path"),
        placeholder: Schema.String.pipe(Schema.pattern(/^\{[A-Za-z][A-Za-z0-9_]*\}$/)),
      }),
    ),
    initialPage: Schema.Int.pipe(Schema.nonNegative()),
    continuationPath: NonEmptyKeyPath.annotations({
      description:
        "Exact JSON key path to a boolean on every response page: true continues, false completes. Numeric page counts such as total_pages, cursors and next links are unsupported. Confirm the response type from API documentation before preparing a paginated request; never substitute one response when all pages were requested.",
    }),
  }),
);
export type ExternalHttpPagination = typeof ExternalHttpPagination.Type;

const isJsonObject = Schema.is(JsonObject);
const Body = Schema.declare(
  (body): body is JsonObject => !isNestedTooDeeply(body) && isJsonObject(body),
  {
    identifier: "JsonObject",
    message: ({ actual }) =>
      isNestedTooDeeply(actual)
        ? `Nest the JSON request body at most ${MAX_BODY_DEPTH} levels deep.`
        : "Expected a JSON object",
  },
);

/** @public */
export const ExternalHttpSourceRequestSchema = Schema.Struct({
  method: Schema.Literal("GET", "POST"),
  path: Schema.String.pipe(
    Schema.maxLength(4096),
    Schema.filter((path) => !path.includes("?"), {
      message: () => 'Put query parameters in `query` as [{"name":…,"value":…}], not in the path.',
    }),
    Schema.filter(isPlainRelativePath, {
      message: () =>
        "Use a relative endpoint path without credentials, query parameters, fragments or traversal.",
    }),
  ),
  query: Schema.Array(ExternalHttpNameValue).pipe(
    Schema.maxItems(100),
    Schema.filter((query) => query.every(isHarmlessQueryParameter), {
      message: () => "Query parameters must not contain credentials or method overrides.",
    }),
    Schema.optionalWith({ exact: true, default: () => [] }),
  ),
  headers: Schema.Array(ExternalHttpNameValue).pipe(
    Schema.maxItems(30),
    Schema.filter((headers) => headers.every(isHarmlessHeader), {
      message: () =>
        "Headers must be non-secret and cannot control authentication, HTTP routing or method overrides.",
    }),
    Schema.optionalWith({ exact: true, default: () => [] }),
  ),
  body: Body.pipe(
    Schema.filter((body) => Buffer.byteLength(JSON.stringify(body)) <= MAX_BODY_BYTES, {
      message: () => "Keep the JSON request body under 64 KiB.",
    }),
    Schema.optionalWith({ exact: true }),
  ),
  /** The keys that lead to the rows inside the response. */
  rowsPath: KeyPath.pipe(Schema.optionalWith({ exact: true, default: () => [] })),
  // Rows are objects by default, so decoding drops a row format that only says this.
  rowFormat: Schema.optionalToOptional(ExternalHttpRowFormat, Schema.typeSchema(ArrayRows), {
    decode: Option.filter((format) => format.kind === "arrays"),
    encode: identity,
  }),
  columns: Schema.Array(ExternalHttpColumn).pipe(Schema.maxItems(200)),
  pagination: ExternalHttpPagination.pipe(
    Schema.optionalWith({ exact: true, default: () => ({ type: "none" as const }) }),
  ),
}).pipe(
  Schema.filter(({ method, body }) => method === "POST" || body === undefined, {
    message: () => "Only POST requests can send a JSON body.",
  }),
);

/** How a connection signs in. The credential itself is never part of these records. */
export const ExternalHttpAuth = Schema.Union(
  Schema.Struct({ type: Schema.Literal("none") }),
  Schema.Struct({ type: Schema.Literal("bearer") }),
  Schema.Struct({ type: Schema.Literal("api_key_header"), headerName: Name }),
);
export type ExternalHttpAuth = typeof ExternalHttpAuth.Type;

/** @public */
export const ExternalHttpConnectionSchema = Schema.Struct({
  name: Schema.String.pipe(Schema.minLength(1), Schema.maxLength(200)),
  baseUrl: Schema.String.pipe(Schema.minLength(1), Schema.maxLength(4096)),
  iconDataUrl: Schema.String.pipe(
    Schema.maxLength(44_000),
    Schema.pattern(
      /^data:image\/(?:svg\+xml|x-icon|vnd\.microsoft\.icon|png|webp|jpeg|gif);base64,[A-Za-z0-9+/]*={0,2}$/,
    ),
    Schema.optionalWith({ exact: true }),
  ),
  auth: ExternalHttpAuth,
  enabled: Schema.Boolean,
  revision: Schema.NonEmptyString,
  defaultHeaders: Schema.Array(ExternalHttpNameValue).pipe(Schema.maxItems(30)),
  /** The path and the time of the last test. */
  lastTest: Schema.Struct({ path: Schema.String, at: Schema.String }).pipe(
    Schema.optionalWith({ exact: true }),
  ),
});

/** The agent RPC uses other names for these two schemas. */
export {
  ExternalHttpSourceRequestSchema as RestApiRequestSpec,
  ExternalHttpConnectionSchema as RestApiConnectionConfig,
};

/** The result of a test request. */
export const ExternalHttpTestResult = Schema.Struct({
  response: Schema.Unknown,
  rows: Schema.Array(Schema.Record({ key: Schema.String, value: Schema.Unknown })),
  columns: Schema.Array(ExternalHttpColumn),
  truncated: Schema.Boolean,
  mappingError: Schema.NullOr(Schema.String),
  rowPaths: Schema.Array(Schema.Array(Schema.String)),
});
export type ExternalHttpTestResult = typeof ExternalHttpTestResult.Type;

/** Also finds these words inside longer ones, so "author" counts as a credential too. */
export function isCredentialLikeName(name: string): boolean {
  return /auth|token|secret|password|credential|signature|api.?key|access.?key/is.test(name);
}

function isNestedTooDeeply(value: unknown, depth = 0): boolean {
  if (!isObjectRecord(value)) return false;
  return (
    depth >= MAX_BODY_DEPTH ||
    Object.values(value).some((item) => isNestedTooDeeply(item, depth + 1))
  );
}

function isPlainRelativePath(path: string): boolean {
  return (
    // `[^!-\uffff]` matches the space and the control characters before it.
    !/[\\#]|[^!-\uffff]/.test(path) &&
    !/%2f|%5c|%25/i.test(path) &&
    !path.startsWith("//") &&
    !/^[a-z][a-z0-9+.-]*:/i.test(path) &&
    !path.split("/").some((segment) => /^(?:\.|%2e){1,2}$/i.test(segment))
  );
}

function isHarmlessQueryParameter({ name }: ExternalHttpNameValue): boolean {
  return !isCredentialLikeName(name) && name.toLowerCase() !== "_method";
}

const CONTROL_HEADERS = new Set([
  "authorization",
  "cookie",
  "set-cookie",
  "host",
  "connection",
  "content-length",
  "transfer-encoding",
  "upgrade",
  "trailer",
  "te",
  "keep-alive",
  "forwarded",
  "via",
  "x-http-method-override",
  "x-method-override",
  "x-http-method",
  "x-api-key",
  "api-key",
  "apikey",
  "x-auth-token",
]);

function isHarmlessHeader({ name, value }: ExternalHttpNameValue): boolean {
  return (
    /^[A-Za-z0-9!#$%&'*+\-.^_`|~]+$/.test(name) &&
    // The value must not contain ASCII control characters.
    /^[ -~\u0080-\uffff]*$/.test(value) &&
    !CONTROL_HEADERS.has(name.toLowerCase()) &&
    !/^(?:proxy-|sec-|x-forwarded-)/i.test(name) &&
    !isCredentialLikeName(name)
  );
}
