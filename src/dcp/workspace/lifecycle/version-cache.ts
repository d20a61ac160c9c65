/**
 * Stores installed versions for a rollback: versions that were drafted here as snapshots, and
 * versions of the organisation as bundles. They are verified again when they are read.
 */
import { Effect, Schema } from "effect";
import { sha256Hex } from "../../../base/hashing.ts";
import { OrgPluginBundleEnvelope } from "../../contract/org-plugin-bundle.ts";
import { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import { DcpValidationReport } from "../../contract/validation-report.ts";
import { withCause } from "../error-text.ts";
import { checkLocalInstallCeiling } from "../install-policy.ts";
import { verifyOrgPluginBundle } from "../org-bundle.ts";
import { readPluginTextFile } from "../plugin-files.ts";
import { writeWorkspaceJson } from "../workspace-json.ts";
import {
  WorkspaceFileParseError,
  WorkspaceFileReadError,
  WorkspaceFileWriteError,
} from "./errors.ts";

/**
 * The literal `version` identifies the format of this record, while `pluginVersion` is the
 * plugin's own version. A file with any other literal does not decode, so `readCached` reports it
 * as invalid.
 */
export const DcpLocalPluginSnapshot = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  pluginId: Schema.String,
  pluginVersion: Schema.String,
  label: Schema.String,
  entrypointSha256: Schema.String,
  /** The whole built module. */
  entrypointBase64: Schema.String,
  /** The draft's manifest, without the changes that an installation makes. */
  manifest: DcpPluginManifest,
  validation: DcpValidationReport,
}).annotations({ identifier: "DcpLocalPluginSnapshot" });
export type DcpLocalPluginSnapshot = typeof DcpLocalPluginSnapshot.Type;

/** Encodes the version, which can contain characters that are not allowed in a folder's name. */
function cacheFile(pluginId: string, version: string, file: string): string[] {
  // The base64url alphabet has only letters, digits, "-" and "_", so a version cannot add path
  // segments: "1.0.0" becomes the folder "MS4wLjA". The plugin ID is used as it is. A snapshot and
  // a bundle of the same version share the folder and differ in `file`.
  return ["versions", pluginId, Buffer.from(version).toString("base64url"), file];
}

/**
 * Writes below whatever `root` it is given. The installation in local-install.ts passes its
 * prepared folder here, not the workspace root.
 */
export function cacheLocalPluginSnapshot(
  root: string,
  plugin: {
    readonly pluginId: string;
    readonly label: string;
    readonly manifest: DcpPluginManifest;
    readonly validation: DcpValidationReport;
    readonly entrypoint: Uint8Array;
    readonly entrypointSha256: string;
  },
) {
  const { pluginId, label, manifest, validation, entrypoint, entrypointSha256 } = plugin;
  const { pluginVersion } = manifest;
  // The hash is stored as the caller gave it and is not compared with the bytes here. A mismatch
  // shows only when `loadLocalPluginSnapshot` reads the file.
  const snapshot: DcpLocalPluginSnapshot = {
    version: "1.0.0",
    pluginId,
    pluginVersion,
    label,
    entrypointSha256,
    entrypointBase64: Buffer.from(entrypoint).toString("base64"),
    manifest,
    validation: withoutTexts(validation),
  };
  const file = cacheFile(pluginId, pluginVersion, "local-snapshot.json");
  return Effect.mapError(
    writeWorkspaceJson(root, file, snapshot),
    withCause(WorkspaceFileWriteError, "Failed to cache local plugin snapshot"),
  );
}

export const loadLocalPluginSnapshot = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  version: string,
) {
  const name = `Cached local plugin version ${pluginId}@${version}`;
  const file = cacheFile(pluginId, version, "local-snapshot.json");
  const snapshot = yield* readCached(DcpLocalPluginSnapshot, root, file, name);
  const { manifest, validation } = snapshot;
  // The ID and the version are each stored twice, in the snapshot and in its manifest, and both
  // copies must match the request. The hash is computed again from the decoded bytes, so a changed
  // module is refused. The install ceiling is also checked again, so having been installed once is
  // not enough for a rollback.
  const isVerified =
    [snapshot.pluginId, manifest.pluginId].every((id) => id === pluginId) &&
    [snapshot.pluginVersion, manifest.pluginVersion].every((other) => other === version) &&
    sha256Hex(Buffer.from(snapshot.entrypointBase64, "base64")) === snapshot.entrypointSha256 &&
    validation.status === "passed" &&
    checkLocalInstallCeiling({ manifest, report: validation }).allowed;
  if (!isVerified) {
    return yield* new WorkspaceFileParseError({
      message: `${name} failed verification`,
      cause: "Snapshot identity, provenance, validation, or policy check failed",
    });
  }
  return snapshot;
});

export function cacheOrgPluginBundle(
  root: string,
  pluginId: string,
  bundle: OrgPluginBundleEnvelope,
) {
  // The version in the path comes from the bundle, but the plugin ID comes from the caller. If
  // they belong to different plugins, the file is written and `loadCachedOrgPluginBundle` refuses
  // it later.
  const file = cacheFile(pluginId, bundle.manifest.pluginVersion, "bundle.json");
  return Effect.mapError(
    writeWorkspaceJson(root, file, bundle),
    withCause(WorkspaceFileWriteError, "Failed to cache org plugin bundle"),
  );
}

export const loadCachedOrgPluginBundle = Effect.fnUntraced(function* (
  root: string,
  pluginId: string,
  version: string,
) {
  const name = `Cached org plugin version ${pluginId}@${version}`;
  const file = cacheFile(pluginId, version, "bundle.json");
  const cached = yield* readCached(OrgPluginBundleEnvelope, root, file, name);
  const unverified = (cause: unknown) =>
    new WorkspaceFileParseError({ message: `${name} failed provenance verification`, cause });
  // `verifyOrgPluginBundle` reports a bad bundle by throwing, so the call is wrapped to turn the
  // exception into a typed failure.
  const bundle = yield* Effect.try({
    try: () => verifyOrgPluginBundle(cached),
    catch: unverified,
  });
  const { manifest } = bundle;
  // A bundle can pass verification and still lie in the wrong folder. For example, a valid bundle
  // of 1.2.0 in the folder of 1.1.0 must not be returned to a caller that asked for 1.1.0.
  if (manifest.pluginId !== pluginId || manifest.pluginVersion !== version) {
    return yield* unverified(`It holds ${manifest.pluginId}@${manifest.pluginVersion}`);
  }
  return bundle;
});

/**
 * Keeps two kinds of failure apart: a read error if the text cannot be obtained, and a parse error
 * if it is not JSON or does not fit `record`. The original error is kept as `cause` in both.
 */
function readCached<A, I>(
  record: Schema.Schema<A, I>,
  root: string,
  file: readonly string[],
  name: string,
): Effect.Effect<A, WorkspaceFileReadError | WorkspaceFileParseError> {
  return readPluginTextFile(root, ...file).pipe(
    Effect.mapError(
      (cause) => new WorkspaceFileReadError({ message: `${name} was not found`, cause }),
    ),
    Effect.flatMap((text) =>
      Effect.mapError(
        Schema.decodeUnknown(Schema.parseJson(record))(text),
        (cause) => new WorkspaceFileParseError({ message: `${name} is invalid`, cause }),
      ),
    ),
  );
}

/** Keeps the result of each check, but not its message and details. */
function withoutTexts(report: DcpValidationReport): DcpValidationReport {
  // The overall status survives through the spread, and `loadLocalPluginSnapshot` depends on it.
  // The fields of a check are listed one by one, so a field that is added to checks is dropped
  // unless it is also named here.
  return {
    ...report,
    checks: report.checks.map(({ checkId, name, status }) => ({ checkId, name, status })),
    securityChecks: { ...report.securityChecks, issues: [] },
  };
}
