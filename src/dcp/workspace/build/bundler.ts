/** Runs the bundler on a plugin and makes sure that only the plugin's own files went into the module. */
import { execFile } from "node:child_process";
import { realpath } from "node:fs/promises";
import { delimiter, dirname, join, resolve, sep } from "node:path";
import { promisify } from "node:util";
import { Effect, Schema } from "effect";
import {
  callFileSystem,
  errorCode,
  hasErrorCode,
  isPathInsideRoot,
  readPluginTextFile,
  removePluginPath,
} from "../plugin-files.ts";
import { findPluginRuntimes, type PluginRuntime, resolveBundlerExecutable } from "./build-tools.ts";
import { DcpPluginBuildError, DcpPluginBuildToolUnavailableError } from "./errors.ts";

export const METAFILE = ["build", "metafile.json"] as const;

/** The part of the bundler's own record that names all files it read. */
const Metafile = Schema.parseJson(
  Schema.Struct({ inputs: Schema.Record({ key: Schema.String, value: Schema.Unknown }) }),
);

/** Gives the lines of the bundler's warnings. */
export const runPluginBundler = Effect.fn("dcp.runPluginBundler")(function* (options: {
  readonly pluginPath: string;
  readonly entryPoint: string;
  readonly outputFile: string;
  readonly metafilePath: string;
}) {
  const { pluginPath, entryPoint, outputFile, metafilePath } = options;
  const [runtimes, executable] = yield* Effect.all([findPluginRuntimes, resolveBundlerExecutable], {
    concurrency: "unbounded",
  });
  yield* removePluginPath(pluginPath, ...METAFILE);
  const warnings = yield* runExecutable(executable, pluginPath, [
    entryPoint,
    `--outfile=${outputFile}`,
    "--bundle",
    "--platform=node",
    "--format=esm",
    "--target=node24",
    "--sourcemap",
    `--metafile=${metafilePath}`,
    "--packages=bundle",
    ...runtimes.map(({ specifier, path }) => `--alias:${specifier}=${path}`),
    "--log-level=warning",
  ]);
  yield* assertOwnInputs(pluginPath, runtimes);
  return warnings
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
});

/** Has no time limit, but ends with the caller. */
function runExecutable(executable: string, folder: string, args: readonly string[]) {
  const modules = [process.cwd(), dirname(process.cwd())].map((path) => join(path, "node_modules"));
  const run = (signal: AbortSignal) =>
    promisify(execFile)(executable, args, {
      cwd: folder,
      env: { ...process.env, NODE_PATH: modules.join(delimiter) },
      maxBuffer: Number.POSITIVE_INFINITY,
      signal,
    });
  return Effect.tryPromise({
    try: run,
    catch: (cause) =>
      ["ENOENT", "EACCES", "ENOEXEC"].includes(errorCode(cause) ?? "")
        ? new DcpPluginBuildToolUnavailableError({
            message: `The esbuild executable could not be started: ${executable}`,
            reason: hasErrorCode(cause, "ENOENT") ? "ExecutableNotFound" : "ExecutableNotRunnable",
            executable,
            cause,
          })
        : (cause as BundlerFailure),
  }).pipe(Effect.map(({ stderr }) => stderr));
}

interface BundlerFailure {
  readonly message: string;
}

/**
 * The bundler follows an import of any JSON or text file of the user, and through links too. Such a
 * text must not stay in the output either: the source map holds it as well.
 */
const assertOwnInputs = Effect.fnUntraced(function* (
  pluginPath: string,
  runtimes: readonly PluginRuntime[],
) {
  const metafile = yield* readPluginTextFile(pluginPath, ...METAFILE).pipe(
    Effect.catchIf(
      (error) => hasErrorCode(error, "ENOENT"),
      () => Effect.succeed('{"inputs":{}}'),
    ),
  );
  const { inputs } = yield* Schema.decodeUnknown(Metafile)(metafile);
  const ownFolders = yield* Effect.forEach(
    [pluginPath, ...runtimes.map(({ folder }) => folder)],
    (folder) => callFileSystem(() => realpath(folder).catch(() => folder)),
  );
  const outside = Object.keys(inputs).filter((input) => {
    const path = resolve(pluginPath, input);
    return (
      !path.split(sep).includes("node_modules") &&
      !ownFolders.some((own) => isPathInsideRoot(own, path))
    );
  });
  if (outside.length > 0) {
    yield* removePluginPath(pluginPath, "build", "dist");
    const paths = outside.map((input) => resolve(pluginPath, input)).join(", ");
    return yield* new DcpPluginBuildError({
      message: `The plugin imports files that are not its own: ${paths}`,
      cause: outside,
    });
  }
});
