/**
 * Gives an agent's change the indentation that its lines have in the file. The model can have
 * written it wrong, or the user has put the lines into a block since.
 */
import { type FileText, plainLines, withLineEnd } from "./find-text.ts";

type Shift = (indentation: string) => string | undefined;

/** Returns undefined if the old lines are not there, or if it is not clear where the new ones go. */
export function indentedAsIn(
  file: FileText,
  oldText: string,
  newText: string,
): { readonly oldText: string; readonly newText: string } | undefined {
  const wanted = plainLines(oldText.replace(/\n$/, ""));
  // One line does not show how others are indented, and lines like "});" are in many places.
  if (wanted.filter((line) => /[\p{L}\p{N}]/u.test(line)).length < 2) return undefined;
  const lines = file.lines();
  const [place, other] = lines.flatMap((_, start) =>
    wanted.every((line, index) => line === lines[start + index]) ? [start] : [],
  );
  if (place === undefined || other !== undefined) return undefined;

  const ownLines = file.text
    .replace("\uFEFF", "")
    .split("\n", place + wanted.length)
    .slice(place);
  const [oldLines, newLines] = [oldText, newText].map((text) => withLineEnd(text).split("\n"));
  const pairs = wanted.flatMap((line, index) =>
    line ? [{ old: indentationOf(oldLines![index]!), own: indentationOf(ownLines[index]!) }] : [],
  );
  const shift = pairs
    .flatMap(({ old, own }) => possibleShifts(old, own))
    .find((possible) => pairs.every(({ old, own }) => possible(old) === own));
  const [shiftedOld, shiftedNew] = [oldLines, newLines].map((each) => shifted(each!, shift));
  return shiftedOld === undefined || shiftedNew === undefined
    ? undefined
    : { oldText: shiftedOld, newText: shiftedNew };
}

const indentationOf = (line: string) => /^[ \t]*/.exec(line)![0];

function shifted(lines: readonly string[], shift: Shift | undefined): string | undefined {
  const result = lines.map((line) => {
    const indentation = line.trim() ? shift?.(indentationOf(line)) : "";
    return indentation === undefined ? undefined : indentation + line.trimStart();
  });
  return result.includes(undefined) ? undefined : result.join("\n");
}

/** For a line that has the indentation `own` in the file, and `old` in the old text. */
function possibleShifts(old: string, own: string): Shift[] {
  const more = own.slice(0, -old.length || undefined);
  const less = old.slice(0, -own.length || undefined);
  const inTabs = [2, 4, 8].map((width) => " ".repeat(width));
  return [
    (each) => more + each,
    (each) => (each.startsWith(less) ? each.slice(less.length) : undefined),
    ...inTabs.map(
      (blanks): Shift =>
        (each) =>
          each.replaceAll(blanks, "\t"),
    ),
  ];
}
