/** Makes concurrent changes of a metric wait for each other. */
import { Schema } from "effect";
import { nextVersionTimestampMs } from "../../shared/metrics/metric-version-time.ts";
import type { MutatorContext, MutatorTx } from "../../shared/mutator-environment.ts";
import { findById } from "../framework/statements.ts";

/**
 * Locks the metric and returns the time for its change. On the server, this time is later than the
 * stored ones, even if clocks disagree. In a client, it is the caller's time.
 */
export async function lockMetricForUpdate(
  tx: MutatorTx,
  ctx: MutatorContext,
  { metricId, timestamp }: { readonly metricId: string; readonly timestamp: number },
  { includeLatestVersion = false } = {},
): Promise<number> {
  if (tx.location === "client") {
    return timestamp;
  }
  const metric = "metrics m where m.id = $1 and m.organization_id = $2";
  if (!(await findById(tx, `select 1 from ${metric} for update`, [metricId, ctx.orgId]))) {
    throw new MetricMutationTargetError({ message: `Metric ${metricId} not found`, metricId });
  }
  // Not part of the statement above, because only a statement that starts after the lock sees the
  // newest version.
  const times = await findById<{ metricMs: number; versionMs: number | null }>(
    tx,
    `select coalesce(extract(epoch from m.updated_at) * 1000, 0)::double precision as "metricMs",
       (select extract(epoch from max(v.created_at)) * 1000 from metric_versions v
        where $3 and v.metric_id = m.id and v.organization_id = $2)::double precision as "versionMs"
     from ${metric}`,
    [metricId, ctx.orgId, includeLatestVersion],
  );
  if (!times) {
    throw new MetricMutationTargetError({
      message: `Locked metric ${metricId} disappeared before timestamp allocation`,
      metricId,
    });
  }
  return nextVersionTimestampMs({
    nowMs: Date.now(),
    metricUpdatedAtMs: times.metricMs,
    latestVersionCreatedAtMs: times.versionMs ?? times.metricMs,
  });
}

export class MetricMutationTargetError extends Schema.TaggedError<MetricMutationTargetError>()(
  "MetricMutationTargetError",
  { message: Schema.String, metricId: Schema.String },
) {}
