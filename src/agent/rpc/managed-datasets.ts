/** How agent SQL names managed datasets, and how fresh their snapshots are. */
import { Schema } from "effect";
import { nullable, optional, PositiveInt } from "./fields.ts";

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

/** With this a runtime says that it can work with addresses bound to snapshots. */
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

/** What the service saw of one snapshot when it was read; no promise for later. */
export const ManagedDatasetFreshness = Schema.Struct({
  status: Schema.Literal("fresh", "refreshing", "deferred", "failed", "unavailable"),
  /** When the source was last seen. */
  observationAt: nullable(Schema.String),
  freshnessMaxAgeSeconds: nullable(Schema.NonNegativeInt),
  snapshot: Schema.Struct({ id: Schema.UUID, version: PositiveInt }),
  /** The refresh at work. */
  jobId: optional(Schema.UUID),
  notBeforeAt: optional(nullable(Schema.String)),
  unavailableReason: optional(ManagedDatasetUnavailableReason),
});
export type ManagedDatasetFreshness = typeof ManagedDatasetFreshness.Type;
