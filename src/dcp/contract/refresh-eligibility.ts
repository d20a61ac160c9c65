/** The decision whether a source may be refreshed, manually or unattended. */
import { Schema } from "effect";
import { PositiveInteger, optional } from "./fields.ts";

const about = {
  minimumIntervalSeconds: optional(PositiveInteger),
  connectorId: optional(Schema.NonEmptyString),
  sourceKey: optional(Schema.NonEmptyString),
};

export const DcpRefreshEligibility = Schema.Union(
  Schema.Struct({
    allowed: Schema.Literal(true),
    trigger: Schema.Literal("manual"),
    unattended: Schema.Literal(false),
    reasonCode: Schema.Literal("ManualTriggerAllowed"),
    ...about,
  }),
  Schema.Struct({
    allowed: Schema.Literal(true),
    trigger: Schema.Literal("scheduled", "api"),
    unattended: Schema.Literal(true),
    reasonCode: Schema.Literal("Allowed"),
    ...about,
  }),
  Schema.Struct({
    allowed: Schema.Literal(false),
    trigger: Schema.Literal("scheduled", "api"),
    unattended: Schema.Literal(true),
    reasonCode: Schema.Literal(
      "UnattendedRefreshUnsupported",
      "ConnectionAuthModeIneligible",
      "ConnectionUnavailable",
      "SourceMetadataUnavailable",
      "CadenceBelowMinimum",
    ),
    ...about,
  }),
).annotations({ identifier: "DcpRefreshEligibility" });
export type DcpRefreshEligibility = typeof DcpRefreshEligibility.Type;
