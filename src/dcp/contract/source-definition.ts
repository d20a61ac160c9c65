/** What a connector says about each of its sources: documentation, schema, caching and abilities. */
import { Schema } from "effect";
import { PositiveInteger } from "./fields.ts";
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
  nullable: Schema.optional(Schema.Boolean),
  description: Schema.optional(Schema.NonEmptyString),
  displayFormat: Schema.optional(Schema.NonEmptyString),
}).annotations({ identifier: "DcpSchemaField" });
export type DcpSchemaField = typeof DcpSchemaField.Type;

export const DcpTabularSchema = Schema.Struct({
  fields: Schema.Array(DcpSchemaField),
  primaryKey: Schema.optional(Schema.Array(Schema.NonEmptyString)),
}).annotations({ identifier: "DcpTabularSchema" });
export type DcpTabularSchema = typeof DcpTabularSchema.Type;

/** `inferred` takes the schema from the rows; with `dynamic` only a run knows it. */
export const DcpSchemaStrategy = Schema.Union(
  Schema.Struct({ type: Schema.Literal("declared"), schema: DcpTabularSchema }),
  Schema.Struct({ type: Schema.Literal("inferred"), schema: Schema.optional(DcpTabularSchema) }),
  Schema.Struct({ type: Schema.Literal("dynamic") }),
).annotations({ identifier: "DcpSchemaStrategy" });
export type DcpSchemaStrategy = typeof DcpSchemaStrategy.Type;

export const DcpCachePolicy = Schema.Struct({
  defaultStrength: DcpFingerprintStrength,
  ttlSeconds: Schema.optional(PositiveInteger),
  cacheable: Schema.Boolean,
}).annotations({ identifier: "DcpCachePolicy" });
export type DcpCachePolicy = typeof DcpCachePolicy.Type;

const Dimension = Schema.Struct({
  name: Schema.NonEmptyString,
  description: Schema.NonEmptyString,
  sql: Schema.NonEmptyString,
  type: Schema.Literal("time", "string", "decimal", "boolean"),
  canSegment: Schema.optional(Schema.Boolean),
  grainRole: Schema.optional(
    Schema.Literal("day", "period_window_kind", "period_window_start", "period_window_end"),
  ),
});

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
  format: Schema.optional(Schema.NonEmptyString),
});

const Join = Schema.Struct({
  foreignSourceKey: Schema.NonEmptyString,
  description: Schema.NonEmptyString,
  localField: Schema.NonEmptyString,
  foreignField: Schema.NonEmptyString,
  relationship: Schema.Literal("one_to_one", "one_to_many", "many_to_one"),
  joinIntent: Schema.optional(Schema.Literal("restrictive", "enrichment")),
});

export const DcpSourceDocumentation = Schema.Struct({
  mode: Schema.Literal("source", "declared_schema"),
  revision: Schema.NonEmptyString,
  datasetDescription: Schema.NonEmptyString,
  references: Schema.Array(
    Schema.Struct({
      label: Schema.NonEmptyString,
      url: Schema.String.pipe(Schema.startsWith("https://")),
    }),
  ),
  dimensions: Schema.optional(Schema.Array(Dimension)),
  measures: Schema.optional(Schema.Array(Measure)),
  joins: Schema.optional(Schema.Array(Join)),
}).annotations({ identifier: "DcpSourceDocumentation" });
export type DcpSourceDocumentation = typeof DcpSourceDocumentation.Type;

export const DcpSourceCapabilities = Schema.Struct({
  outputType: DcpOutputType,
  queryModel: DcpQueryModel,
  sqlDialect: Schema.optional(DcpSqlDialect),
  sqlEngine: Schema.optional(DcpSqlEngine),
  transport: Schema.optional(
    Schema.Union(
      Schema.Struct({ kind: Schema.Literal("standard") }),
      Schema.Struct({ kind: Schema.Literal("custom_local"), policy: Schema.Literal("host_owned") }),
    ),
  ),
  schemaDiscovery: Schema.optional(
    Schema.Struct({
      supported: Schema.Boolean,
      requiresConnection: Schema.optional(Schema.Boolean),
      cacheableDurationSeconds: Schema.optional(PositiveInteger),
      supportsPartialDiscovery: Schema.optional(Schema.Boolean),
    }),
  ),
  validation: Schema.optional(
    Schema.Struct({
      supportsSyntaxValidation: Schema.Boolean,
      supportsSemanticValidation: Schema.optional(Schema.Boolean),
      supportsDryRun: Schema.optional(Schema.Boolean),
      supportsExecutionPreview: Schema.optional(Schema.Boolean),
    }),
  ),
  parameterization: Schema.optional(
    Schema.Struct({
      supported: Schema.Boolean,
      style: Schema.optional(DcpParameterStyle),
      supportsTypeHints: Schema.optional(Schema.Boolean),
      supportsPreparedStatements: Schema.optional(Schema.Boolean),
      supportsFilterPushdown: Schema.optional(Schema.Boolean),
      supportsLimitPushdown: Schema.optional(Schema.Boolean),
      supportsProjectionPushdown: Schema.optional(Schema.Boolean),
    }),
  ),
  cancellation: Schema.optional(
    Schema.Struct({
      supported: Schema.Boolean,
      gracefulShutdown: Schema.optional(Schema.Boolean),
      timeoutMs: Schema.optional(PositiveInteger),
    }),
  ),
  streaming: Schema.optional(
    Schema.Struct({
      supported: Schema.Boolean,
      chunkSize: Schema.optional(PositiveInteger),
      backpressureSupported: Schema.optional(Schema.Boolean),
    }),
  ),
  refresh: Schema.optional(
    Schema.Struct({
      unattendedPolicy: DcpUnattendedRefreshPolicy,
      minimumIntervalSeconds: Schema.optional(PositiveInteger),
    }),
  ),
  defaultTimeoutMs: Schema.optional(PositiveInteger),
  maxRowsPerExecution: Schema.optional(PositiveInteger),
  supportsIncrementalLoad: Schema.optional(Schema.Boolean),
  notes: Schema.optional(Schema.NonEmptyString),
})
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
  description: Schema.optional(Schema.NonEmptyString),
  documentation: Schema.optional(DcpSourceDocumentation),
  /** Names the connector's input schema that the source's input must satisfy. */
  inputSchemaKey: Schema.NonEmptyString,
  schemaStrategy: DcpSchemaStrategy,
  cachePolicy: DcpCachePolicy,
  capabilities: Schema.optional(DcpSourceCapabilities),
})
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
