/** Builds a plugin's sources into one self-contained module, and records what it was built from. */
import { join, relative } from "node:path";
import { Effect } from "effect";
import { errorMessage } from "../../../base/error-cause.ts";
import { nowIso } from "../now.ts";
import {
  listPluginFiles,
  canonicalPluginRoot,
  DcpPluginPathBoundaryError,
  findPluginPath,
  removePluginPath,
  resolvePluginTargetPath,
  writePluginFileAtomically,
} from "../plugin-files.ts";
import { BUILD_OUTPUT, REPORT, METAFILE, BUILD_RECORD, ENTRYPOINT } from "../plugin-layout.ts";
import {
  type BuildArtifactRecord,
  computeArtifactDigests,
  readSourceManifest,
} from "./artifact.ts";
import { copyOutputIntoDraft } from "./bundler-output.ts";
import { runPluginBundler } from "./bundler.ts";
import { copyDraftForBuild } from "./draft-copy.ts";
import {
  DcpPluginBuildError,
  DcpPluginBuildToolUnavailableError,
  DcpPluginEntrypointNotFoundError,
} from "./errors.ts";

/** The names that a plugin's source entrypoint can have. The first one that exists is used. */
export const SOURCE_ENTRYPOINTS = ["index.ts", "index.mts", "index.js", "index.mjs"] as const;

export const buildPluginArtifact = Effect.fn("dcp.buildPluginArtifact")(function* (options: {
  readonly pluginPath: string;
}) {
  const root = yield* canonicalPluginRoot(options.pluginPath);
  yield* readSourceManifest(root);
  const entryPoint = yield* resolveBuildEntrypoint(root);
  const outputFile = yield* resolvePluginTargetPath(root, ...ENTRYPOINT);
  const metafile = yield* resolvePluginTargetPath(root, ...METAFILE);
  const artifactMetadata = yield* resolvePluginTargetPath(root, ...BUILD_RECORD);
  // The validation report is about the previous build, so delete it even if the new build fails.
  yield* removePluginPath(root, ...REPORT);
  // Fails if there is a symlink among the old output. Otherwise all of that is deleted.
  yield* listPluginFiles(root, BUILD_OUTPUT, { optional: true });
  yield* removePluginPath(root, ...BUILD_OUTPUT);
  yield* removePluginPath(root, ...METAFILE);

  const { record, warnings } = yield* Effect.mapError(bundleDraft(root, entryPoint), (cause) =>
    cause instanceof DcpPluginBuildToolUnavailableError ||
    cause instanceof DcpPluginPathBoundaryError
      ? cause
      : new DcpPluginBuildError({
          message: `Failed to build DCP plugin: ${errorMessage(cause)}`,
          cause,
        }),
  );
  yield* writePluginFileAtomically({
    pluginRoot: root,
    relativeSegments: BUILD_RECORD,
    data: JSON.stringify(record, null, 2),
  });
  const { pluginId, pluginVersion, artifactVersion } = record;
  return {
    ok: true as const,
    pluginId,
    pluginVersion,
    artifactVersion,
    entryPoint,
    outputFile,
    metafile,
    artifactMetadata,
    warnings,
  };
});

/**
 * Builds a copy of the draft, because its author can change the draft during the build. So the
 * record describes exactly what the bundler has read.
 */
const bundleDraft = Effect.fnUntraced(function* (draft: string, entryPoint: string) {
  const copy = yield* copyDraftForBuild(draft);
  const warnings = yield* runPluginBundler({
    copy,
    entryPoint: join(copy.folder, relative(draft, entryPoint)),
  });
  const { pluginId, pluginVersion } = yield* readSourceManifest(copy.folder);
  const digests = yield* computeArtifactDigests(copy.folder);
  yield* copyOutputIntoDraft(copy);
  const record: BuildArtifactRecord = {
    version: "1.0.0",
    pluginId,
    pluginVersion,
    artifactVersion: digests.artifactVersion,
    builtAt: yield* nowIso,
    manifestSha256: digests.manifestSha256,
    sourceSha256: digests.sourceSha256,
    entrypointSha256: digests.entrypointSha256,
  };
  return { record, warnings };
}, Effect.scoped);

/**
 * Returns the path of the plugin's source entrypoint. Fails if the first one that exists is a
 * symlink.
 */
export const resolveBuildEntrypoint = Effect.fnUntraced(function* (root: string) {
  for (const name of SOURCE_ENTRYPOINTS) {
    const path = yield* findPluginPath(root, "src", name);
    if (path !== undefined) return path;
  }
  const checked = SOURCE_ENTRYPOINTS.map((name) => `${root}/src/${name}`).join(", ");
  return yield* new DcpPluginEntrypointNotFoundError({
    message: `DCP plugin source entrypoint not found. Checked: ${checked}`,
  });
});
