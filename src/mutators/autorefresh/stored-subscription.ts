/*
 * Reads the stored schedule of a subscription on the server, so that an update can work out the
 * next due time from it. The row also carries the target columns, which are resolved to one target
 * and checked for access before any of the schedule is returned. Mode and config are decoded on
 * the way out.
 */
import { Schema } from "effect";
import type { MutatorContext, MutatorTx } from "../../shared/mutator-environment.ts";
import { decodeScheduleConfig } from "../../shared/refresh-schedule.ts";
import { findById } from "../framework/statements.ts";
import {
  AutorefreshSubscriptionAccessError,
  requireAutorefreshTargetAccess,
} from "../guards/autorefresh.ts";
import { type StoredSchedule, TriggerMode } from "./schedule.ts";
import { type TargetColumns, resolvePersistedAutorefreshTarget } from "./target.ts";

/**
 * Returns the schedule of a subscription, or undefined in a client. Fails unless the user has
 * access to the subscription's target.
 */
export async function loadAutorefreshSubscription(
  tx: MutatorTx,
  ctx: MutatorContext,
  id: string,
): Promise<StoredSchedule | undefined> {
  // With undefined, `scheduleForUpdate` leaves `nextDueAt` undefined as well, so a client does not
  // guess a due time.
  if (tx.location === "client") {
    return undefined;
  }
  const row = await findById<
    TargetColumns & {
      triggerMode: unknown;
      intervalSeconds: number | null;
      scheduleConfig: unknown;
      hasNextDueAt: boolean;
    }
  >(
    tx,
    `select target_kind as "targetKind", target_id as "targetId", report_id as "reportId",
       flow_id as "flowId", artifact_id as "artifactId", trigger_mode as "triggerMode",
       interval_seconds as "intervalSeconds", schedule_config as "scheduleConfig",
       next_due_at is not null as "hasNextDueAt"
     from autorefresh_subscriptions where id = $1 and organization_id = $2`,
    [id, ctx.orgId],
  );
  // An unknown id and an id of another organization give the same error, so the answer does not
  // tell them apart.
  if (!row) {
    throw new AutorefreshSubscriptionAccessError({
      message: `Autorefresh subscription ${id}: insufficient access`,
      authorizationDenied: true,
    });
  }
  // Resolving throws if the stored columns name no valid target, so the access check receives a
  // complete one.
  await requireAutorefreshTargetAccess(tx, ctx, resolvePersistedAutorefreshTarget(row));
  // A stored mode outside the three literals becomes null, which `nextDueAtForUpdate` then treats
  // as "both".
  return {
    triggerMode: Schema.is(TriggerMode)(row.triggerMode) ? row.triggerMode : null,
    intervalSeconds: row.intervalSeconds,
    scheduleConfig: decodeScheduleConfig(row.scheduleConfig),
    hasNextDueAt: row.hasNextDueAt,
  };
}
