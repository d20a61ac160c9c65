/** The input form, which selects a spreadsheet, one of its sheets and a range of cells. */
import { Data, Effect, Schema } from "effect";
import { optionalField, requiredField, textField } from "../frame/form-fields.ts";
import { type A1Range, formatA1Range, parseA1Range } from "./a1-notation.ts";

export class GoogleSheetsError extends Data.TaggedError("GoogleSheetsError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

export const googleSheetsInput = Schema.Struct({
  spreadsheetId: requiredField(Schema.String, {
    title: "Spreadsheet",
    description: "Google Sheets spreadsheet ID or URL.",
    widget: "text",
    placeholder: "https://docs.google.com/spreadsheets/d/…",
    order: 0,
  }),
  sheetId: optionalField(Schema.Number, {
    title: "Sheet ID",
    description: "Stable numeric ID of the sheet (tab). Survives tab renames.",
    widget: "number",
    order: 1,
    advanced: true,
  }),
  sheetTitle: textField({
    title: "Sheet name",
    description: "Tab name. Defaults to the first sheet.",
    placeholder: "Sheet1",
    order: 2,
  }),
  range: textField({
    title: "Cell range",
    description: "A1 range without the sheet name, e.g. A2:F500. Defaults to the whole sheet.",
    placeholder: "A1:F500",
    order: 3,
    advanced: true,
  }),
  headerRow: optionalField(Schema.Boolean, {
    title: "First row is header",
    description: "Use the first row of the range as column names. Defaults to true.",
    widget: "checkbox",
    order: 4,
    advanced: true,
  }),
}).annotations({ identifier: "googleSheetsInput" });
export type GoogleSheetsInput = typeof googleSheetsInput.Type;

/** Leaves out fields that have their default value. */
export const normalizeGoogleSheetsInput = Effect.fnUntraced(function* (input: unknown) {
  const form = yield* Schema.decodeUnknown(googleSheetsInput)(input);
  const { sheetId, sheetTitle, range, headerRow } = form;
  const spreadsheetId = extractSpreadsheetId(form.spreadsheetId);
  if (!/^[\w-]+$/.test(spreadsheetId)) {
    return yield* new GoogleSheetsError({
      message: `"${form.spreadsheetId}" is not a valid Google Sheets spreadsheet URL or ID.`,
    });
  }
  return {
    spreadsheetId,
    ...(sheetId === undefined ? sheetTitle && { sheetTitle } : { sheetId }),
    ...(range?.trim() && { range: formatA1Range(yield* requireA1Range(range)) }),
    ...(headerRow === false && { headerRow }),
  };
});

export function requireA1Range(text: string): Effect.Effect<A1Range, GoogleSheetsError> {
  const range = parseA1Range(text);
  return range
    ? Effect.succeed(range)
    : new GoogleSheetsError({
        message: `Invalid A1 range "${text}". Use a range like A1:F500 without the sheet name.`,
      });
}

function extractSpreadsheetId(text: string): string {
  return /\/d\/([\w-]+)/.exec(text)?.[1] || URL.parse(text)?.searchParams.get("id") || text.trim();
}
