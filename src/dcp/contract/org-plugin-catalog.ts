/** Records of an organisation's catalogue of published plugins: versions, entries and downloads. */
import { Schema } from "effect";
import { DcpBundleMetadata } from "./bundle-metadata.ts";
import { isSafeDistributionPluginId, isSemanticVersion } from "./distribution-identity.ts";
import { IsoTimestamp, NonNegativeInteger, optional } from "./fields.ts";
import { DcpOrgReviewStatus } from "./org-approval.ts";
import { OrgPluginBundleEnvelope } from "./org-plugin-bundle.ts";
import { DcpPluginPermissions } from "./permissions.ts";
import { DcpSourceDefinition } from "./source-definition.ts";
import { DcpValidationStatus } from "./validation-report.ts";

const SafePluginId = Schema.String.pipe(Schema.filter(isSafeDistributionPluginId)).annotations({
  identifier: "SafePluginId",
});
const SemanticVersion = Schema.String.pipe(Schema.filter(isSemanticVersion)).annotations({
  identifier: "SemanticVersion",
});

const named = {
  pluginId: SafePluginId,
  label: Schema.NonEmptyString,
  description: optional(Schema.NonEmptyString),
};

const judged = {
  publisherId: Schema.NonEmptyString,
  provenanceClass: Schema.Literal("generated", "first_party"),
  validationStatus: DcpValidationStatus,
  permissions: DcpPluginPermissions,
  capabilities: Schema.Array(DcpSourceDefinition),
};

const MaybeTimestamp = Schema.NullOr(IsoTimestamp);
const used = {
  installCount: NonNegativeInteger,
  cloudReviewStatus: optional(DcpOrgReviewStatus),
  reviewedAt: optional(MaybeTimestamp),
  disabledAt: optional(MaybeTimestamp),
  deprecatedAt: MaybeTimestamp,
  publishedAt: IsoTimestamp,
};

export const OrgPluginCatalogVersion = Schema.Struct({
  ...named,
  version: SemanticVersion,
  ...judged,
  bundleMetadata: DcpBundleMetadata,
  ...used,
}).annotations({ identifier: "OrgPluginCatalogVersion" });
export type OrgPluginCatalogVersion = typeof OrgPluginCatalogVersion.Type;

export const OrgPluginCatalogEntry = Schema.Struct({
  ...named,
  currentVersion: SemanticVersion,
  lifecycleStatus: Schema.Literal("published", "deprecated"),
  ...judged,
  ...used,
}).annotations({ identifier: "OrgPluginCatalogEntry" });
export type OrgPluginCatalogEntry = typeof OrgPluginCatalogEntry.Type;

export const OrgPluginCatalogDownload = Schema.Struct({
  plugin: OrgPluginCatalogVersion,
  bundle: OrgPluginBundleEnvelope,
}).annotations({ identifier: "OrgPluginCatalogDownload" });
export type OrgPluginCatalogDownload = typeof OrgPluginCatalogDownload.Type;

/** The error for a plugin version that cannot be published. */
export class DcpOrgPluginPublishValidationError extends Schema.TaggedError<DcpOrgPluginPublishValidationError>()(
  "DcpOrgPluginPublishValidationError",
  { message: Schema.String },
) {}
