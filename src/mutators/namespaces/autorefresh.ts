/**
 * Mutators of subscriptions to automatic refreshes. A subscription never changes its target, and
 * its row is never removed.
 */
import { Schema } from "effect";
import { ScheduleConfigSchema } from "../../shared/refresh-schedule.ts";
import { TriggerMode, scheduleForInsert, scheduleForUpdate } from "../autorefresh/schedule.ts";
import { loadAutorefreshSubscription } from "../autorefresh/stored-subscription.ts";
import {
  TargetKind,
  legacyTargetColumns,
  resolveAutorefreshTargetArgs,
} from "../autorefresh/target.ts";
import { defineMutator } from "../framework/define-mutator.ts";
import {
  optionalNumber,
  optionalOneOf,
  optionalText,
  text,
  timestamp,
} from "../framework/fields.ts";
import { requireAutorefreshTargetAccess } from "../guards/autorefresh.ts";

const DEFAULT_DEP_TIMEOUT_SECONDS = 7200;
const DEFAULT_MIN_INTERVAL_SECONDS = 300;

export const autorefresh = {
  upsertSubscription: defineMutator(
    Schema.Struct({
      subscriptionId: optionalText,
      targetKind: Schema.optional(TargetKind),
      targetId: optionalText,
      reportId: optionalText,
      flowId: optionalText,
      artifactId: optionalText,
      triggerMode: Schema.optional(TriggerMode),
      artifactRefreshMode: optionalOneOf("data_only", "data_and_narrative"),
      intervalSeconds: Schema.optional(Schema.NullOr(Schema.Number)),
      scheduleConfig: Schema.optional(Schema.NullOr(ScheduleConfigSchema)),
      depTimeoutSeconds: optionalNumber,
      minIntervalSeconds: optionalNumber,
      timestamp,
    }),
    async ({ tx, args, ctx }) => {
      const {
        subscriptionId: id,
        artifactRefreshMode,
        depTimeoutSeconds,
        minIntervalSeconds,
      } = args;
      const target = resolveAutorefreshTargetArgs(args);
      if (id) {
        await tx.mutate.autorefreshSubscriptions.update({
          id,
          ...scheduleForUpdate(args, await loadAutorefreshSubscription(tx, ctx, id)),
          artifactRefreshMode,
          depTimeoutSeconds,
          minIntervalSeconds,
          updatedAt: args.timestamp,
        });
        return;
      }
      await requireAutorefreshTargetAccess(tx, ctx, target);
      await tx.mutate.autorefreshSubscriptions.insert({
        id: crypto.randomUUID(),
        organizationId: ctx.orgId,
        ...target,
        ...legacyTargetColumns(target),
        ...scheduleForInsert(args),
        artifactRefreshMode: artifactRefreshMode ?? "data_only",
        depTimeoutSeconds: depTimeoutSeconds ?? DEFAULT_DEP_TIMEOUT_SECONDS,
        minIntervalSeconds: minIntervalSeconds ?? DEFAULT_MIN_INTERVAL_SECONDS,
        createdAt: args.timestamp,
        updatedAt: args.timestamp,
      });
    },
  ),

  /** Keeps the row, but without a schedule. A new schedule can be set later. */
  deleteSubscription: defineMutator(
    Schema.Struct({ subscriptionId: text, targetKind: TargetKind, timestamp }),
    async ({ tx, args, ctx }) => {
      await loadAutorefreshSubscription(tx, ctx, args.subscriptionId);
      await tx.mutate.autorefreshSubscriptions.update({
        id: args.subscriptionId,
        triggerMode: "interval",
        scheduleConfig: null,
        intervalSeconds: null,
        nextDueAt: null,
        pausedAt: null,
        failureBaselineAt: args.timestamp,
        updatedAt: args.timestamp,
      });
    },
  ),
};
