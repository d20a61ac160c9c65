/** Prepares a metric's configuration on the server before it is stored. */
import type { ReadonlyJSONValue } from "@rocicorp/zero";
import { Schema } from "effect";
import {
  LegacyMetricSaveConfig,
  WritableMetricConfigV2,
} from "../../shared/metrics/metric-config.ts";
import { metricQueryNodeSourceId } from "../../shared/metrics/metric-views.ts";
import type { MutatorContext, ServerTx } from "../../shared/mutator-environment.ts";
import { findById } from "../framework/statements.ts";
import { rejectForeignTargets } from "../guards/foreign-targets.ts";

/**
 * Returns the configuration in its stored form, and the connection of its source node. The
 * connection that the caller names is ignored.
 */
export async function resolveLegacyMetricSave(tx: ServerTx, ctx: MutatorContext, config: unknown) {
  const writable = WritableMetricConfigV2.safeParse(config);
  if (!writable.success) {
    throw new MetricLegacyConfigInvalidError({
      message: "Legacy metric save has an invalid authoring configuration",
    });
  }
  const content = LegacyMetricSaveConfig.parse(writable.data);
  const analyticalDatabaseConfigId = await resolveLegacyMetricDatabaseConfig(
    tx,
    ctx.orgId,
    content,
  );
  await rejectForeignTargets(tx, ctx, {
    nodes: [content.targetNodeId],
    datasets: [content.datasetId, ...(content.joinedDatasetIds ?? [])],
  });
  return { content: content as ReadonlyJSONValue, analyticalDatabaseConfigId };
}

export async function resolveLegacyMetricDatabaseConfig(
  tx: ServerTx,
  orgId: string,
  config: LegacyMetricSaveConfig,
): Promise<string> {
  const sourceNodeId = metricQueryNodeSourceId(config);
  if (!sourceNodeId) {
    throw new MetricLegacySourceResolutionError({
      message: "Legacy metric save is missing a source node",
      sourceNodeId: "",
    });
  }
  const connection = await findById<{ id: string }>(
    tx,
    `select c.id from nodes n
     join node_versions v on v.id = n.latest_version_id and v.organization_id = $2
     join analytical_database_configs c
       on c.id::text = v.spec ->> 'analyticalDatabaseConfigId' and c.organization_id = $2
     where n.id = $1 and n.organization_id = $2 and n.archived is not true
     limit 1`,
    [sourceNodeId, orgId],
  ).catch((cause: unknown) => {
    throw new MetricLegacySourceResolutionError({
      message: `Failed to resolve source node for legacy metric save: ${sourceNodeId}`,
      sourceNodeId,
      cause,
    });
  });
  if (!connection) {
    throw new MetricLegacySourceResolutionError({
      message: `Legacy metric source has no analytical database config: ${sourceNodeId}`,
      sourceNodeId,
    });
  }
  return connection.id;
}

export class MetricLegacyConfigInvalidError extends Schema.TaggedError<MetricLegacyConfigInvalidError>()(
  "MetricLegacyConfigInvalidError",
  { message: Schema.String },
) {}

export class MetricLegacySourceResolutionError extends Schema.TaggedError<MetricLegacySourceResolutionError>()(
  "MetricLegacySourceResolutionError",
  { message: Schema.String, sourceNodeId: Schema.String, cause: Schema.optional(Schema.Defect) },
) {}
