/**
 * Turns a sheet's cells into a typed table. The API returns dates as days since 30 December 1899,
 * in the spreadsheet's time zone.
 */
import type { DcpFieldType } from "../../contract/vocabularies.ts";
import { toSnakeCase } from "../../kit/tabular-schema.ts";
import { columnNamer } from "../frame/columns.ts";
import {
  DAY_MS,
  isoDate,
  isoTimestamp,
  isRepresentableDate,
  type ZoneOffset,
  zoneOffset,
} from "../frame/time.ts";

const SERIAL_DAY_0 = Date.UTC(1899, 11, 30);
const ERROR_TEXTS = new Set([
  "#NULL!",
  "#DIV/0!",
  "#VALUE!",
  "#REF!",
  "#NAME?",
  "#NUM!",
  "#N/A",
  "#ERROR!",
]);

type Cells = readonly unknown[];

export function deriveColumnNames(header: Cells, width: number): string[] {
  const freeName = columnNamer();
  return Array.from({ length: width }, (_, index) => {
    const name = toSnakeCase(textOf(header[index] ?? ""));
    return freeName(/^\d/.test(name) ? "" : name);
  });
}

export function buildSheetTable(sheet: {
  readonly names: readonly string[];
  readonly data: readonly Cells[];
  readonly formats: ReadonlyArray<string | null>;
  readonly timeZone: string | undefined;
}) {
  const { names, data, formats, timeZone } = sheet;
  const offsetAt = (timeZone && zoneOffset(timeZone)) || (() => 0);
  const columns = names.map((name, index) => ({
    name,
    index,
    type: columnType(data, index, formats[index]),
  }));
  let errorCellCount = 0;
  let coercedCellCount = 0;
  const convert = (cell: unknown, type: DcpFieldType) => {
    if (isEmpty(cell)) return null;
    if (isError(cell)) {
      errorCellCount++;
      return null;
    }
    if (type === "date" || type === "timestamp") {
      const time =
        typeof cell !== "number"
          ? null
          : type === "date"
            ? serialToDate(cell)
            : serialToTimestamp(cell, offsetAt);
      if (time === null) coercedCellCount++;
      return time;
    }
    // Only columns of type string can contain values of other types.
    if (type !== "string" || typeof cell === "string") return cell;
    coercedCellCount++;
    return textOf(cell);
  };
  const rows = data.map((cells) => {
    const row: Record<string, unknown> = {};
    for (const { name, index, type } of columns) row[name] = convert(cells[index], type);
    return row;
  });
  return { columns, rows, errorCellCount, coercedCellCount };
}

function columnType(
  data: readonly Cells[],
  index: number,
  format: string | null | undefined,
): DcpFieldType {
  const seen = { number: false, fraction: false, boolean: false, other: false };
  for (const cells of data) {
    const cell = cells[index];
    if (typeof cell === "number") {
      seen.number = true;
      seen.fraction ||= !Number.isInteger(cell);
    } else if (typeof cell === "boolean") seen.boolean = true;
    else seen.other ||= !isEmpty(cell) && !isError(cell);
  }
  if (seen.number && format === "DATE") return "date";
  if (seen.number && (format === "DATE_TIME" || format === "TIME")) return "timestamp";
  if (seen.other || seen.number === seen.boolean) return "string";
  if (seen.boolean) return "boolean";
  return seen.fraction ? "number" : "integer";
}

function serialToDate(serial: number): string | null {
  return isoDate(SERIAL_DAY_0 + Math.floor(serial) * DAY_MS);
}

function serialToTimestamp(serial: number, offsetAt: ZoneOffset): string | null {
  const wallClock = Math.round((SERIAL_DAY_0 + serial * DAY_MS) / 1_000) * 1_000;
  if (!isRepresentableDate(wallClock)) return null;
  // The inner call gives an estimate, which can be wrong close to a change of the offset. The outer
  // call corrects it.
  return isoTimestamp(wallClock - offsetAt(wallClock - offsetAt(wallClock)));
}

function isEmpty(cell: unknown): boolean {
  return cell === undefined || cell === null || cell === "";
}

function isError(cell: unknown): boolean {
  return typeof cell === "string" && cell.includes("#") && ERROR_TEXTS.has(cell.trim());
}

function textOf(cell: unknown): string {
  return typeof cell === "string" ? cell : JSON.stringify(cell);
}
