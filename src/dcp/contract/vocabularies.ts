/** The fixed sets of values in the connector contract, such as trust tiers and field types. */
import { Schema } from "effect";

export const DcpTrustTier = Schema.Literal(
  "first_party",
  "local_user_trusted",
  "org_admin_trusted",
  "cloud_reviewed",
);
export type DcpTrustTier = typeof DcpTrustTier.Type;

export const DcpPluginOrigin = Schema.Literal(
  "first_party_bundled",
  "customer_local",
  "org_shared",
  "cloud_runnable",
);
export type DcpPluginOrigin = typeof DcpPluginOrigin.Type;

export const DcpProvenanceClass = Schema.Literal(
  "first_party_bundled",
  "locally_generated",
  "org_published",
  "cloud_runnable",
);
export type DcpProvenanceClass = typeof DcpProvenanceClass.Type;

export const DcpLifecycleStatus = Schema.Literal(
  "draft",
  "generated",
  "validated",
  "installed",
  "enabled",
  "disabled",
  "rolled_back",
  "published",
  "deprecated",
);
export type DcpLifecycleStatus = typeof DcpLifecycleStatus.Type;

export const DcpRunnerKind = Schema.Literal("desktop_local", "desktop_sandbox", "cloud_runner");
export type DcpRunnerKind = typeof DcpRunnerKind.Type;

export const DcpProvenanceCreator = Schema.Literal("human", "agent", "imported", "first_party");
export type DcpProvenanceCreator = typeof DcpProvenanceCreator.Type;

export const DcpSecretProvider = Schema.Literal(
  "desktop_secure_storage",
  "local_environment",
  "cloud_user_secret_store",
  "cloud_org_secret_store",
);
export type DcpSecretProvider = typeof DcpSecretProvider.Type;

export const DcpSecretVisibility = Schema.Literal("desktop_local_only", "cloud_user", "cloud_org");
export type DcpSecretVisibility = typeof DcpSecretVisibility.Type;

export const DcpSecretValuePolicy = Schema.Literal("handle_only", "runtime_injection");
export type DcpSecretValuePolicy = typeof DcpSecretValuePolicy.Type;

/**
 * How reliably a fingerprint identifies a result. `strong`: the content cannot change. `weak`: the
 * source can change, but reports a marker such as its last change. `ttl`: valid until it expires.
 * `none`: the result must not be reused.
 */
export const DcpFingerprintStrength = Schema.Literal("strong", "weak", "ttl", "none");
export type DcpFingerprintStrength = typeof DcpFingerprintStrength.Type;

export const DcpFieldType = Schema.Literal(
  "string",
  "number",
  "integer",
  "boolean",
  "date",
  "timestamp",
  "json",
  "unknown",
);
export type DcpFieldType = typeof DcpFieldType.Type;

export const DcpOutputType = Schema.Literal("tabular", "streaming", "single_value", "multi_table");
export type DcpOutputType = typeof DcpOutputType.Type;

export const DcpQueryModel = Schema.Literal("sql", "api", "mixed");
export type DcpQueryModel = typeof DcpQueryModel.Type;

export const DcpSqlDialect = Schema.Literal(
  "postgres",
  "snowflake",
  "trino",
  "redshift",
  "mssql",
  "bigquery",
  "databricks",
  "mysql",
  "sqlite",
  "duckdb",
  "clickhouse",
  "generic",
);
export type DcpSqlDialect = typeof DcpSqlDialect.Type;

/** The engines that the host's local SQL transport supports. */
export const DcpSqlEngine = Schema.Literal("trino", "redshift", "snowflake", "postgres", "mssql");
export type DcpSqlEngine = typeof DcpSqlEngine.Type;

export const DcpParameterStyle = Schema.Literal(
  "positional",
  "named",
  "dollar",
  "question_mark",
  "custom",
);
export type DcpParameterStyle = typeof DcpParameterStyle.Type;

export const DcpUnattendedRefreshPolicy = Schema.Literal(
  "allowed",
  "forbidden",
  "connection_dependent",
);
export type DcpUnattendedRefreshPolicy = typeof DcpUnattendedRefreshPolicy.Type;

/** A change to a tier with a higher rank gives a plugin more rights. */
export function trustTierRank(tier: DcpTrustTier): number {
  return TIERS_BY_RANK.indexOf(tier);
}

const TIERS_BY_RANK: readonly DcpTrustTier[] = [
  "local_user_trusted",
  "org_admin_trusted",
  "cloud_reviewed",
  "first_party",
];

export function resolveProvenanceClass(manifest: {
  readonly origin: DcpPluginOrigin;
}): DcpProvenanceClass {
  switch (manifest.origin) {
    case "first_party_bundled":
    case "cloud_runnable":
      return manifest.origin;
    case "org_shared":
      return "org_published";
    default:
      return "locally_generated";
  }
}
