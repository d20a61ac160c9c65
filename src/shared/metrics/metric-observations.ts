/** Records of the time up to which the data of a metric's source or output was complete. */
import { z } from "zod";
import { MetricOutputMaturityRule } from "./metric-config.ts";
import {
  TIME_ZONE_MESSAGE,
  UTC_TIMESTAMP_MESSAGE,
  isCanonicalUtcTimestamp,
  isTimeZone,
} from "./metric-values.ts";

const instant = z.string().refine(isCanonicalUtcTimestamp, { message: UTC_TIMESTAMP_MESSAGE });
const timeZone = z.string().refine(isTimeZone, { message: TIME_ZONE_MESSAGE });

const observation = z.object({
  completeThrough: instant,
  /** Data up to this time does not change any more. */
  settledThrough: instant.optional(),
  observedAt: instant,
  timeZone: timeZone.optional(),
});

export const SourceCoverageObservation = observation
  .extend({
    basis: z.enum(["producer_watermark", "pipeline_interval", "explicit_query"]),
    strength: z.enum(["guaranteed", "declared", "inferred"]),
  })
  .refine(isInOrder, { message: "Source coverage cannot be observed before it completes" });
export type SourceCoverageObservation = z.infer<typeof SourceCoverageObservation>;

export const MetricOutputMaturityObservation = observation
  .extend({ rule: MetricOutputMaturityRule })
  .refine(isInOrder, { message: "Metric output maturity cannot exceed its observation" });
export type MetricOutputMaturityObservation = z.infer<typeof MetricOutputMaturityObservation>;

/**
 * A query, written by the user, that returns the time up to which the source's data is complete.
 */
export const ExplicitCoverageQuery = z.object({
  type: z.literal("explicit_query"),
  sql: z
    .string()
    .refine((sql) => sql.trim() !== "", { message: "Expected a non-empty coverage query" }),
  timeZone,
});
export type ExplicitCoverageQuery = z.infer<typeof ExplicitCoverageQuery>;

function isInOrder(times: z.infer<typeof observation>): boolean {
  const { completeThrough, settledThrough = completeThrough, observedAt } = times;
  const [settled, complete, observed] = [settledThrough, completeThrough, observedAt].map(
    Date.parse,
  ) as [number, number, number];
  // An invalid date becomes NaN, which passes here. The check of the field itself reports it.
  return !(settled > complete || complete > observed);
}
