/**
 * Tells the plugin's own files from all others. The bundler reads any file of the user that the
 * plugin points to, and the text of private files must get neither into the output nor into a
 * message.
 */
import { existsSync, realpathSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { resolve, sep } from "node:path";
import { Effect } from "effect";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { callFileSystem } from "../plugin-files.ts";
import { QUOTED_FILE_NAME } from "./bundler-program.ts";
import { type DraftCopy, nameInDraft, pathInDraft, pathsMeantBy } from "./draft-copy.ts";
import type { ImportableModule } from "./importable-modules.ts";

export type IsOwnFile = (realPath: string) => boolean;

/**
 * Returns a function that accepts files of the draft's copy, of installed packages, and of the
 * modules that plugins can import.
 */
export const findOwnFiles = Effect.fnUntraced(function* (
  copy: DraftCopy,
  modules: readonly ImportableModule[],
) {
  const ownFolders = yield* Effect.forEach(
    [copy.folder, ...modules.flatMap(({ folders }) => folders)],
    (folder) => callFileSystem(() => realpath(folder).catch(() => folder)),
  );
  const isOwnFile: IsOwnFile = (path) =>
    path.split(sep).includes("node_modules") ||
    ownFolders.some((own) => isInsideOrSameDirectory(path, own));
  return isOwnFile;
});

/**
 * Replaces each message in which the bundler quotes a file that is not the plugin's own by a
 * message that only names the file. The bundler also quotes files that no source imports, such as
 * the settings that a `tsconfig.json` extends.
 */
export function removeForeignQuotes(text: string, copy: DraftCopy, isOwnFile: IsOwnFile): string {
  let kept = "";
  for (const message of text.split(/^(?=[✘▲] \[)/m)) {
    const places = [...message.matchAll(QUOTED_FILE_NAME)].map(([, name = ""]) => name);
    const foreign = places
      .map((name) => ({ name, path: foreignFileOf(name, copy.folder, isOwnFile) }))
      .find(({ path }) => path !== undefined);
    kept += foreign
      ? `The bundler complains about a file that is not the plugin's own: ${pathInDraft(copy, foreign.path!)}\n`
      : message.replace(QUOTED_FILE_NAME, (line, name: string) =>
          line.replace(name, () => nameInDraft(copy, name)),
        );
    // The ending of an import can contain line breaks, which make one message look like several. So
    // all text after this message is dropped: it could quote the same file.
    if (foreign && /[?#]/.test(foreign.name)) break;
  }
  return kept.replaceAll(copy.folder, copy.draft);
}

/**
 * Names with a special meaning in paths of the package manager Yarn. The bundler supports them, and
 * so a path with such a name can lead to any other folder.
 */
const VIRTUAL_FOLDERS = ["__virtual__", "$$virtual"];

function foreignFileOf(name: string, copy: string, isOwnFile: IsOwnFile): string | undefined {
  if (name.split(/[/\\]/).some((part) => VIRTUAL_FOLDERS.includes(part)))
    return resolve(copy, name);
  return pathsMeantBy(name, copy)
    .map(realPathOf)
    .find((path) => !isOwnFile(path));
}

/**
 * Returns the path itself if it does not exist, since some messages are about text without a file.
 */
function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

/** Returns the inputs that are not the plugin's own files, and those that are no files at all. */
export function foreignInputs(
  inputs: readonly string[],
  copy: DraftCopy,
  isOwnFile: IsOwnFile,
): string[] {
  // Files inside a ZIP archive do not exist on disk, and are refused. A data URL is accepted,
  // because it contains its own text.
  const isThere = (input: string) =>
    input.startsWith("<data:") || pathsMeantBy(input, copy.folder).some((path) => existsSync(path));
  return inputs
    .flatMap(
      (input) =>
        foreignFileOf(input, copy.folder, isOwnFile) ??
        (isThere(input) ? [] : resolve(copy.folder, input)),
    )
    .map((path) => pathInDraft(copy, path));
}
