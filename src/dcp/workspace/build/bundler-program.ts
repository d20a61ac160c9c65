/**
 * Runs the bundler's program on the copy of a draft. The program reads installed packages in place,
 * where the draft's author can write too. During a run, the author could replace a package by a
 * symlink to any file of the user. So the program runs again until no package has changed during a
 * whole run.
 */
import { execFile } from "node:child_process";
import { lstat } from "node:fs/promises";
import { delimiter, dirname, join } from "node:path";
import { isDeepStrictEqual, promisify } from "node:util";
import { Effect, Schema } from "effect";
import { errorCode, hasErrorCode } from "../../../base/error-cause.ts";
import { isInsideDirectory } from "../../../base/inside-directory.ts";
import { callFileSystem, readPluginTextFile } from "../plugin-files.ts";
import { METAFILE } from "../plugin-layout.ts";
import { type DraftCopy, pathsMeantBy } from "./draft-copy.ts";
import { DcpPluginBuildError, DcpPluginBuildToolUnavailableError } from "./errors.ts";

const MAX_RUNS = 10;

/** The part of the bundler's metafile that lists all files that it has read. */
const Metafile = Schema.parseJson(
  Schema.Struct({ inputs: Schema.Record({ key: Schema.String, value: Schema.Unknown }) }),
);

/** Matches a line that names a file in the bundler's messages. The lines below quote that file. */
export const QUOTED_FILE_NAME = /^ {4}(?! *\d* *[│╵])(.+?)(?::\d+:\d+:)?$/gm;

/** Returns the bundler's messages unchanged. They can quote any file of the user. */
export const runBundlerProgram = Effect.fnUntraced(function* (
  executable: string,
  copy: DraftCopy,
  args: readonly string[],
) {
  let before = new Map<string, unknown>();
  for (let run = 1; run <= MAX_RUNS; run++) {
    const { hasFailed, messages } = yield* runOnce(executable, copy.folder, args);
    const inputs = hasFailed
      ? []
      : yield* Effect.map(
          Effect.flatMap(
            readPluginTextFile(copy.folder, ...METAFILE),
            Schema.decodeUnknown(Metafile),
          ),
          (metafile) => Object.keys(metafile.inputs),
        );
    const quoted = [...messages.matchAll(QUOTED_FILE_NAME)].map(([, name = ""]) => name);
    const now = yield* callFileSystem(() => lastChanges(copy, [...inputs, ...quoted]));
    if (isDeepStrictEqual(now, before)) return { hasFailed, messages, inputs };
    before = now;
  }
  return yield* new DcpPluginBuildError({
    message:
      "The plugin's packages changed during the build. Wait until their installation has finished, then build again.",
    cause: undefined,
  });
});

/** Has no time limit, but stops the program if the caller is interrupted. */
function runOnce(executable: string, folder: string, args: readonly string[]) {
  // The bundler also looks for packages here, if no folder above a source has them.
  const modules = [process.cwd(), dirname(process.cwd())].map((path) => join(path, "node_modules"));
  return Effect.tryPromise({
    try: (signal) =>
      promisify(execFile)(executable, args, {
        cwd: folder,
        env: { ...process.env, NODE_PATH: modules.join(delimiter) },
        maxBuffer: Number.POSITIVE_INFINITY,
        signal,
      }),
    catch: (cause) => cause as ProgramFailure,
  }).pipe(
    Effect.map(({ stderr }) => ({ hasFailed: false, messages: stderr })),
    Effect.catchAll((cause) =>
      ["ENOENT", "EACCES", "ENOEXEC"].includes(errorCode(cause) ?? "")
        ? new DcpPluginBuildToolUnavailableError({
            message: `The esbuild executable could not be started: ${executable}`,
            reason: hasErrorCode(cause, "ENOENT") ? "ExecutableNotFound" : "ExecutableNotRunnable",
            executable,
            cause,
          })
        : Effect.succeed({ hasFailed: true, messages: cause.stderr || cause.message }),
    ),
  );
}

interface ProgramFailure {
  readonly message: string;
  readonly stderr?: string;
}

/**
 * Returns when each file of a package, and each folder above it, has last changed. Leaves out files
 * outside the workspace, where the draft's author cannot write.
 */
async function lastChanges({ draft, folder }: DraftCopy, names: readonly string[]) {
  const workspace = dirname(dirname(draft));
  const paths = new Set<string>();
  for (let path of names.flatMap((name) => pathsMeantBy(name, folder))) {
    if (isInsideDirectory(path, folder)) continue;
    for (; isInsideDirectory(path, workspace); path = dirname(path)) paths.add(path);
  }
  const changes = [...paths].toSorted().map(async (path) => {
    const found = await lstat(path, { bigint: true }).catch(() => undefined);
    return [path, found?.ctimeNs] as const;
  });
  return new Map(await Promise.all(changes));
}
