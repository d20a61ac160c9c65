/** Turns the copy of a draft into one module, with the program esbuild. */
import { join } from "node:path";
import { Effect } from "effect";
import { ENTRYPOINT, METAFILE } from "../plugin-layout.ts";
import { resolveBundlerExecutable } from "./build-tools.ts";
import { cleanBundlerOutput } from "./bundler-output.ts";
import { runBundlerProgram } from "./bundler-program.ts";
import type { DraftCopy } from "./draft-copy.ts";
import { DcpPluginBuildError } from "./errors.ts";
import { findImportableModules } from "./importable-modules.ts";
import { findOwnFiles, foreignInputs, removeForeignQuotes } from "./own-files.ts";

/** Writes the module into the copy. Returns the lines of the bundler's warnings. */
export const runPluginBundler = Effect.fn("dcp.runPluginBundler")(function* (options: {
  readonly copy: DraftCopy;
  /** The path of the plugin's source entrypoint in the copy. */
  readonly entryPoint: string;
}) {
  const { copy, entryPoint } = options;
  const [modules, executable] = yield* Effect.all(
    [findImportableModules, resolveBundlerExecutable],
    { concurrency: "unbounded" },
  );
  const isOwnFile = yield* findOwnFiles(copy, modules);
  const { hasFailed, messages, inputs } = yield* runBundlerProgram(executable, copy, [
    entryPoint,
    `--outfile=${join(copy.folder, ...ENTRYPOINT)}`,
    "--bundle",
    "--platform=node",
    "--format=esm",
    "--target=node24",
    "--sourcemap",
    `--metafile=${join(copy.folder, ...METAFILE)}`,
    "--packages=bundle",
    ...modules.map(({ specifier, path }) => `--alias:${specifier}=${path}`),
    "--log-level=warning",
  ]);
  const shown = removeForeignQuotes(messages, copy, isOwnFile);
  if (hasFailed) return yield* new DcpPluginBuildError({ message: shown, cause: undefined });
  // The bundler reads any JSON or text file that a source imports, even through a symlink.
  const foreign = foreignInputs(inputs, copy, isOwnFile);
  if (foreign.length > 0) {
    return yield* new DcpPluginBuildError({
      message: `The plugin imports files from outside its own folder and packages: ${foreign.join(", ")}`,
      cause: foreign,
    });
  }
  yield* cleanBundlerOutput(copy, isOwnFile);
  return shown
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
});
