/** Measures how long the largest supported sheet takes to become a table, without the download. */
import { Effect } from "effect";
import { googleSheetsConnector } from "./connector.ts";

const ROWS = 500_000;
const AIM_MS = 1_500;

const header = ["When", "Id", "Name", "City", "Price", "Count", "Paid", "Note", "Share", "Code"];
const cells = [
  header,
  ...Array.from({ length: ROWS }, (_, id) => [
    45_000 + id / 313,
    id,
    `Name ${id}`,
    "Lisbon",
    id / 7,
    id % 90,
    id % 2 === 0,
    "",
    0.5,
    `C-${id}`,
  ]),
];

function answer(url: string): unknown {
  const [, first, last] = /!A(\d+)%3AJ(\d+)\?/.exec(url) ?? [];
  if (first) return { values: cells.slice(Number(first) - 1, Number(last)) };
  const values = [{ effectiveFormat: { numberFormat: { type: "DATE_TIME" } } }];
  const properties = {
    sheetId: 0,
    title: "Orders",
    gridProperties: { rowCount: cells.length, columnCount: header.length },
  };
  return {
    properties: { timeZone: "America/New_York" },
    sheets: [{ properties, data: [{ rowData: [{ values }] }] }],
  };
}

const startedAt = performance.now();
const { rows, schema } = await Effect.runPromise(
  googleSheetsConnector.execute(
    { spreadsheetId: "orders" },
    {
      orgId: "org",
      now: new Date(),
      sourceKey: "sheet",
      capabilities: {
        resolveConnectionToken: () => Effect.succeed("token"),
        fetchJson: ({ url }) => Effect.succeed(answer(url)),
      },
    },
  ),
);
const tookMs = (performance.now() - startedAt).toFixed(0);
console.log(
  `${rows.length} rows of ${schema.fields.length} cells, the first a ${schema.fields[0]?.type}: ${tookMs} ms (aim: ${AIM_MS} ms)`,
);
