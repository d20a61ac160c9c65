/**
 * Finds the bundler's program, and other files that a build of a plugin needs. The released
 * application contains them. In development they come from `node_modules`.
 */
import { existsSync } from "node:fs";
import { access, constants } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { Effect } from "effect";
import { hasErrorCode } from "../../../base/error-cause.ts";
import { DcpPluginPathBoundaryError } from "../plugin-files.ts";
import { type AssetReader, EmbeddedAssets, realizeEmbeddedBuildAsset } from "./embedded-assets.ts";
import { DcpPluginBuildError, DcpPluginBuildToolUnavailableError } from "./errors.ts";

const ASSET_FOLDERS = [
  fileURLToPath(new URL("dcp-build-assets", import.meta.url)),
  "/opt/kelto-dcp-build-assets",
];

/** Returns a path that does not exist if no folder has the asset. */
export function buildAssetPath(name: string): string {
  const paths = ASSET_FOLDERS.map((folder) => join(folder, name));
  return paths.find((path) => existsSync(path)) ?? paths[0]!;
}

export const resolveBundlerExecutable = Effect.gen(function* () {
  const embedded = yield* EmbeddedAssets;
  if (embedded) return yield* realizeBundler(embedded);
  const executable = yield* Effect.try({
    try: findBundler,
    catch: (cause) =>
      new DcpPluginBuildToolUnavailableError({
        message: "Unable to locate the esbuild executable required to build DCP plugins",
        reason: "ExecutableNotFound",
        cause,
      }),
  });
  yield* Effect.tryPromise({
    try: () => access(executable, constants.X_OK),
    catch: (cause) => {
      const isMissing = hasErrorCode(cause, "ENOENT");
      return new DcpPluginBuildToolUnavailableError({
        message: `The esbuild executable is ${isMissing ? "missing" : "not runnable"}: ${executable}`,
        reason: isMissing ? "ExecutableNotFound" : "ExecutableNotRunnable",
        executable,
        cause,
      });
    },
  });
  return executable;
});

function realizeBundler(embedded: AssetReader) {
  const asset = { assetName: "esbuild-binary", fileName: "esbuild", mode: 0o700 };
  return realizeEmbeddedBuildAsset(embedded, asset).pipe(
    Effect.mapError((cause) =>
      cause instanceof DcpPluginBuildError || cause instanceof DcpPluginPathBoundaryError
        ? cause
        : new DcpPluginBuildToolUnavailableError({
            message: "Unable to realize the embedded esbuild executable",
            reason: "AssetRealizationFailed",
            cause,
          }),
    ),
  );
}

function findBundler(): string {
  const chosen = process.env["ESBUILD_BINARY_PATH"]?.trim();
  return chosen ? resolve(chosen) : (installedBundler() ?? buildAssetPath("esbuild"));
}

/**
 * Prefers the native program in the package for this platform. The main package contains the native
 * program only if its install script has run. Otherwise it contains a script that needs `node` on
 * the PATH.
 */
function installedBundler(): string | undefined {
  const platformPackage = `@esbuild/${process.platform}-${process.arch}`;
  const inMainPackage = packageFile("esbuild", "bin/esbuild");
  return (
    inMainPackage && (packageFile(platformPackage, "bin/esbuild", inMainPackage) ?? inMainPackage)
  );
}

export function packageFile(name: string, file: string, from: string = import.meta.url) {
  try {
    const manifest = createRequire(from).resolve(`${name}/package.json`);
    return join(dirname(manifest), file);
  } catch {
    return undefined;
  }
}
