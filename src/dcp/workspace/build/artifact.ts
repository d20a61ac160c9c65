/**
 * Identifies a build by digests of the manifest, the sources and the built module. Every build
 * stores them in a record. Validation and installation compare this record with the files, to find
 * out whether these have changed since.
 */
import { createHash } from "node:crypto";
import { Effect, Schema } from "effect";
import { sha256Hex } from "../../../base/hashing.ts";
import { DcpPluginManifest } from "../../contract/plugin-manifest.ts";
import { listPluginFiles, readPluginFile, readPluginTextFile } from "../plugin-files.ts";
import { BUILD_RECORD, ENTRYPOINT } from "../plugin-layout.ts";
import { hashWorkspaceFile } from "../workspace-json.ts";

export interface ArtifactDigests {
  readonly manifestSha256: string;
  readonly sourceSha256: string;
  readonly entrypointSha256: string;
  readonly artifactVersion: string;
}

/** The content of `build/artifact.json`. */
export const BuildArtifactRecord = Schema.Struct({
  version: Schema.Literal("1.0.0"),
  pluginId: Schema.NonEmptyString,
  pluginVersion: Schema.NonEmptyString,
  artifactVersion: Schema.NonEmptyString,
  builtAt: Schema.NonEmptyString,
  manifestSha256: Schema.NonEmptyString,
  sourceSha256: Schema.NonEmptyString,
  entrypointSha256: Schema.NonEmptyString,
}).annotations({ identifier: "BuildArtifactRecord" });
export type BuildArtifactRecord = typeof BuildArtifactRecord.Type;

/** Reads the manifest that the plugin's author has written. */
export function readSourceManifest(pluginPath: string) {
  return Effect.flatMap(
    readPluginTextFile(pluginPath, "manifest.json"),
    Schema.decodeUnknown(Schema.parseJson(DcpPluginManifest)),
  );
}

export function readBuildArtifactRecord(pluginPath: string) {
  return Effect.flatMap(
    readPluginTextFile(pluginPath, ...BUILD_RECORD),
    Schema.decodeUnknown(Schema.parseJson(BuildArtifactRecord)),
  );
}

/** Computes the digests of the files as they are now. Fails if there is no built module. */
export const computeArtifactDigests = Effect.fn("dcp.computeArtifactDigests")(function* (
  pluginPath: string,
  /** Set if the caller has already read all sources. */
  knownSourceSha256?: string,
) {
  const manifestSha256 = yield* hashWorkspaceFile(pluginPath, "manifest.json");
  const sourceSha256 = knownSourceSha256 ?? (yield* readPluginSources(pluginPath));
  const entrypointSha256 = yield* hashWorkspaceFile(pluginPath, ...ENTRYPOINT);
  const artifactVersion = sha256Hex(manifestSha256 + sourceSha256 + entrypointSha256);
  return { manifestSha256, sourceSha256, entrypointSha256, artifactVersion };
});

/**
 * Calls `look` for each source and each recording. Returns a digest of their names and contents.
 */
export const readPluginSources = Effect.fnUntraced(function* (
  pluginPath: string,
  look?: (path: string, text: string) => void,
) {
  const hash = createHash("sha256");
  for (const tree of [["src"], ["tests", "fixtures"]]) {
    for (const { relativeSegments } of yield* listPluginFiles(pluginPath, tree, {
      optional: true,
    })) {
      const path = relativeSegments.join("/");
      const data = yield* readPluginFile(pluginPath, ...relativeSegments);
      hash.update(`${path}\0`).update(data).update("\0");
      look?.(path, data.toString());
    }
  }
  return hash.digest("hex");
});

export function hasSameDigests(a: ArtifactDigests, b: ArtifactDigests): boolean {
  return (
    a.artifactVersion === b.artifactVersion &&
    a.manifestSha256 === b.manifestSha256 &&
    a.sourceSha256 === b.sourceSha256 &&
    a.entrypointSha256 === b.entrypointSha256
  );
}
