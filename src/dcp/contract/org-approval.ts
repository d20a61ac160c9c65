/** An administrator's decision about a plugin version. */
import { Schema } from "effect";
import { DcpPluginPermissions } from "./permissions.ts";

export const DcpOrgReviewStatus = Schema.Literal("pending", "approved", "rejected");
export type DcpOrgReviewStatus = typeof DcpOrgReviewStatus.Type;

export const DcpOrgApproval = Schema.Struct({
  version: Schema.Literal("1"),
  organizationId: Schema.NonEmptyString,
  pluginVersionId: Schema.NonEmptyString,
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  bundleSha256: Schema.NonEmptyString,
  permissions: DcpPluginPermissions,
  reviewedBy: Schema.NonEmptyString,
  reviewedAt: Schema.NonEmptyString,
}).annotations({ identifier: "DcpOrgApproval" });
export type DcpOrgApproval = typeof DcpOrgApproval.Type;
