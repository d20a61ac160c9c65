/**
 * Records about the secrets of connector plugins, which are stored on this computer. The page can
 * send a secret's value, but never gets it back.
 */
import { Schema } from "effect";
import {
  NonEmptyString,
  NonNegativeInt,
  OptionalText,
  OptionalTextList,
  TextList,
} from "./fields.ts";

export const DcpSecretHostApprovalSchema = Schema.Struct({
  host: NonEmptyString,
  approvedAt: NonNegativeInt,
  approvedBy: NonEmptyString,
});

export const DcpLocalSecretSummarySchema = Schema.Struct({
  handle: NonEmptyString,
  label: NonEmptyString,
  pluginId: OptionalText,
  secretKey: OptionalText,
  connectionKind: OptionalText,
  scopes: TextList,
  hostApprovals: Schema.Array(DcpSecretHostApprovalSchema),
  updatedAt: NonNegativeInt,
  createdAt: NonNegativeInt,
});

export const DcpLocalSecretUpsertInputSchema = Schema.Struct({
  handle: OptionalText,
  label: NonEmptyString,
  value: NonEmptyString,
  pluginId: OptionalText,
  secretKey: OptionalText,
  connectionKind: OptionalText,
  scopes: OptionalTextList,
});

export const DcpSecretHostApprovalSetInputSchema = Schema.Struct({
  handle: NonEmptyString,
  host: NonEmptyString,
  approved: Schema.Boolean,
});

export const DcpLocalSecretRemoveInputSchema = Schema.Struct({ handle: NonEmptyString });
