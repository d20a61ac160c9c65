/**
 * The bundler reads any file of the user that the plugin points to. Here it is judged whose files those
 * are, so that the text of others' files gets neither into the output nor into a message.
 */
import { existsSync, realpathSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { resolve, sep } from "node:path";
import { Effect } from "effect";
import { isInsideOrSameDirectory } from "../../../base/inside-directory.ts";
import { callFileSystem } from "../plugin-files.ts";
import { QUOTED_PLACE } from "./bundler-program.ts";
import { type DraftCopy, nameInDraft, pathInDraft, pathsMeantBy } from "./draft-copy.ts";
import type { ImportableModule } from "./importable-modules.ts";

export type IsOwnFile = (realPath: string) => boolean;

/** The files of the draft's copy, of the toolkit and of installed packages. */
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
 * The bundler quotes the lines that it complains about, and it reads more than imports: settings that
 * a `tsconfig.json` extends, for instance. A message about somebody else's file only names the file.
 */
export function presentMessages(text: string, copy: DraftCopy, isOwnFile: IsOwnFile): string {
  let kept = "";
  for (const message of text.split(/^(?=[✘▲] \[)/m)) {
    const places = [...message.matchAll(QUOTED_PLACE)].map(([, name = ""]) => name);
    const foreign = places
      .map((name) => ({ name, path: foreignFileOf(name, copy.folder, isOwnFile) }))
      .find(({ path }) => path !== undefined);
    kept += foreign
      ? `The bundler complains about a file that is not the plugin's own: ${pathInDraft(copy, foreign.path!)}\n`
      : message.replace(QUOTED_PLACE, (line, name: string) =>
          line.replace(name, () => nameInDraft(copy, name)),
        );
    // An import's ending may hold line breaks, and so pass the rest of this message off as another one.
    if (foreign && /[?#]/.test(foreign.name)) break;
  }
  return kept.replaceAll(copy.folder, copy.draft);
}

/** Behind such a name, package managers hide a way up to any other folder, which the bundler follows. */
const VIRTUAL_FOLDERS = ["__virtual__", "$$virtual"];

function foreignFileOf(name: string, copy: string, isOwnFile: IsOwnFile): string | undefined {
  if (name.split(/[/\\]/).some((part) => VIRTUAL_FOLDERS.includes(part)))
    return resolve(copy, name);
  return pathsMeantBy(name, copy)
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

/** Files whose text the bundler took in though they are not the plugin's, and what is no file at all. */
export function foreignInputs(
  inputs: readonly string[],
  copy: DraftCopy,
  isOwnFile: IsOwnFile,
): string[] {
  // Some lie in an archive. A data URL is no file either, but holds its own text.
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
