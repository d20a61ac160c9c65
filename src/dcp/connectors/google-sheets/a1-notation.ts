/** Parses and writes cell ranges in A1 notation: "A1:F500", "A2:F", "A:F" or a single cell. */

/** Columns and rows are counted from 1. Both ends are inclusive. */
export interface SheetGridRange {
  readonly startColumn: number;
  readonly endColumn: number;
  readonly startRow: number;
  readonly endRow: number;
}

/** Without a start or end row, the range is open at that end. */
export type A1Range = Omit<SheetGridRange, "startRow" | "endRow"> & {
  readonly startRow?: number | undefined;
  readonly endRow?: number | undefined;
};

const CORNER = /^\$?([A-Z]{1,3})(?:\$?([1-9]\d{0,8}))?$/;

/** Returns undefined for an invalid range. Accepts the corners in any order. */
export function parseA1Range(text: string): A1Range | undefined {
  const corners = text.trim().toUpperCase().split(":").map(parseCorner);
  const start = corners[0];
  const end = corners.at(-1);
  // Letters alone are probably the name of a sheet, not a column.
  if (!start || !end || corners.length > 2 || (start === end && !start.row)) return undefined;
  const reversed = (start.row ?? 1) > (end.row ?? Infinity);
  return {
    startColumn: Math.min(start.column, end.column),
    endColumn: Math.max(start.column, end.column),
    startRow: reversed ? end.row : start.row,
    endRow: reversed ? start.row : end.row,
  };
}

export function formatA1Range({ startColumn, startRow, endColumn, endRow }: A1Range): string {
  return `${columnLetters(startColumn)}${startRow ?? ""}:${columnLetters(endColumn)}${endRow ?? ""}`;
}

export function quoteSheetTitle(title: string): string {
  return `'${title.replaceAll("'", "''")}'`;
}

function parseCorner(text: string) {
  const [, letters, row] = CORNER.exec(text) ?? [];
  if (!letters) return undefined;
  const column = letters.split("").reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
  return { column, row: row === undefined ? undefined : Number(row) };
}

function columnLetters(column: number): string {
  if (column < 1) return "";
  return (
    columnLetters(Math.floor((column - 1) / 26)) + String.fromCharCode(65 + ((column - 1) % 26))
  );
}
