/** What a connector declares for each source: documentation, schema, caching and capabilities. */
import { Schema } from "effect";
import { PositiveInteger, optional } from "./fields.ts";
import {
  DcpFieldType,
  DcpFingerprintStrength,
  DcpOutputType,
  DcpParameterStyle,
  DcpQueryModel,
  DcpSqlDialect,
  DcpSqlEngine,
  DcpUnattendedRefreshPolicy,
} from "./vocabularies.ts";

export const DcpSchemaField = Schema.Struct({
  name: Schema.NonEmptyString,
  type: DcpFieldType,
  nullable: optional(Schema.Boolean),
  description: optional(Schema.NonEmptyString),
  displayFormat: optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpSchemaField" });
export type DcpSchemaField = typeof DcpSchemaField.Type;

export const DcpTabularSchema = Schema.Struct({
  fields: Schema.Array(DcpSchemaField),
  primaryKey: optional(Schema.Array(Schema.NonEmptyString)),
}).annotations({ identifier: "DcpTabularSchema" });
export type DcpTabularSchema = typeof DcpTabularSchema.Type;

/**
 * How a source's schema becomes known: `declared` in its definition, `inferred` from the rows, or
 * `dynamic`, which means that the connector reports it with each result.
 */
export const DcpSchemaStrategy = Schema.Union(
  Schema.Struct({ type: Schema.Literal("declared"), schema: DcpTabularSchema }),
  Schema.Struct({ type: Schema.Literal("inferred"), schema: optional(DcpTabularSchema) }),
  Schema.Struct({ type: Schema.Literal("dynamic") }),
).annotations({ identifier: "DcpSchemaStrategy" });
export type DcpSchemaStrategy = typeof DcpSchemaStrategy.Type;

export const DcpCachePolicy = Schema.Struct({
  defaultStrength: DcpFingerprintStrength,
  ttlSeconds: optional(PositiveInteger),
  cacheable: Schema.Boolean,
}).annotations({ identifier: "DcpCachePolicy" });
export type DcpCachePolicy = typeof DcpCachePolicy.Type;

const Dimension = Schema.Struct({
  name: Schema.NonEmptyString,
  description: Schema.NonEmptyString,
  sql: Schema.NonEmptyString,
  type: Schema.Literal("time", "string", "decimal", "boolean"),
  canSegment: optional(Schema.Boolean),
  grainRole: optional(
    Schema.Literal("day", "period_window_kind", "period_window_start", "period_window_end"),
  ),
}).annotations({ identifier: "Dimension" });

const Measure = Schema.Struct({
  name: Schema.NonEmptyString,
  description: Schema.NonEmptyString,
  sql: Schema.NonEmptyString,
  type: Schema.Literal(
    "number",
    "count",
    "count_distinct",
    "count_distinct_approx",
    "sum",
    "avg",
    "min",
    "max",
  ),
  format: optional(Schema.NonEmptyString),
}).annotations({ identifier: "Measure" });

const Join = Schema.Struct({
  foreignSourceKey: Schema.NonEmptyString,
  description: Schema.NonEmptyString,
  localField: Schema.NonEmptyString,
  foreignField: Schema.NonEmptyString,
  relationship: Schema.Literal("one_to_one", "one_to_many", "many_to_one"),
  joinIntent: optional(Schema.Literal("restrictive", "enrichment")),
}).annotations({ identifier: "Join" });

export const DcpSourceDocumentation = Schema.Struct({
  mode: Schema.Literal("source", "declared_schema"),
  revision: Schema.NonEmptyString,
  datasetDescription: Schema.NonEmptyString,
  references: Schema.Array(
    Schema.Struct({
      label: Schema.NonEmptyString,
      url: Schema.String.pipe(Schema.startsWith("https://")),
    }).annotations({ identifier: "DcpSourceDocumentationReferences" }),
  ),
  dimensions: optional(Schema.Array(Dimension)),
  measures: optional(Schema.Array(Measure)),
  joins: optional(Schema.Array(Join)),
}).annotations({ identifier: "DcpSourceDocumentation" });
export type DcpSourceDocumentation = typeof DcpSourceDocumentation.Type;

export const DcpSourceCapabilities = Schema.Struct({
  outputType: DcpOutputType,
  queryModel: DcpQueryModel,
  sqlDialect: optional(DcpSqlDialect),
  sqlEngine: optional(DcpSqlEngine),
  transport: optional(
    Schema.Union(
      Schema.Struct({ kind: Schema.Literal("standard") }),
      Schema.Struct({ kind: Schema.Literal("custom_local"), policy: Schema.Literal("host_owned") }),
    ),
  ),
  schemaDiscovery: optional(
    Schema.Struct({
      supported: Schema.Boolean,
      requiresConnection: optional(Schema.Boolean),
      cacheableDurationSeconds: optional(PositiveInteger),
      supportsPartialDiscovery: optional(Schema.Boolean),
    }).annotations({ identifier: "DcpSourceCapabilitiesSchemaDiscovery" }),
  ),
  validation: optional(
    Schema.Struct({
      supportsSyntaxValidation: Schema.Boolean,
      supportsSemanticValidation: optional(Schema.Boolean),
      supportsDryRun: optional(Schema.Boolean),
      supportsExecutionPreview: optional(Schema.Boolean),
    }).annotations({ identifier: "DcpSourceCapabilitiesValidation" }),
  ),
  parameterization: optional(
    Schema.Struct({
      supported: Schema.Boolean,
      style: optional(DcpParameterStyle),
      supportsTypeHints: optional(Schema.Boolean),
      supportsPreparedStatements: optional(Schema.Boolean),
      supportsFilterPushdown: optional(Schema.Boolean),
      supportsLimitPushdown: optional(Schema.Boolean),
      supportsProjectionPushdown: optional(Schema.Boolean),
    }).annotations({ identifier: "DcpSourceCapabilitiesParameterization" }),
  ),
  cancellation: optional(
    Schema.Struct({
      supported: Schema.Boolean,
      gracefulShutdown: optional(Schema.Boolean),
      timeoutMs: optional(PositiveInteger),
    }).annotations({ identifier: "DcpSourceCapabilitiesCancellation" }),
  ),
  streaming: optional(
    Schema.Struct({
      supported: Schema.Boolean,
      chunkSize: optional(PositiveInteger),
      backpressureSupported: optional(Schema.Boolean),
    }).annotations({ identifier: "DcpSourceCapabilitiesStreaming" }),
  ),
  refresh: optional(
    Schema.Struct({
      unattendedPolicy: DcpUnattendedRefreshPolicy,
      minimumIntervalSeconds: optional(PositiveInteger),
    }).annotations({ identifier: "DcpSourceCapabilitiesRefresh" }),
  ),
  defaultTimeoutMs: optional(PositiveInteger),
  maxRowsPerExecution: optional(PositiveInteger),
  supportsIncrementalLoad: optional(Schema.Boolean),
  notes: optional(Schema.NonEmptyString),
})
  .annotations({ identifier: "DcpSourceCapabilities" })
  .pipe(
    Schema.filter(
      ({ queryModel, sqlDialect }) =>
        queryModel !== "sql" ||
        sqlDialect !== undefined ||
        "sqlDialect is required when queryModel is sql",
    ),
  )
  .annotations({ identifier: "DcpSourceCapabilities" });
export type DcpSourceCapabilities = typeof DcpSourceCapabilities.Type;

export const DcpSourceDefinition = Schema.Struct({
  sourceKey: Schema.NonEmptyString,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
  documentation: optional(DcpSourceDocumentation),
  /** The key of the connector's input schema for this source. */
  inputSchemaKey: Schema.NonEmptyString,
  schemaStrategy: DcpSchemaStrategy,
  cachePolicy: DcpCachePolicy,
  capabilities: optional(DcpSourceCapabilities),
})
  .annotations({ identifier: "DcpSourceDefinition" })
  .pipe(
    Schema.filter(
      ({ documentation, schemaStrategy }) =>
        documentation?.mode !== "declared_schema" ||
        schemaStrategy.type === "declared" ||
        "declared_schema documentation requires a declared schema strategy",
    ),
  )
  .annotations({ identifier: "DcpSourceDefinition" });
export type DcpSourceDefinition = typeof DcpSourceDefinition.Type;
