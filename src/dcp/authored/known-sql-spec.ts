/**
 * The specification of a Known-SQL source, which runs a user's SQL on an engine that only the
 * plugin host can reach: the engine, the host's policy, the input fields with the SQL, and how to
 * measure freshness.
 */
import { Schema } from "effect";
import { optional, PositiveInteger } from "../contract/fields.ts";
import { DcpSqlParameters } from "../contract/local-sql-transport.ts";
import { DcpSchemaStrategy } from "../contract/source-definition.ts";
import { DcpSqlEngine } from "../contract/vocabularies.ts";
import { holdsSqlTemplate } from "./known-sql-input.ts";
import { AuthoredSourceKey, DcpAuthoredContractEvidence } from "./spec-fields.ts";

export const DcpKnownSqlFingerprintMode = Schema.Union(
  Schema.Struct({ type: Schema.Literal("snapshot") }),
  Schema.Struct({
    type: Schema.Literal("watermark"),
    sql: Schema.NonEmptyString.pipe(
      Schema.filter(
        (sql) =>
          !holdsSqlTemplate(sql) ||
          "Watermark SQL must use named parameters, not template interpolation",
      ),
    ),
    parameters: DcpSqlParameters,
  }).annotations({ identifier: "DcpKnownSqlFingerprintModeWatermark" }),
  Schema.Struct({ type: Schema.Literal("ttl"), ttlSeconds: PositiveInteger }),
  Schema.Struct({
    type: Schema.Literal("weak"),
    keyParts: Schema.NonEmptyArray(Schema.NonEmptyString),
  }).annotations({ identifier: "DcpKnownSqlFingerprintModeWeak" }),
  Schema.Struct({ type: Schema.Literal("none") }),
).annotations({ identifier: "DcpKnownSqlFingerprintMode" });
export type DcpKnownSqlFingerprintMode = typeof DcpKnownSqlFingerprintMode.Type;

export const DcpKnownSqlSourceSpec = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  kind: Schema.Literal("known_sql"),
  engine: DcpSqlEngine,
  policyId: Schema.NonEmptyString,
  sourceKey: AuthoredSourceKey,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  inputSchemaKey: Schema.NonEmptyString,
  /** Used only in the manifest. The host adds the credentials of its own policy to requests. */
  auth: Schema.Struct({ secretKeys: Schema.Array(Schema.NonEmptyString) }),
  query: Schema.Struct({
    sqlField: Schema.NonEmptyString,
    parametersField: Schema.NonEmptyString,
  })
    .annotations({ identifier: "DcpKnownSqlSourceSpecQuery" })
    .pipe(
      Schema.filter(
        ({ sqlField, parametersField }) =>
          sqlField !== parametersField || "sqlField and parametersField must be different",
        { identifier: "DcpKnownSqlSourceSpecQuery" },
      ),
    ),
  fingerprint: DcpKnownSqlFingerprintMode,
  schemaStrategy: DcpSchemaStrategy,
  features: Schema.Struct({ schemaDiscovery: Schema.Boolean, dryRun: Schema.Boolean }),
  maxRowsPerExecution: PositiveInteger,
  contractEvidence: DcpAuthoredContractEvidence,
}).annotations({ identifier: "DcpKnownSqlSourceSpec" });
export type DcpKnownSqlSourceSpec = typeof DcpKnownSqlSourceSpec.Type;

export const decodeKnownSqlSourceSpec: (value: unknown) => DcpKnownSqlSourceSpec =
  Schema.decodeUnknownSync(DcpKnownSqlSourceSpec);
