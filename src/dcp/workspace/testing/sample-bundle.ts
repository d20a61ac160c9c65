/** A valid bundle of the sample plugin, as another desktop of the organisation would publish it. */
import { sha256Hex } from "../../../base/hashing.ts";
import type { OrgPluginBundleEnvelope } from "../../contract/org-plugin-bundle.ts";
import type { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import { bundleFileSetDigest } from "../org-bundle.ts";
import { sampleManifest } from "./sample-plugin.ts";
import { passingReport } from "./sample-report.ts";

export interface BundleChanges {
  readonly manifest?: Partial<DcpPluginManifest>;
  readonly module?: string;
  /** Replaces or adds files. The bundle's digests include these changes. */
  readonly files?: Readonly<Record<string, string>>;
}

export function sampleBundle(changes: BundleChanges = {}): OrgPluginBundleEnvelope {
  const module = changes.module ?? "export const connectors = [];";
  const sourceArtifactSha256 = sha256Hex(module);
  const provenance = { ...sampleManifest.provenance, sourceArtifactSha256 };
  const manifest: DcpPluginManifest = {
    ...sampleManifest,
    origin: "org_shared",
    lifecycleStatus: "published",
    trust: { ...sampleManifest.trust, tier: "org_admin_trusted" },
    provenance,
    ...changes.manifest,
  };
  const { pluginId, pluginVersion, label, origin } = manifest;
  const plugin = {
    pluginId,
    label,
    currentVersion: pluginVersion,
    status: manifest.lifecycleStatus,
    origin,
    createdAt: provenance.createdAt,
    updatedAt: provenance.createdAt,
    provenance,
    versions: [],
  };
  const validation = passingReport(manifest, {
    artifactVersion: "1",
    manifestSha256: "2",
    sourceSha256: "3",
    entrypointSha256: sourceArtifactSha256,
  });
  const contents: Record<string, string> = {
    "validation/current/report.json": JSON.stringify(validation),
    "build/dist/index.mjs": module,
    "manifest.json": JSON.stringify(manifest),
    "plugin.json": JSON.stringify(plugin),
    ...changes.files,
  };
  const files = Object.entries(contents).map(([path, text]) => ({
    path,
    sha256: sha256Hex(text),
    sizeBytes: Buffer.byteLength(text),
    contentBase64: Buffer.from(text).toString("base64"),
  }));
  const described = {
    sha256: bundleFileSetDigest(files),
    sizeBytes: files.reduce((sum, file) => sum + file.sizeBytes, 0),
    files: files.map(({ path, sha256: digest, sizeBytes }) => ({
      path,
      sha256: digest,
      sizeBytes,
    })),
  };
  const { reportId, status, validatedAt } = validation;
  return {
    version: "1.0.0",
    manifest,
    plugin,
    validation,
    metadata: {
      bundleVersion: "2.0.0",
      pluginId,
      pluginVersion,
      bundledAt: validatedAt,
      compressedBytes: 0,
      ...described,
      provenance: {
        version: pluginVersion,
        createdAt: provenance.createdAt,
        createdBy: provenance.createdBy,
        sourceArtifactSha256,
        validationReportSha256: sha256Hex(contents["validation/current/report.json"]!),
        changelog: "First version.",
        bundle: described,
      },
      validation: { reportId, status, validatedAt },
    },
    files,
  };
}
