/** Turns a plugin's folder of sources into one self-contained module and records what it was built from. */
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

/** In the order in which they are looked for. */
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
  // A new build voids the last validation, also when the build then fails.
  yield* removePluginPath(root, ...REPORT);
  // Links among the old output are refused, and nothing of it stays.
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

/** The record is of what the bundler read, whatever the draft's author writes meanwhile. */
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

/** Only a missing candidate makes room for the next one; a link, for instance, ends the search. */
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
