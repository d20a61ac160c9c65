/**
 * Finds what a build needs besides the plugin: the bundler's program and the modules that plugins may
 * import. The shipped application brings them along; a checkout uses its sources and packages.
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

/** `src/dcp/`, while the toolkit runs from its sources. It takes plain helpers from `src/base/`. */
const TOOLKIT_SOURCES = fileURLToPath(new URL("../../", import.meta.url));

export interface ImportableModule {
  /** The name under which plugins import it. */
  readonly specifier: string;
  readonly path: string;
  /** Files of these folders may go into a built plugin. */
  readonly folders: readonly string[];
}

/** Gives the first path, which does not exist, when the asset is in neither folder. */
export function buildAssetPath(name: string): string {
  const paths = ASSET_FOLDERS.map((folder) => join(folder, name));
  return paths.find((path) => existsSync(path)) ?? paths[0]!;
}

export const findImportableModules = Effect.forEach(
  [
    {
      specifier: "@halvex/dcp/authored-sources",
      assetName: "dcp-authored-sources-runtime",
      fileName: "authored-sources.mjs",
      findSource: () => toolkitSource("authored-sources-runtime.ts"),
    },
    {
      specifier: "@halvex/dcp/authored-sql-sources",
      assetName: "dcp-authored-sql-sources-runtime",
      fileName: "authored-sql-sources.mjs",
      findSource: () => toolkitSource("authored-sql-sources-runtime.ts"),
    },
    {
      specifier: "effect",
      assetName: "dcp-effect-runtime",
      fileName: "effect.mjs",
      findSource: () => {
        const path = packageFile("effect", "dist/esm/index.js");
        return path === undefined ? undefined : { path, folders: [dirname(path)] };
      },
    },
  ],
  Effect.fnUntraced(function* ({ specifier, assetName, fileName, findSource }) {
    const embedded = yield* EmbeddedAssets;
    const assetPath = embedded
      ? yield* realizeEmbeddedBuildAsset(embedded, { assetName, fileName, mode: 0o600 })
      : buildAssetPath(fileName);
    const asset = { path: assetPath, folders: [dirname(assetPath)] };
    const found = existsSync(assetPath) ? asset : (findSource() ?? asset);
    return { specifier, ...found } satisfies ImportableModule;
  }),
  { concurrency: "unbounded" },
);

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
 * The native program lies in a package of its own for each system. The main package holds it only
 * after its install script ran, and until then a script that needs `node` on the PATH.
 */
function installedBundler(): string | undefined {
  const platformPackage = `@esbuild/${process.platform}-${process.arch}`;
  const inMainPackage = packageFile("esbuild", "bin/esbuild");
  return (
    inMainPackage && (packageFile(platformPackage, "bin/esbuild", inMainPackage) ?? inMainPackage)
  );
}

function toolkitSource(name: string) {
  const path = join(TOOLKIT_SOURCES, "authored", name);
  return existsSync(path)
    ? { path, folders: [TOOLKIT_SOURCES, join(TOOLKIT_SOURCES, "../base")] }
    : undefined;
}

function packageFile(name: string, file: string, from: string = import.meta.url) {
  try {
    const manifest = createRequire(from).resolve(`${name}/package.json`);
    return join(dirname(manifest), file);
  } catch {
    return undefined;
  }
}
