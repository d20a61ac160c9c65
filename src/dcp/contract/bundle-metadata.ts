/** Describes an organisation's bundle of a plugin version: its files, origin and validation. */
import { Schema } from "effect";
import { IsoTimestamp, NonNegativeInteger, optional } from "./fields.ts";
import { DcpValidationStatus } from "./validation-report.ts";
import { DcpProvenanceCreator } from "./vocabularies.ts";

export const DcpBundleFileEntry = Schema.Struct({
  path: Schema.NonEmptyString,
  sha256: Schema.NonEmptyString,
  sizeBytes: NonNegativeInteger,
}).annotations({ identifier: "DcpBundleFileEntry" });
export type DcpBundleFileEntry = typeof DcpBundleFileEntry.Type;

export const DcpBundleProvenance = Schema.Struct({
  version: Schema.NonEmptyString,
  createdAt: IsoTimestamp,
  createdBy: DcpProvenanceCreator,
  sourceArtifactSha256: Schema.NonEmptyString,
  generatedFromPromptSha256: optional(Schema.NonEmptyString),
  validationReportSha256: optional(Schema.NonEmptyString),
  parentPluginVersion: optional(Schema.NonEmptyString),
  changelog: Schema.NonEmptyString,
  git: optional(
    Schema.Struct({
      commit: Schema.NonEmptyString,
      branch: Schema.NonEmptyString,
      remote: optional(Schema.NonEmptyString),
      author: optional(Schema.NonEmptyString),
      message: optional(Schema.NonEmptyString),
    }),
  ),
  bundle: Schema.Struct({
    sha256: Schema.NonEmptyString,
    sizeBytes: NonNegativeInteger,
    files: Schema.Array(DcpBundleFileEntry),
  }),
}).annotations({ identifier: "DcpBundleProvenance" });
export type DcpBundleProvenance = typeof DcpBundleProvenance.Type;

export const DcpBundleMetadata = Schema.Struct({
  bundleVersion: Schema.Literal("2.0.0"),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  bundledAt: IsoTimestamp,
  sha256: Schema.NonEmptyString,
  sizeBytes: NonNegativeInteger,
  compressedBytes: NonNegativeInteger,
  files: Schema.Array(DcpBundleFileEntry),
  provenance: DcpBundleProvenance,
  validation: Schema.Struct({
    reportId: Schema.NonEmptyString,
    status: DcpValidationStatus,
    validatedAt: IsoTimestamp,
  }),
}).annotations({ identifier: "DcpBundleMetadata" });
export type DcpBundleMetadata = typeof DcpBundleMetadata.Type;
