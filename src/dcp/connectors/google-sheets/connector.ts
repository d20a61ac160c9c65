/** The Google Sheets connector: reads a sheet, or a range of cells in it, as a table. */
import { Context, Effect, Layer } from "effect";
import { derivedSchema } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { readSecret } from "../frame/credentials.ts";
import { expiringFingerprint, usableTtl } from "../frame/request-identity.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { fetchSheetValues, openSheetRange, probeColumnNumberFormats } from "./api.ts";
import {
  GoogleSheetsError,
  type GoogleSheetsInput,
  googleSheetsInput,
  normalizeGoogleSheetsInput,
} from "./input.ts";
import { buildSheetTable, deriveColumnNames } from "./sheet-table.ts";

const TTL_SECONDS = 900;
const ROW_CAP = 500_000;

const NOT_SHARED =
  "Google Sheets could not access this spreadsheet. Share it with the Kelto service account shown in Settings > Connections, then refresh again.";
const HTTP_ERRORS: Readonly<Record<number, string>> = {
  401: "Google Sheets authentication failed. Reconnect Google Sheets in Settings > Connections.",
  403: NOT_SHARED,
  404: NOT_SHARED,
};

export const googleSheetsConnector = firstPartyConnector<GoogleSheetsInput>({
  formatHttpError: ({ status }) => HTTP_ERRORS[status],
  manifest: firstPartyManifest({
    connectorId: "google-sheets",
    label: "Google Sheets",
    description: "Read Google Sheets ranges through the Google Sheets API.",
    sources: [
      {
        sourceKey: "sheet",
        label: "Sheet range",
        inputSchemaKey: "googleSheetsInput",
        schemaStrategy: { type: "dynamic" },
        cachePolicy: ttlCachePolicy(TTL_SECONDS),
        capabilities: apiCapabilities({
          maxRowsPerExecution: ROW_CAP,
          schemaCacheSeconds: TTL_SECONDS,
          notes:
            "Google Sheets connector reads one sheet (tab) or A1 range per dataset. Dates are detected via cell number formats and converted from serial values.",
        }),
      },
    ],
  }),
  inputSchemas: { googleSheetsInput },
  normalizeInput: normalizeGoogleSheetsInput,
  render: ({ spreadsheetId, sheetId, sheetTitle = "(first sheet)", range = "(all)" }) =>
    `Google Sheet ${spreadsheetId} ${sheetId === undefined ? sheetTitle : `sheet#${sheetId}`} ${range}`,
  fingerprint: fingerprintOf,
  execute: Effect.fnUntraced(function* (input, context, options) {
    const fingerprint = yield* fingerprintOf(input, context);
    const range = yield* openSheetRange(input, context);
    const { spreadsheet, sheet, grid } = range;
    const headerRows = input.headerRow === false ? 0 : 1;
    const limit = Math.min(options?.limit ?? ROW_CAP, ROW_CAP);
    // Reads at least one row, since without a header only a row tells how many columns there are.
    const budget = Math.max(1, limit + headerRows);
    const [cells, formats] = yield* Effect.all(
      [
        fetchSheetValues(range, budget),
        probeColumnNumberFormats(range, grid.startRow + headerRows),
      ],
      { concurrency: 2 },
    );
    const width = cells.reduce((widest, row) => Math.max(widest, row.length), 0);
    if (width === 0) {
      return yield* new GoogleSheetsError({
        message: `The selected range in "${sheet.title}" is empty. Pick a range that contains data (or a header row).`,
      });
    }
    const { columns, errorCellCount, coercedCellCount, ...table } = buildSheetTable({
      names: deriveColumnNames(cells.slice(0, headerRows).flat(), width),
      data: cells.slice(headerRows),
      formats,
      timeZone: spreadsheet?.timeZone,
    });
    const rows = table.rows.slice(0, limit);
    const diagnostics = {
      spreadsheetTitle: spreadsheet?.title ?? "Untitled",
      sheetTitle: sheet.title,
      sheetId: sheet.sheetId,
      rowCount: rows.length,
      ...(errorCellCount > 0 && { errorCellCount }),
      ...(coercedCellCount > 0 && { coercedCellCount }),
    };
    return tableResult(rows, derivedSchema(columns), { ...fingerprint, diagnostics }, diagnostics);
  }),
});

export class GoogleSheets extends Context.Tag("dcp/connectors/GoogleSheets")<
  GoogleSheets,
  FirstPartyConnector
>() {
  static readonly layer = Layer.succeed(this, googleSheetsConnector);
}

function fingerprintOf(input: GoogleSheetsInput, context: FirstPartyContext) {
  return Effect.map(readSecret(context, "cacheTtlSec"), (ttl) =>
    expiringFingerprint(context, usableTtl(context, Number(ttl)) || TTL_SECONDS, {
      "api-version": "sheets-v4",
      organization: context.orgId,
      spreadsheet: input.spreadsheetId,
      sheet: input.sheetId ?? input.sheetTitle ?? "first",
      range: input.range ?? "all",
      header: input.headerRow ?? true,
    }),
  );
}
