/**
 * Records of managed datasets, whose data the cloud refreshes and keeps in snapshots. They say how
 * an agent's SQL names a managed dataset, how it is produced, and how fresh its snapshot is.
 */
import { Schema } from "effect";
import { AnyJson, list, nullable, optional, PositiveInt } from "./fields.ts";

/** The two-part name under which agent SQL may address a managed dataset. */
export const ManagedSqlAddress = Schema.Struct({
  connection: Schema.String,
  dataset: Schema.String,
});
export type ManagedSqlAddress = typeof ManagedSqlAddress.Type;

export const ManagedDatasetLookup = Schema.Union(
  Schema.Struct({ kind: Schema.Literal("dataset"), datasetId: Schema.UUID }),
  Schema.Struct({
    kind: Schema.Literal("address"),
    connection: Schema.String,
    dataset: Schema.String,
  }),
);
export type ManagedDatasetLookup = typeof ManagedDatasetLookup.Type;

/** A runtime sends this value if it supports addresses that are bound to snapshots. */
export const ManagedSqlRuntimeCapability = Schema.Literal("managed_sql_address_binding_v1");
export type ManagedSqlRuntimeCapability = typeof ManagedSqlRuntimeCapability.Type;

export const ManagedDatasetUnavailableReason = Schema.Literal(
  "flag_disabled",
  "flag_evaluation_failed",
  "subscription_missing",
  "subscription_agent_refresh_disabled",
  "subscription_freshness_unset",
  "subscription_paused",
  "admission_bad_request",
  "admission_forbidden",
  "admission_flag_evaluation_failed",
  "admission_off",
  "admission_shadow",
  "admission_no_job",
);
export type ManagedDatasetUnavailableReason = typeof ManagedDatasetUnavailableReason.Type;

/** How fresh a snapshot was when the cloud checked it. It may be stale by now. */
export const ManagedDatasetFreshness = Schema.Struct({
  status: Schema.Literal("fresh", "refreshing", "deferred", "failed", "unavailable"),
  /** When the source was last checked. */
  observationAt: nullable(Schema.String),
  freshnessMaxAgeSeconds: nullable(Schema.NonNegativeInt),
  snapshot: Schema.Struct({ id: Schema.UUID, version: PositiveInt }),
  /** The refresh that is running. */
  jobId: optional(Schema.UUID),
  notBeforeAt: optional(nullable(Schema.String)),
  unavailableReason: optional(ManagedDatasetUnavailableReason),
});
export type ManagedDatasetFreshness = typeof ManagedDatasetFreshness.Type;

export const ManagedDatasetSourceKind = Schema.Literal(
  "warehouse_sql",
  "dcp_connector",
  "dcp_plugin",
  "internal_system",
);
export type ManagedDatasetSourceKind = typeof ManagedDatasetSourceKind.Type;

/** How a dataset is produced. For a managed dataset, also its latest materialisation. */
export const DatasetSourceContext = Schema.Struct({
  datasetId: Schema.String,
  datasetName: Schema.String,
  columnSchema: list(AnyJson),
  source: Schema.Struct({
    connectorId: Schema.String,
    connectorVersion: Schema.String,
    sourceKey: Schema.String,
    runner: Schema.Literal("server", "desktop"),
    input: AnyJson,
    outputTableName: optional(Schema.String),
    sourceKind: optional(ManagedDatasetSourceKind),
  }),
  managedDataset: optional(
    Schema.Struct({
      id: Schema.String,
      sourceKind: ManagedDatasetSourceKind,
      currentMaterializationId: optional(Schema.String),
      sqlDefinition: optional(
        Schema.Struct({
          definitionNodeVersionId: Schema.UUID,
          sql: Schema.String,
          sqlHash: Schema.String,
        }),
      ),
      materialization: optional(
        Schema.Struct({
          id: Schema.String,
          materializationVersion: Schema.JsonNumber,
          nodeRunId: optional(Schema.String),
          storageUri: optional(Schema.String),
          rowCount: optional(Schema.JsonNumber),
          byteSize: optional(Schema.JsonNumber),
          schemaHash: optional(Schema.String),
        }),
      ),
      freshness: optional(ManagedDatasetFreshness),
    }),
  ),
});
export type DatasetSourceContext = typeof DatasetSourceContext.Type;
