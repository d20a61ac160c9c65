/*
 * Runs the connector in a canned host whose `runAmplitudeReport` returns a fixed report, and
 * checks the rows, the schema, the content and the expiry. The refusals run without that
 * capability.
 */
import { Effect } from "effect";
import { expect, it } from "vitest";
import { cannedHost } from "../frame/testing/canned-host.ts";
import { amplitudeConnector } from "./connector.ts";

const { run, failure } = cannedHost(amplitudeConnector);
/**
 * `b` stands before `a`, so that the expected content shows that the parameters are sorted.
 */
const chart = (report: Array<Record<string, unknown>>) => ({
  source: "report",
  input: { queryType: "chart", parameters: { b: 1, a: 2 } },
  capabilities: { runAmplitudeReport: () => Effect.succeed(report) },
});

it.each([
  [
    { queryType: "segmentation", parameters: { groupBy: ["a"] } },
    "groupBy must be a string property name",
  ],
  [{ queryType: "funnel", parameters: [] }, "Expected FreeRecord"],
  [{ queryType: "funnel", parameters: {} }, "no runAmplitudeReport capability"],
])("refuses the input %j", async (input, message) => {
  expect((await failure({ source: "report", input })).message).toContain(message);
});

it("turns each step of a funnel chart into a row, and returns other charts unchanged", async () => {
  // The lists differ in length on purpose: Tue has no entry in `isComplete` and counts as
  // incomplete, and Wed has no counts and gives no row.
  const dayFunnels = { xValues: ["Mon", "Tue", "Wed"], series: [[3, 2], [0]], isComplete: [true] };
  const { rows, schema, content } = await run(
    chart([
      {
        dayFunnels,
        events: ["Open"],
        groupValue: { os: "mac" },
        novaSegmentIndex: null,
        meta: { segmentIndex: 2 },
      },
    ]),
  );
  expect(rows.map(Object.values)).toEqual([
    ["Mon", 2, '{"os":"mac"}', 1, "Open", 3, 100, true],
    ["Mon", 2, '{"os":"mac"}', 2, "Step 2", 2, 66.67, true],
    ["Tue", 2, '{"os":"mac"}', 1, "Open", 0, 0, false],
  ]);
  expect(schema.fields).toContainEqual({ name: "conversion_pct", type: "number", nullable: true });
  expect(content).toBe('Amplitude chart {"a":2,"b":1}');
  expect((await run(chart([{ Total: 1 }]))).rows).toEqual([{ Total: 1 }]);
});

it("gives a nameless column a name that no other column has", async () => {
  // The nameless column comes first and would become `column_1`, but that name is taken, so it
  // gets a suffix.
  const { rows } = await run(chart([{ "": 1, column_1: 2 }]));
  expect(rows).toEqual([{ column_1_2: 1, column_1: 2 }]);
});

// The host's clock stands at 12:00. A negative or a far too large time to live is ignored, and the
// default of one hour gives 13:00.
it.each([
  [60, "12:01"],
  [-1, "13:00"],
  [1e15, "13:00"],
])("a report with a time to live of %d seconds expires at %s", async (cacheTtlSec, time) => {
  const { fingerprint } = await run({ ...chart([]), context: { options: { cacheTtlSec } } });
  expect(fingerprint.expiresAt).toBe(`2026-08-01T${time}:00.000Z`);
});
