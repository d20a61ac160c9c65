/** The state of an application update, as the window gets it. */
import { Schema } from "effect";
import { NonEmptyString, TextOrNull } from "./fields.ts";

export const DesktopUpdateSourceSchema = Schema.Literal("manual", "automatic");
export const DesktopUpdateInstallPlanSchema = Schema.Literal("prompt", "on-quit");
export const DesktopUpdateInstallTriggerSchema = Schema.Literal("immediate", "app-quit");
export const DesktopUpdateRetryActionSchema = Schema.Literal("check", "download", "install");

export const DesktopUpdateStateSchema = Schema.Union(
  Schema.Struct({ status: Schema.Literal("idle"), checkedAt: Schema.NullOr(Schema.Number) }),
  Schema.Struct({
    status: Schema.Literal("checking"),
    source: DesktopUpdateSourceSchema,
    startedAt: Schema.Number,
  }),
  Schema.Struct({
    status: Schema.Literal("available"),
    version: NonEmptyString,
    source: DesktopUpdateSourceSchema,
  }),
  Schema.Struct({
    status: Schema.Literal("downloading"),
    version: NonEmptyString,
    source: DesktopUpdateSourceSchema,
    progressPercent: Schema.NullOr(Schema.Number),
    preparingAt: Schema.optional(Schema.Number),
  }),
  Schema.Struct({
    status: Schema.Literal("downloaded"),
    version: NonEmptyString,
    source: DesktopUpdateSourceSchema,
    downloadedAt: Schema.Number,
    installPlan: Schema.optional(DesktopUpdateInstallPlanSchema),
  }),
  Schema.Struct({
    status: Schema.Literal("installing"),
    version: NonEmptyString,
    source: DesktopUpdateSourceSchema,
    installTrigger: Schema.optional(DesktopUpdateInstallTriggerSchema),
  }),
  Schema.Struct({
    status: Schema.Literal("error"),
    message: NonEmptyString,
    retryAction: DesktopUpdateRetryActionSchema,
    version: TextOrNull,
    source: Schema.NullOr(DesktopUpdateSourceSchema),
  }),
);
export type DesktopUpdateState = typeof DesktopUpdateStateSchema.Type;

export const IDLE_UPDATE_STATE: DesktopUpdateState = { status: "idle", checkedAt: null };
