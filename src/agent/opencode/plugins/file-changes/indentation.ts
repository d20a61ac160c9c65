/**
 * Gives an agent's change the indentation that its lines have in the file. The model can have
 * written it wrong, or the user has put the lines into a block since.
 */
import { patternOf, withLineEnd } from "./find-text.ts";

type Shift = (indentation: string) => string | undefined;

/** Returns undefined if the old lines are not there, or if it is not clear where the new ones go. */
export function indentedAsIn(
  text: string,
  oldText: string,
  newText: string,
): { readonly oldText: string; readonly newText: string } | undefined {
  const [oldLines, newLines] = [linesOf(oldText), linesOf(newText)];
  // One line does not show how others are indented, and lines like "});" are in many places.
  if (oldLines.filter((line) => /[\p{L}\p{N}]/u.test(line)).length < 2) return undefined;
  const pattern = oldLines
    .map((line, index) => (!line && index > 0 ? "" : `[ \\t]*${patternOf(line.trim())}`))
    .join("[ \\t]*\\r?\\n");
  const [place, other] = text.matchAll(new RegExp(`(?<![^\\n\\uFEFF])(?=(${pattern}))`, "g"));
  if (!place || other) return undefined;

  const ownLines = linesOf(place[1]!);
  const pairs = oldLines.flatMap((line, index) =>
    line.trim() ? [{ old: indentationOf(line), own: indentationOf(ownLines[index]!) }] : [],
  );
  const shift = pairs
    .flatMap(({ old, own }) => possibleShifts(old, own))
    .find((possible) => pairs.every(({ old, own }) => possible(old) === own));
  const shifted = newLines.map((line) => {
    const indentation = line.trim() ? shift?.(indentationOf(line)) : "";
    return indentation === undefined ? undefined : indentation + line.trimStart();
  });
  if (!shift || shifted.includes(undefined)) return undefined;
  return { oldText: place[1]!, newText: shifted.join("\n") };
}

const linesOf = (text: string) => withLineEnd(text).split("\n");
const indentationOf = (line: string) => /^[ \t]*/.exec(line)![0];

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
