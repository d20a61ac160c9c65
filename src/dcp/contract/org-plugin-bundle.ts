/** The format in which an organisation's desktops share a published plugin version. */
import { Schema } from "effect";
import { DcpBundleMetadata } from "./bundle-metadata.ts";
import { NonNegativeInteger } from "./fields.ts";
import { DcpPluginManifest } from "./plugin-manifest.ts";
import { DcpValidationReport } from "./validation-report.ts";
import { DcpPluginMetadata } from "./workspace-records.ts";

export const OrgPluginBundleFile = Schema.Struct({
  path: Schema.NonEmptyString,
  sha256: Schema.NonEmptyString,
  sizeBytes: NonNegativeInteger,
  contentBase64: Schema.NonEmptyString,
}).annotations({ identifier: "OrgPluginBundleFile" });
export type OrgPluginBundleFile = typeof OrgPluginBundleFile.Type;

export const OrgPluginBundleEnvelope = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  manifest: DcpPluginManifest,
  plugin: DcpPluginMetadata,
  validation: DcpValidationReport,
  metadata: DcpBundleMetadata,
  files: Schema.Array(OrgPluginBundleFile),
}).annotations({ identifier: "OrgPluginBundleEnvelope" });
export type OrgPluginBundleEnvelope = typeof OrgPluginBundleEnvelope.Type;
