/** Reads a CSV text that comes in pieces, by the rules of the connector that will load its rows. */

const QUOTE = 0x22;
const LF = 0x0a;
const CR = 0x0d;
/** The rest of a longer row does not count. Otherwise a file without line feeds is one of millions of cells. */
const ROW_CHARACTERS = 1_000_000;
const SAMPLE_CHARACTERS = 65_536;
const SAMPLED_ROWS = 20;

export type CsvReader = ReturnType<typeof openCsvReader>;

/** Files that are made for Excel can name their separator in a line of its own. */
const SEPARATOR_LINE = /^"?sep=(.)"?\r?\n/i;

/** Opens a reader for the rows and gives it the first piece of the text, which tells the separator. */
export function startCsvReader(text: string, keptRows: number): CsvReader {
  const rows = text.replace(SEPARATOR_LINE, "");
  const separator = SEPARATOR_LINE.exec(text)?.[1] ?? findSeparator(rows);
  const reader = openCsvReader(separator, keptRows);
  reader.read(rows);
  return reader;
}

/** An empty name becomes that of its place, a second one of the same name gets a free number behind it. */
export function csvColumnNames(header: readonly string[]): string[] {
  const names = header.map((cell, index) => cell.trim() || `column_${index + 1}`);
  const taken = new Set(names.map((name) => name.toLowerCase()));
  const numbers = new Map<string, number>();
  return names.map((name) => {
    const key = name.toLowerCase();
    let number = numbers.get(key) ?? 1;
    while (number > 1 && taken.has(`${key}_${number}`)) number += 1;
    numbers.set(key, number + 1);
    return number > 1 ? `${name}_${number}` : name;
  });
}

/**
 * The one that divides the first lines evenly, or else the first of them. Of several, the one with the
 * most columns; without any, a line is one cell.
 */
function findSeparator(text: string): string {
  const found = ["\t", ";", "|", ","].flatMap((separator) => {
    const reader = openCsvReader(separator, SAMPLED_ROWS);
    reader.read(text.slice(0, SAMPLE_CHARACTERS));
    const widths = reader.end().rows.map((row) => row.length);
    if (text.length > SAMPLE_CHARACTERS && widths.length > 1) widths.pop(); // it may be cut
    const [columns = 1] = widths;
    return columns > 1 ? { separator, columns, isEven: new Set(widths).size === 1 } : [];
  });
  found.sort((a, b) => Number(b.isEven) - Number(a.isEven) || b.columns - a.columns);
  return found[0]?.separator ?? "";
}

/** Counts all rows, and keeps the cells of the first ones. A row of blank cells is none. */
function openCsvReader(separator: string, keptRows: number) {
  const separatorCode = separator.charCodeAt(0);
  const rows: string[][] = [];
  let rowCount = 0;
  let row: string[] = [];
  let cell = "";
  let room = ROW_CHARACTERS;
  let isBlank = true;
  let isQuoted = false;
  let closedAt = -2; // no quote stands before the first character
  let hasCellBegun = false; // in an earlier piece

  const take = (text: string, from: number, to: number) => {
    if (rows.length === keptRows || room <= 0) return;
    cell += text.slice(from, Math.min(to, from + room));
    room = Math.max(room - (to - from), 0);
  };
  const endCell = () => {
    if (rows.length === keptRows) return;
    if (room >= 0) row.push(cell);
    room -= 1;
    cell = "";
  };
  const endRow = () => {
    endCell();
    if (!isBlank) {
      rowCount += 1;
      if (rows.length < keptRows) rows.push(row);
    }
    row = [];
    room = ROW_CHARACTERS;
    isBlank = true;
  };

  return {
    read(text: string): void {
      let from = 0;
      let start = 0; // of the cell
      for (let at = 0; at < text.length; at++) {
        const code = text.charCodeAt(at);
        if (code === QUOTE) {
          // The second of two quotes inside a quoted cell stands for itself.
          const isDoubled = !isQuoted && closedAt === at - 1;
          const isLetter = hasCellBegun || text.slice(start, at).trim() !== "";
          if (isLetter && !isQuoted && !isDoubled) continue; // as in: 24" monitor
          take(text, from, at);
          from = isDoubled ? at : at + 1;
          isBlank &&= !isDoubled;
          isQuoted = !isQuoted;
          if (!isQuoted) closedAt = at;
        } else if (!isQuoted && (code === separatorCode || code === LF || code === CR)) {
          take(text, from, at);
          start = from = at + 1;
          hasCellBegun = false;
          if (code === separatorCode) endCell();
          else endRow();
        } else if (isBlank) {
          isBlank = text[at]?.trim() === "";
        }
      }
      take(text, from, text.length);
      hasCellBegun ||= text.slice(start).trim() !== "";
      closedAt -= text.length;
    },
    end() {
      endRow();
      return { rows, rowCount };
    },
  };
}
