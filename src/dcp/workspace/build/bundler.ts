/** Turns a draft into one module with the bundler, an outside program. */
import { join } from "node:path";
import { Effect } from "effect";
import { ENTRYPOINT, METAFILE } from "../plugin-layout.ts";
import { resolveBundlerExecutable } from "./build-tools.ts";
import { nameDraftInOutput } from "./bundler-output.ts";
import { runBundlerProgram } from "./bundler-program.ts";
import type { DraftCopy } from "./draft-copy.ts";
import { DcpPluginBuildError } from "./errors.ts";
import { findImportableModules } from "./importable-modules.ts";
import { findOwnFiles, foreignInputs, presentMessages } from "./own-files.ts";

/** Works on the copy, and leaves its output there. Gives the lines of the bundler's warnings. */
export const runPluginBundler = Effect.fn("dcp.runPluginBundler")(function* (options: {
  readonly copy: DraftCopy;
  /** Below the copy. */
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
  const shown = presentMessages(messages, copy, isOwnFile);
  if (hasFailed) return yield* new DcpPluginBuildError({ message: shown, cause: undefined });
  // The bundler follows an import of any JSON or text file of the user, and through links too.
  const foreign = foreignInputs(inputs, copy, isOwnFile);
  if (foreign.length > 0) {
    return yield* new DcpPluginBuildError({
      message: `The plugin imports files from outside its own folder and packages: ${foreign.join(", ")}`,
      cause: foreign,
    });
  }
  yield* nameDraftInOutput(copy, isOwnFile);
  return shown
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
});
