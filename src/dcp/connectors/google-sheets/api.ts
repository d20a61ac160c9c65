/**
 * Reads a spreadsheet through the Sheets API: its sheets, their unformatted cells, and the formats
 * of one row.
 */
import { Effect, Schema } from "effect";
import { stringOrNull } from "../../../base/untyped-values.ts";
import { valueAt } from "../frame/columns.ts";
import type { FirstPartyContext } from "../frame/connector.ts";
import { resolveToken } from "../frame/credentials.ts";
import {
  decodeAnswer,
  optionalMember,
  pathSegment,
  vendorFetch,
  withQuery,
} from "../frame/requests.ts";
import { type SheetGridRange, formatA1Range, quoteSheetTitle } from "./a1-notation.ts";
import { GoogleSheetsError, type GoogleSheetsInput, requireA1Range } from "./input.ts";

const API = "https://sheets.googleapis.com/v4/spreadsheets";
const CELLS_PER_REQUEST = 200_000;
/** A spreadsheet has at most ten million cells, so a sheet cannot have more rows. */
const MAX_GRID_ROWS = 10_000_000;
const DEFAULT_GRID = { rowCount: 1_000, columnCount: 26 };
const METADATA_FIELDS =
  "properties(title,timeZone),sheets(properties(sheetId,title,gridProperties(rowCount,columnCount)))";
const FORMAT_FIELDS = "sheets(data(rowData(values(effectiveFormat.numberFormat.type))))";
const UNFORMATTED = {
  majorDimension: "ROWS",
  valueRenderOption: "UNFORMATTED_VALUE",
  dateTimeRenderOption: "SERIAL_NUMBER",
};

const Sheet = Schema.Struct({
  sheetId: Schema.Number,
  title: Schema.String,
  gridProperties: optionalMember(
    Schema.Struct({
      rowCount: optionalMember(Schema.Number),
      columnCount: optionalMember(Schema.Number),
    }),
  ),
});
type Sheet = typeof Sheet.Type;
const Metadata = Schema.Struct({
  properties: optionalMember(
    Schema.Struct({
      title: optionalMember(Schema.String),
      timeZone: optionalMember(Schema.String),
    }),
  ),
  sheets: Schema.Array(Schema.Struct({ properties: Sheet })),
});
/** Rows are not decoded cell by cell, since a cell can hold anything, and copying them is slow. */
const Row = Schema.declare((row): row is readonly unknown[] => Array.isArray(row), {
  identifier: "Row",
});
const ValueBlock = Schema.Struct({ values: optionalMember(Schema.Array(Row)) });

type SheetRange = Effect.Effect.Success<ReturnType<typeof openSheetRange>>;

export const openSheetRange = Effect.fnUntraced(function* (
  input: GoogleSheetsInput,
  context: FirstPartyContext,
) {
  const token = yield* resolveToken(context, "google-sheets", "googleSheetsAccessToken");
  if (!token)
    return yield* new GoogleSheetsError({
      message:
        "Google Sheets integration is not configured for this organization. Connect Google Sheets in Settings → Plugins.",
    });
  const fetchJson = vendorFetch(context, {
    headers: { Authorization: `Bearer ${token}` },
    secrets: [token],
  });
  const url = `${API}/${yield* pathSegment(input.spreadsheetId, GoogleSheetsError)}`;
  const metadata = yield* Effect.flatMap(
    fetchJson(`${url}?fields=${METADATA_FIELDS}`),
    decode(Metadata),
  );
  const sheet = yield* selectSheet(
    metadata.sheets.map(({ properties }) => properties),
    input,
  );
  return {
    fetchJson,
    url,
    spreadsheet: metadata.properties,
    sheet,
    grid: yield* resolveGridRange(sheet, input.range),
  };
});

/**
 * Reads the rows in blocks. A block leaves out empty rows at its end, so a short block is not
 * always the last.
 */
export const fetchSheetValues = Effect.fnUntraced(function* (
  { fetchJson, url, sheet, grid }: SheetRange,
  budget: number,
) {
  const blockHeight = Math.max(
    1,
    Math.floor(CELLS_PER_REQUEST / (grid.endColumn - grid.startColumn + 1)),
  );
  const rows: Array<readonly unknown[]> = [];
  let startRow = grid.startRow;
  while (startRow <= grid.endRow && rows.length < budget) {
    const endRow = Math.min(
      startRow + Math.min(blockHeight, budget - rows.length) - 1,
      grid.endRow,
    );
    const range = yield* pathSegment(
      rangeText(sheet, { ...grid, startRow, endRow }),
      GoogleSheetsError,
    );
    const { values = [] } = yield* Effect.flatMap(
      fetchJson(withQuery(`${url}/values/${range}`, UNFORMATTED)),
      decode(ValueBlock),
    );
    for (const row of values) rows.push(row);
    startRow = endRow + 1;
  }
  return rows.slice(0, budget);
});

/**
 * Returns the number format of each column, taken from one row. If this request fails, the run
 * continues, and dates are read as numbers.
 */
export function probeColumnNumberFormats(
  { fetchJson, url, sheet, grid }: SheetRange,
  row: number,
): Effect.Effect<ReadonlyArray<string | null>> {
  if (row > grid.endRow) return Effect.succeed([]);
  const ranges = rangeText(sheet, { ...grid, startRow: row, endRow: row });
  return fetchJson(withQuery(url, { ranges, fields: FORMAT_FIELDS })).pipe(
    Effect.orElseSucceed(() => null),
    Effect.map((answer) => {
      const cells = valueAt(answer, "sheets", "0", "data", "0", "rowData", "0", "values");
      return Array.isArray(cells)
        ? cells.map((cell) =>
            stringOrNull(valueAt(cell, "effectiveFormat", "numberFormat", "type")),
          )
        : [];
    }),
  );
}

function selectSheet(
  sheets: readonly Sheet[],
  { sheetId, sheetTitle }: GoogleSheetsInput,
): Effect.Effect<Sheet, GoogleSheetsError> {
  if (sheets.length === 0)
    return new GoogleSheetsError({ message: "Spreadsheet contains no sheets." });
  const found = sheets.find((sheet) =>
    sheetId === undefined ? !sheetTitle || sheet.title === sheetTitle : sheet.sheetId === sheetId,
  );
  if (found) return Effect.succeed(found);
  const name = sheetTitle ?? `sheet id ${sheetId}`;
  const titles = sheets.map(({ title }) => title).join(", ");
  return new GoogleSheetsError({
    message: `Sheet "${name}" was not found in this spreadsheet. Available sheets: ${titles}.`,
  });
}

function resolveGridRange(
  { gridProperties }: Sheet,
  range: string | undefined,
): Effect.Effect<SheetGridRange, GoogleSheetsError> {
  const size = { ...DEFAULT_GRID, ...gridProperties };
  const lastRow = Math.min(Math.max(1, size.rowCount), MAX_GRID_ROWS);
  if (!range)
    return Effect.succeed({
      startColumn: 1,
      endColumn: Math.max(1, size.columnCount),
      startRow: 1,
      endRow: lastRow,
    });
  return Effect.map(requireA1Range(range), ({ startRow = 1, endRow = lastRow, ...columns }) => ({
    ...columns,
    startRow,
    endRow: Math.min(endRow, lastRow),
  }));
}

function rangeText({ title }: Sheet, range: SheetGridRange): string {
  return `${quoteSheetTitle(title)}!${formatA1Range(range)}`;
}

function decode<Answer>(shape: Schema.Schema<Answer>) {
  return decodeAnswer(
    shape,
    GoogleSheetsError,
    "Google Sheets API response did not match the expected shape.",
  );
}
