/**
 * Runs the bundler on a plugin. The bundler reads any file of the user that the plugin points to, so
 * this file sees to it that the text of others' files gets neither into the output nor into a message.
 */
import { execFile } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { delimiter, dirname, join, relative, resolve, sep } from "node:path";
import { promisify } from "node:util";
import { Effect, Schema } from "effect";
import { ENTRYPOINT, METAFILE } from "../plugin-layout.ts";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { errorCode, hasErrorCode } from "../../../base/error-cause.ts";
import { callFileSystem, readPluginTextFile } from "../plugin-files.ts";
import { findPluginRuntimes, type PluginRuntime, resolveBundlerExecutable } from "./build-tools.ts";
import { copyOutputIntoPlugin, type IsOwnFile, makePrivateOutputFolder } from "./bundler-output.ts";
import { DcpPluginBuildError, DcpPluginBuildToolUnavailableError } from "./errors.ts";

/** The part of the bundler's own record that names all files it read. */
const Metafile = Schema.parseJson(
  Schema.Struct({ inputs: Schema.Record({ key: Schema.String, value: Schema.Unknown }) }),
);

/** Gives the lines of the bundler's warnings. */
export const runPluginBundler = Effect.fn("dcp.runPluginBundler")(function* (options: {
  readonly pluginPath: string;
  readonly entryPoint: string;
}) {
  const { pluginPath, entryPoint } = options;
  const [runtimes, executable] = yield* Effect.all([findPluginRuntimes, resolveBundlerExecutable], {
    concurrency: "unbounded",
  });
  const isOwnFile = yield* findOwnFiles(pluginPath, runtimes);
  const output = yield* makePrivateOutputFolder;
  const warnings = yield* runExecutable(executable, pluginPath, [
    entryPoint,
    `--outfile=${join(output, ...ENTRYPOINT)}`,
    "--bundle",
    "--platform=node",
    "--format=esm",
    "--target=node24",
    "--sourcemap",
    `--metafile=${join(output, ...METAFILE)}`,
    "--packages=bundle",
    ...runtimes.map(({ specifier, path }) => `--alias:${specifier}=${path}`),
    "--log-level=warning",
  ]).pipe(
    // Only the message is kept: the failure holds the bundler's whole text in other members too.
    Effect.mapError((cause) =>
      cause instanceof DcpPluginBuildToolUnavailableError
        ? cause
        : new DcpPluginBuildError({
            message: withoutForeignLines(cause.message, pluginPath, isOwnFile),
            cause: undefined,
          }),
    ),
  );
  yield* assertOwnInputs(output, pluginPath, isOwnFile);
  yield* copyOutputIntoPlugin(output, pluginPath, isOwnFile);
  return withoutForeignLines(warnings, pluginPath, isOwnFile)
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
}, Effect.scoped);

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

/** The files of the plugin, of the toolkit and of installed packages. */
const findOwnFiles = Effect.fnUntraced(function* (
  pluginPath: string,
  runtimes: readonly PluginRuntime[],
) {
  const ownFolders = yield* Effect.forEach(
    [pluginPath, ...runtimes.flatMap(({ folders }) => folders)],
    (folder) => callFileSystem(() => realpath(folder).catch(() => folder)),
  );
  const isOwnFile: IsOwnFile = (path) =>
    path.split(sep).includes("node_modules") ||
    ownFolders.some((own) => isInsideOrSameDirectory(path, own));
  return isOwnFile;
});

/**
 * The bundler quotes the lines that it complains about, and it reads more than imports: settings that
 * a `tsconfig.json` extends, for instance. A message about somebody else's file only names the file.
 */
function withoutForeignLines(text: string, pluginPath: string, isOwnFile: IsOwnFile): string {
  let kept = "";
  for (const message of text.split(/^(?=[✘▲] \[)/m)) {
    const foreign = [...message.matchAll(/^ {4}(?! *\d* *[│╵])(.+?)(?::\d+:\d+:)?$/gm)]
      .map(([, name = ""]) => ({ name, path: foreignFileOf(name, pluginPath, isOwnFile) }))
      .find(({ path }) => path !== undefined);
    kept += foreign
      ? `The bundler complains about a file that is not the plugin's own: ${foreign.path}\n`
      : message;
    // An import's ending may hold line breaks, and so pass the rest of this message off as another one.
    if (foreign && /[?#]/.test(foreign.name)) break;
  }
  return kept;
}

/**
 * The bundler cuts an ending such as `?…` off an import to find the file, but keeps it in the name that
 * it tells. So unless the name is plainly that of a file, it may mean each path before such an ending.
 */
function foreignFileOf(name: string, pluginPath: string, isOwnFile: IsOwnFile): string | undefined {
  const whole = resolve(pluginPath, name);
  const isPlain = relative(pluginPath, whole) === name && existsSync(whole);
  const endings = isPlain ? [] : [...name.matchAll(/[?#]| with \{/g)];
  return [...endings.map(({ index }) => resolve(pluginPath, name.slice(0, index))), whole]
    .map(realPathOf)
    .find((path) => !isOwnFile(path));
}

/** A message can also be about a text without a file. */
function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

/**
 * The bundler follows an import of any JSON or text file of the user, and through links too. Such a
 * text must not reach the plugin.
 */
const assertOwnInputs = Effect.fnUntraced(function* (
  output: string,
  pluginPath: string,
  isOwnFile: IsOwnFile,
) {
  const metafile = yield* readPluginTextFile(output, ...METAFILE);
  const { inputs } = yield* Schema.decodeUnknown(Metafile)(metafile);
  const outside = Object.keys(inputs).flatMap(
    (input) => foreignFileOf(input, pluginPath, isOwnFile) ?? [],
  );
  if (outside.length > 0) {
    return yield* new DcpPluginBuildError({
      message: `The plugin imports files that are not its own: ${outside.join(", ")}`,
      cause: outside,
    });
  }
});
