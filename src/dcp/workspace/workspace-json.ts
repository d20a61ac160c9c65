/** The JSON files of a workspace: two-space indentation, one line feed at the end, replaced whole. */
import { createHash } from "node:crypto";
import { Effect, Schema } from "effect";
import { errorText } from "./error-text.ts";
import { WorkspaceFileParseError, WorkspaceFileReadError } from "./lifecycle/errors.ts";
import { readPluginFile, readPluginTextFile, writePluginFileAtomically } from "./plugin-files.ts";

export function writeWorkspaceJson(root: string, segments: readonly string[], value: unknown) {
  const data = `${JSON.stringify(value, null, 2)}\n`;
  return writePluginFileAtomically({ pluginRoot: root, relativeSegments: segments, data });
}

/** How the failures of a record's file begin; the cause follows. */
export interface RecordFailureTexts {
  readonly read: string;
  readonly parse: string;
  readonly decode: string;
}

export function readWorkspaceRecord<A, I>(
  record: Schema.Schema<A, I>,
  root: string,
  segments: readonly string[],
  failures: RecordFailureTexts,
): Effect.Effect<A, WorkspaceFileReadError | WorkspaceFileParseError> {
  return readPluginTextFile(root, ...segments).pipe(
    Effect.mapError(
      (cause) =>
        new WorkspaceFileReadError({ message: `${failures.read}: ${errorText(cause)}`, cause }),
    ),
    Effect.flatMap((text) => decodeRecord(record, text, failures)),
  );
}

export function decodeRecord<A, I>(
  record: Schema.Schema<A, I>,
  text: string,
  failures: Omit<RecordFailureTexts, "read">,
): Effect.Effect<A, WorkspaceFileParseError> {
  const failure = (begin: string) => (cause: unknown) =>
    new WorkspaceFileParseError({ message: `${begin}: ${errorText(cause)}`, cause });
  return Effect.try({
    try: (): unknown => JSON.parse(text),
    catch: failure(failures.parse),
  }).pipe(
    Effect.flatMap((value) =>
      Effect.mapError(Schema.decodeUnknown(record)(value), failure(failures.decode)),
    ),
  );
}

export function sha256(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

export function hashWorkspaceFile(root: string, ...segments: readonly string[]) {
  return Effect.map(readPluginFile(root, ...segments), sha256);
}
