/**
 * Verifies the bundle of a plugin version that the organisation has published from another desktop.
 * Every file must have its stated size and digest, and all parts must describe the same published
 * and validated version. Works offline.
 */
import { isDeepStrictEqual } from "node:util";
import { Schema } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import { sha256Hex } from "../../base/hashing.ts";
import type { DcpBundleFileEntry } from "../contract/bundle-metadata.ts";
import { compareNames } from "../contract/canonical-json.ts";
import {
  isSafeDistributionPluginId,
  isSemanticVersion,
} from "../contract/distribution-identity.ts";
import {
  OrgPluginBundleEnvelope,
  type OrgPluginBundleFile,
} from "../contract/org-plugin-bundle.ts";
import { DcpPluginManifest } from "../contract/plugin-manifest.ts";
import { DcpValidationReport } from "../contract/validation-report.ts";
import { DcpPluginMetadata } from "../contract/workspace-records.ts";
import { checkLocalInstallCeiling } from "./install-policy.ts";
import { REPORT_PATH, ENTRYPOINT_PATH } from "./plugin-layout.ts";

export class DcpOrgPluginBundleInvalidError extends Schema.TaggedError<DcpOrgPluginBundleInvalidError>()(
  "DcpOrgPluginBundleInvalidError",
  { message: Schema.String },
) {}

const REQUIRED_FILES = [ENTRYPOINT_PATH, "manifest.json", "plugin.json", REPORT_PATH];
const MAX_BUNDLE_BYTES = 10_485_760;

/** Returns the decoded bundle, or throws an error that names the first broken rule. */
export function verifyOrgPluginBundle(value: unknown): OrgPluginBundleEnvelope {
  const bundle = decodeEnvelope(value);
  const paths = bundle.files.map((file) => file.path).toSorted();
  if (!isDeepStrictEqual(paths, REQUIRED_FILES)) {
    throw invalid(`Plugin bundle contains an unexpected file set: ${paths.join(", ")}.`);
  }
  const contents = new Map(bundle.files.map((file) => [file.path, bundleFileContent(file)]));
  const files = bundle.files.map(({ path, sha256, sizeBytes }) => ({ path, sha256, sizeBytes }));
  checkTotals(bundle, files);
  checkIdentity(bundle);
  checkEmbeddedRecords(bundle, contents);
  checkTrust(bundle);
  checkProvenance(bundle, files);
  return bundle;
}

/** Returns the content of a file in a bundle. Throws if its size or digest is wrong. */
export function bundleFileContent(file: OrgPluginBundleFile): Buffer {
  const content = Buffer.from(file.contentBase64, "base64");
  if (content.length !== file.sizeBytes) {
    throw invalid(`Bundle file ${file.path} has an invalid size.`);
  }
  if (sha256Hex(content) !== file.sha256) {
    throw invalid(`Bundle file ${file.path} failed SHA-256 verification.`);
  }
  return content;
}

export function bundleFileSetDigest(files: readonly DcpBundleFileEntry[]): string {
  const lines = files
    .toSorted((a, b) => compareNames(a.path, b.path))
    .map((file) => `${file.path}\0${file.sha256}\0${file.sizeBytes}\n`);
  return sha256Hex(lines.join(""));
}

function invalid(message: string): DcpOrgPluginBundleInvalidError {
  return new DcpOrgPluginBundleInvalidError({ message });
}

function decodeEnvelope(value: unknown): OrgPluginBundleEnvelope {
  try {
    return Schema.decodeUnknownSync(OrgPluginBundleEnvelope)(value);
  } catch (error) {
    throw invalid(`Plugin bundle schema is invalid: ${errorMessage(error)}`);
  }
}

function checkTotals(
  { metadata }: OrgPluginBundleEnvelope,
  files: readonly DcpBundleFileEntry[],
): void {
  const sizeBytes = files.reduce((sum, file) => sum + file.sizeBytes, 0);
  if (sizeBytes > MAX_BUNDLE_BYTES) {
    throw invalid(`Plugin bundle exceeds the ${MAX_BUNDLE_BYTES}-byte limit.`);
  }
  const digest = bundleFileSetDigest(files);
  const descriptions = [metadata, metadata.provenance.bundle];
  if (descriptions.some((stated) => stated.sha256 !== digest || stated.sizeBytes !== sizeBytes)) {
    throw invalid("Plugin bundle metadata digest or size is invalid.");
  }
  if (descriptions.some((stated) => !isDeepStrictEqual(stated.files, files))) {
    throw invalid("Plugin bundle file provenance does not match its files.");
  }
}

function checkIdentity({ manifest, plugin, validation, metadata }: OrgPluginBundleEnvelope): void {
  const { pluginId, pluginVersion } = manifest;
  if (!isSafeDistributionPluginId(pluginId)) {
    throw invalid(`Plugin ID is unsafe for cross-desktop distribution: ${pluginId}.`);
  }
  if (!isSemanticVersion(pluginVersion)) {
    throw invalid(`Plugin version is not a valid semantic version: ${pluginVersion}.`);
  }
  const ids = [plugin.pluginId, validation.pluginId, metadata.pluginId];
  const versions = [
    plugin.currentVersion,
    validation.pluginVersion,
    metadata.pluginVersion,
    metadata.provenance.version,
  ];
  if (ids.some((id) => id !== pluginId) || versions.some((other) => other !== pluginVersion)) {
    throw invalid("Plugin bundle identities or versions do not match.");
  }
  if (
    manifest.lifecycleStatus !== "published" ||
    validation.status !== "passed" ||
    metadata.validation.status !== "passed"
  ) {
    throw invalid("Plugin bundle is not a published, validated version.");
  }
}

function checkEmbeddedRecords(
  bundle: OrgPluginBundleEnvelope,
  contents: ReadonlyMap<string, Buffer>,
): void {
  const read = <A, I>(record: Schema.Schema<A, I>, path: string): A => {
    try {
      const text = contents.get(path)!.toString("utf8");
      return Schema.decodeUnknownSync(Schema.parseJson(record))(text);
    } catch (error) {
      throw invalid(`Plugin bundle metadata file is invalid: ${errorMessage(error)}`);
    }
  };
  const embedded = {
    manifest: read(DcpPluginManifest, "manifest.json"),
    plugin: read(DcpPluginMetadata, "plugin.json"),
    validation: read(DcpValidationReport, REPORT_PATH),
  };
  const { manifest, plugin, validation } = bundle;
  if (!isDeepStrictEqual(embedded, { manifest, plugin, validation })) {
    throw invalid("Plugin bundle metadata files do not match the verified envelope.");
  }
}

function checkTrust({ manifest, validation }: OrgPluginBundleEnvelope): void {
  const [origin, tier] =
    manifest.provenance.createdBy === "first_party"
      ? ["first_party_bundled", "first_party"]
      : ["org_shared", "org_admin_trusted"];
  if (manifest.origin !== origin || manifest.trust.tier !== tier) {
    throw invalid("Plugin trust tier or origin does not match its provenance.");
  }
  const ceiling = checkLocalInstallCeiling({ manifest, report: validation });
  if (!ceiling.allowed) {
    const reasons = ceiling.reasons.map(({ message }) => message).join(" ");
    throw invalid(`Plugin permissions exceed the cross-desktop installation ceiling: ${reasons}`);
  }
}

function checkProvenance(
  { manifest, metadata, validation }: OrgPluginBundleEnvelope,
  files: readonly DcpBundleFileEntry[],
): void {
  const digestOf = (path: string) => files.find((file) => file.path === path)!.sha256;
  const named = [
    manifest.provenance.sourceArtifactSha256,
    metadata.provenance.sourceArtifactSha256,
    validation.artifact?.entrypointSha256,
  ];
  if (named.some((digest) => digest !== digestOf(ENTRYPOINT_PATH))) {
    throw invalid("Plugin entrypoint provenance verification failed.");
  }
  if (metadata.provenance.validationReportSha256 !== digestOf(REPORT_PATH)) {
    throw invalid("Plugin validation report provenance verification failed.");
  }
}
