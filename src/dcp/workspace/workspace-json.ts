/**
 * Reads and writes the JSON files of a workspace. They are indented by two spaces, and always
 * replaced as a whole.
 */
import { Effect, Schema } from "effect";
import { hasErrorCode } from "../../base/error-cause.ts";
import { sha256Hex } from "../../base/hashing.ts";
import { withCause } from "./error-text.ts";
import { WorkspaceFileParseError, WorkspaceFileReadError } from "./lifecycle/errors.ts";
import { readPluginFile, readPluginTextFile, writePluginFileAtomically } from "./plugin-files.ts";

/**
 * Ends the text with a newline and hands it over in one piece, so the file is never extended or
 * patched in place.
 */
export function writeWorkspaceJson(root: string, segments: readonly string[], value: unknown) {
  const data = `${JSON.stringify(value, null, 2)}\n`;
  return writePluginFileAtomically({ pluginRoot: root, relativeSegments: segments, data });
}

/** How the error messages about a record's file begin. The cause follows. */
export interface RecordFailureTexts {
  readonly read: string;
  readonly parse: string;
  /**
   * Used when the text is valid JSON but does not fit the schema. This and `parse` lead to the
   * same error class, so only the wording tells the two cases apart.
   */
  readonly decode: string;
}

/**
 * Works in three steps, each with its own message: read the text, parse it as JSON, decode it with
 * the schema. A missing file is an error here.
 */
export function readWorkspaceRecord<A, I>(
  record: Schema.Schema<A, I>,
  root: string,
  segments: readonly string[],
  failures: RecordFailureTexts,
): Effect.Effect<A, WorkspaceFileReadError | WorkspaceFileParseError> {
  // The read error is mapped before decoding is added. In the opposite order, parse errors would
  // be wrapped as read errors too.
  return readPluginTextFile(root, ...segments).pipe(
    Effect.mapError(withCause(WorkspaceFileReadError, failures.read)),
    Effect.flatMap((text) => decodeRecord(record, text, failures)),
  );
}

/** Returns undefined if the file is missing. */
export function readOptionalWorkspaceRecord<A, I>(
  record: Schema.Schema<A, I>,
  root: string,
  segments: readonly string[],
  failures: RecordFailureTexts,
): Effect.Effect<A | undefined, WorkspaceFileReadError | WorkspaceFileParseError> {
  // Looks at the cause inside the read error, so `withCause` has to keep the original error there.
  // Other read errors, such as a denied permission, still fail, and so does a file with broken
  // content.
  return readWorkspaceRecord(record, root, segments, failures).pipe(
    Effect.catchIf(
      (error) => error._tag === "WorkspaceFileReadError" && hasErrorCode(error.cause, "ENOENT"),
      () => Effect.succeed(undefined),
    ),
  );
}

function decodeRecord<A, I>(
  record: Schema.Schema<A, I>,
  text: string,
  failures: Omit<RecordFailureTexts, "read">,
): Effect.Effect<A, WorkspaceFileParseError> {
  return Effect.try({
    // `JSON.parse` returns `any`. The `unknown` type makes sure that the value cannot be used
    // before the schema has decoded it.
    try: (): unknown => JSON.parse(text),
    catch: withCause(WorkspaceFileParseError, failures.parse),
  }).pipe(
    Effect.flatMap((value) =>
      Effect.mapError(
        Schema.decodeUnknown(record)(value),
        withCause(WorkspaceFileParseError, failures.decode),
      ),
    ),
  );
}

/**
 * Hashes the file's content and not the parsed value, so a mere change of indentation gives
 * another digest. Fails if the file cannot be read.
 */
export function hashWorkspaceFile(root: string, ...segments: readonly string[]) {
  return Effect.map(readPluginFile(root, ...segments), sha256Hex);
}
