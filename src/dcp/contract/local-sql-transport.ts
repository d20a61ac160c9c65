/**
 * The requests with which a Known-SQL source makes the plugin host run its SQL. A policy defines an
 * SQL endpoint, which plugins may use it, and for what. Policies come from the host, never from a
 * plugin.
 */
import { Schema } from "effect";
import { FreeRecord, PositiveInteger, optional } from "./fields.ts";
import { DcpFieldType, DcpSqlEngine } from "./vocabularies.ts";

const SqlScalar = Schema.Union(Schema.String, Schema.Number, Schema.Boolean, Schema.Null);

export const DcpSqlParameters = Schema.Record({
  key: Schema.NonEmptyString,
  value: Schema.Union(SqlScalar, Schema.Array(SqlScalar)),
}).annotations({ identifier: "DcpSqlParameters" });
export type DcpSqlParameters = typeof DcpSqlParameters.Type;

export const DcpLocalSqlOperation = Schema.Literal(
  "execute",
  "schema_discovery",
  "dry_run",
  "fingerprint",
);
export type DcpLocalSqlOperation = typeof DcpLocalSqlOperation.Type;

export const DcpLocalSqlTransportPolicy = Schema.Struct({
  policyId: Schema.NonEmptyString,
  engine: DcpSqlEngine,
  /** The URL that the host posts requests to. */
  endpoint: Schema.NonEmptyString,
  allowedPluginIds: Schema.NonEmptyArray(Schema.NonEmptyString),
  allowedSourceKeys: Schema.NonEmptyArray(Schema.NonEmptyString),
  features: Schema.NonEmptyArray(DcpLocalSqlOperation),
  maxRows: PositiveInteger,
  maxErrors: PositiveInteger,
  auth: Schema.Union(
    Schema.Struct({ type: Schema.Literal("none") }),
    Schema.Struct({ type: Schema.Literal("bearer_secret"), secretKey: Schema.NonEmptyString }),
    Schema.Struct({
      type: Schema.Literal("header_secret"),
      header: Schema.NonEmptyString,
      secretKey: Schema.NonEmptyString,
    }),
  ),
}).annotations({ identifier: "DcpLocalSqlTransportPolicy" });
export type DcpLocalSqlTransportPolicy = typeof DcpLocalSqlTransportPolicy.Type;

const query = {
  policyId: Schema.NonEmptyString,
  engine: DcpSqlEngine,
  pluginId: Schema.NonEmptyString,
  sourceKey: Schema.NonEmptyString,
  sql: Schema.NonEmptyString,
  parameters: DcpSqlParameters,
};

export const DcpLocalSqlTransportRequest = Schema.Union(
  Schema.Struct({ operation: Schema.Literal("execute"), ...query, limit: PositiveInteger }),
  Schema.Struct({ operation: Schema.Literal("schema_discovery"), ...query }),
  Schema.Struct({ operation: Schema.Literal("dry_run"), ...query }),
  Schema.Struct({
    operation: Schema.Literal("fingerprint"),
    ...query,
    fingerprintKind: Schema.Literal("snapshot", "watermark"),
  }),
).annotations({ identifier: "DcpLocalSqlTransportRequest" });
export type DcpLocalSqlTransportRequest = typeof DcpLocalSqlTransportRequest.Type;

export const DcpLocalSqlTransportResult = Schema.Struct({
  rows: Schema.Array(FreeRecord),
  fields: Schema.Array(
    Schema.Struct({
      name: Schema.NonEmptyString,
      nativeType: Schema.NonEmptyString,
      type: DcpFieldType,
      nullable: optional(Schema.Boolean),
      description: optional(Schema.NonEmptyString),
    }),
  ),
  fingerprintValue: optional(Schema.NonEmptyString),
  diagnostics: Schema.Array(
    Schema.Struct({
      code: Schema.NonEmptyString,
      message: Schema.NonEmptyString,
      severity: Schema.Literal("info", "warning", "error"),
    }),
  ),
}).annotations({ identifier: "DcpLocalSqlTransportResult" });
export type DcpLocalSqlTransportResult = typeof DcpLocalSqlTransportResult.Type;

export class DcpLocalTransportUnavailableError extends Schema.TaggedError<DcpLocalTransportUnavailableError>()(
  "DcpLocalTransportUnavailableError",
  {
    reason: Schema.Literal("RuntimeNotLocal", "PolicyNotFound", "FeatureUnsupported"),
    message: Schema.String,
    policyId: optional(Schema.String),
  },
) {}

export class DcpLocalTransportPolicyError extends Schema.TaggedError<DcpLocalTransportPolicyError>()(
  "DcpLocalTransportPolicyError",
  {
    reason: Schema.Literal(
      "EngineMismatch",
      "PluginNotApproved",
      "SourceNotApproved",
      "EndpointInvalid",
      "CredentialUnavailable",
    ),
    message: Schema.String,
    policyId: Schema.String,
  },
) {}

export class DcpLocalSqlValidationError extends Schema.TaggedError<DcpLocalSqlValidationError>()(
  "DcpLocalSqlValidationError",
  {
    reason: Schema.Literal(
      "WriteStatement",
      "MultipleStatements",
      "DialectMismatch",
      "UnsafeInterpolation",
      "InvalidParameters",
      "SyntaxError",
    ),
    message: Schema.String,
    engine: DcpSqlEngine,
  },
) {}

export class DcpLocalSqlPayloadError extends Schema.TaggedError<DcpLocalSqlPayloadError>()(
  "DcpLocalSqlPayloadError",
  {
    reason: Schema.Literal(
      "MalformedRequest",
      "MalformedResponse",
      "RowLimitExceeded",
      "ErrorLimitExceeded",
    ),
    message: Schema.String,
    policyId: Schema.String,
    cause: optional(Schema.Unknown),
  },
) {}
