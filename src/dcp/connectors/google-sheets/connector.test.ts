import { expect, it } from "vitest";
import { type SeenRequest, cannedHost, times } from "../frame/testing/canned-host.ts";
import { googleSheetsConnector } from "./connector.ts";

const { run, failure } = cannedHost(googleSheetsConnector);

function sheet(
  values: unknown[][],
  options: { input?: object; formats?: string[]; timeZone?: string; rowCount?: number } = {},
) {
  const { input, formats, timeZone = "America/New_York", rowCount = 1_000 } = options;
  const answer = ({ path, query }: SeenRequest) => {
    const [, first, last] = /!\D+(\d+):\D+(\d+)$/.exec(decodeURIComponent(path)) ?? [];
    if (first) return { values: values.slice(Number(first) - 1, Number(last)) };
    if (!query.ranges)
      return {
        properties: { timeZone },
        sheets: [{ properties: { sheetId: 0, title: "Bo's", gridProperties: { rowCount } } }],
      };
    const cells = formats?.map((type) => ({ effectiveFormat: { numberFormat: { type } } }));
    return cells
      ? { sheets: [{ data: [{ rowData: [{ values: cells }] }] }] }
      : new Error("No formats");
  };
  return { source: "sheet", input: { spreadsheetId: "1AbC", ...input }, answer };
}

it.each([
  [
    {
      spreadsheetId: "https://docs.google.com/spreadsheets/d/1AbC/edit",
      sheetId: 0,
      sheetTitle: "x",
      range: " ",
    },
    "sheet#0 (all)",
  ],
  [
    { spreadsheetId: "https://drive.google.com/open?id=1AbC", sheetTitle: "", range: "$ab$9:a1" },
    "(first sheet) A1:AB9",
  ],
  [{ sheetTitle: "Bo's", range: "A2:F" }, "Bo's A2:F"],
])("reads the cells that the input %j selects", async (input, line) => {
  expect((await run(sheet([["a"], ["b"]], { input }))).content).toBe(`Google Sheet 1AbC ${line}`);
});

it.each([
  [{ spreadsheetId: "a b" }, '"a b" is not a valid Google Sheets spreadsheet URL or ID.'],
  [{ range: "Sheet1!A1:B2" }, 'Invalid A1 range "Sheet1!A1:B2".'],
  [{ sheetId: 7 }, `Sheet "sheet id 7" was not found in this spreadsheet. Available sheets: Bo's.`],
  [{ range: "A1001:B2000" }, `The selected range in "Bo's" is empty.`],
])("refuses the input %j", async (input, message) => {
  expect((await failure(sheet([["a"]], { input }))).message).toContain(message);
});

it("names and types the columns, and an invalid value affects only its own cell", async () => {
  const values = [
    ["a_2", "a", "a", 2024, "", "Total Revenue"],
    [45_292.9, 45_292.5, 1, 1, true, 1.5],
    ["soon", 45_474.5, "#N/A ", 1.5, "", "x"],
    [123_456_789_012, 123_456_789_012],
  ];
  const { rows, schema, diagnostics } = await run(
    sheet(values, { formats: ["DATE", "DATE_TIME"] }),
  );
  expect(schema.fields.map(({ name, type }) => `${name} ${type}`)).toEqual([
    "a_2 date",
    "a timestamp",
    "a_3 integer",
    "column_4 number",
    "column_5 boolean",
    "total_revenue string",
  ]);
  expect(rows.map(Object.values)).toEqual([
    ["2024-01-01", "2024-01-01T17:00:00.000Z", 1, 1, true, "1.5"],
    [null, "2024-07-01T16:00:00.000Z", null, 1.5, null, "x"],
    [null, null, null, null, null, null],
  ]);
  expect(diagnostics).toMatchObject({ errorCellCount: 1, coercedCellCount: 4 });
});

it("returns the columns of a sheet without header even if no rows are requested", async () => {
  const { rows, schema } = await run({
    ...sheet([[1, "x"]], { input: { headerRow: false } }),
    limit: 0,
  });
  expect(rows).toEqual([]);
  expect(schema.fields.map(({ name }) => name)).toEqual(["column_1", "column_2"]);
});

it.each([
  ["America/New_York", 45_361 + 3.5 / 24, "2024-03-10T07:30:00.000Z"], // summer time has just begun
  ["Etc/GMT-1", -675_695.5, "0050-01-01T11:00:00.000Z"], // not the year 1950
  ["Mars/Olympus", 45_292.5, "2024-01-01T12:00:00.000Z"], // an unknown time zone counts as UTC
])("in the time zone %s, converts the serial date %d to %s", async (timeZone, serial, when) => {
  expect(
    (await run(sheet([["when"], [serial]], { formats: ["DATE_TIME"], timeZone }))).rows,
  ).toEqual([{ when }]);
});

it("reads blocks of 200,000 cells to the end of the sheet, or to the row limit", async () => {
  const tall = sheet(
    times(200_005, (row) => [row]),
    { input: { range: "A:A" }, rowCount: 400_001 },
  );
  const blocks = ({ requests }: Awaited<ReturnType<typeof run>>) =>
    requests.flatMap(({ path }) => decodeURIComponent(path).split("/values/")[1] ?? []);
  const whole = await run(tall);
  expect(whole.rows.length).toBe(200_004);
  expect(blocks(whole)).toEqual([
    "'Bo''s'!A1:A200000",
    "'Bo''s'!A200001:A400000",
    "'Bo''s'!A400001:A400001",
  ]);
  expect(blocks(await run({ ...tall, limit: 10 }))).toEqual(["'Bo''s'!A1:A11"]);
});

it("stops reading a sheet that reports an impossible number of rows", async () => {
  expect((await run(sheet([["a"], ["b"]], { rowCount: 1e15 }))).rows).toEqual([{ a: "b" }]);
});
