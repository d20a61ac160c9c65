import { describe, expect, it } from "vitest";
import { apiSourceJson } from "../testing/sample-sources.ts";
import { runAuthoredSourceFixture } from "./authored-fixture.ts";

const url = "https://api.shop.test/v1/shops/north/orders";
const answer = (data: unknown, members: object = {}) => ({
  status: 200,
  headers: {},
  body: { data },
  ...members,
});

const expected = { normalizedInput: { shop: "north" }, rows: [{ city: "Rome", id: 1 }] };
const fixture = {
  version: "1.0.0",
  now: "2026-05-01T00:00:00.000Z",
  input: { shop: "north" },
  responses: [answer([{ id: 1, city: "Rome" }])],
  expected,
  errorCases: [
    {
      name: "no-shop",
      input: {},
      responses: [answer([])],
      phase: "normalize",
      messageIncludes: "Missing required input field",
    },
  ],
};

/** Returns the checks as text, without the source's key. */
async function checks(options: { source?: object; fixture?: object }) {
  const { diagnostics } = await runAuthoredSourceFixture({
    source: apiSourceJson(options.source),
    fixture: { ...fixture, ...options.fixture },
  });
  return diagnostics.map(
    ({ checkId, status, message }) => `${checkId.split(".")[1]} ${status}: ${message}`,
  );
}

describe("runAuthoredSourceFixture", () => {
  it("passes a source that reads its recording as expected, in any order of object members", async () => {
    const result = await runAuthoredSourceFixture({ source: apiSourceJson(), fixture });
    expect(result.diagnostics.map(({ checkId, status }) => [checkId, status])).toEqual([
      ["authored.normalize.orders", "passed"],
      ["authored.rows.orders", "passed"],
      ["authored.fingerprint.orders", "passed"],
      ["authored.incremental.orders", "passed"],
      ["authored.schema.orders", "passed"],
      ["authored.error.orders.no-shop", "passed"],
    ]);
    expect(result).toMatchObject({
      rows: [{ id: 1, city: "Rome" }],
      normalizedInput: expected.normalizedInput,
    });
  });

  it.each<[case_: string, options: { source?: object; fixture?: object }, said: string]>([
    [
      "other rows",
      { fixture: { expected: { ...expected, rows: [] } } },
      "rows failed: Fixture normalized rows did not match.",
    ],
    [
      "another fingerprint",
      {
        fixture: { expected: { ...expected, fingerprint: { strength: "weak", keyParts: ["a"] } } },
      },
      "fingerprint failed: Authored fingerprint did not match the fixture or cache policy.",
    ],
    [
      "an incremental source without a recorded cursor",
      {
        source: {
          incremental: { supported: true, cursorInputField: "shop", cursorOutputPath: "next" },
        },
      },
      "incremental failed: Incremental cursor did not match the captured response.",
    ],
    [
      "a schema that drifted",
      {
        source: {
          schemaStrategy: {
            type: "declared",
            schema: {
              fields: [
                { name: "id", type: "number" },
                { name: "town", type: "string" },
              ],
            },
          },
        },
      },
      "schema warning: Schema drift detected: missing field town; new field city.",
    ],
    [
      "an invalid time",
      { fixture: { now: "1" } },
      "execution failed: Authored source fixture execution failed: Fixture now must be an ISO timestamp",
    ],
    [
      "one answer too few",
      {
        source: { freshness: { type: "etag" } },
        fixture: { responses: [answer(null, { headers: { ETag: "v1" } })] },
      },
      "execution failed: Authored source fixture execution failed: Unexpected authored source request 2",
    ],
    [
      "another request",
      {
        fixture: {
          responses: [answer([], { expectedRequest: { method: "GET", url: `${url}?a=1` } })],
        },
      },
      `execution failed: Authored source fixture execution failed: Expected GET ${url}?a=1, received GET ${url}`,
    ],
    [
      "an error that never comes",
      { fixture: { errorCases: [{ ...fixture.errorCases[0], input: { shop: "north" } }] } },
      "error failed: Expected normalize error was not raised.",
    ],
    [
      "another error",
      { fixture: { errorCases: [{ ...fixture.errorCases[0], messageIncludes: "403" }] } },
      'error failed: Error did not include expected text "403".',
    ],
  ])("reports a recording that does not fit the source: %s", async (_, options, said) => {
    const notPassed = (await checks(options)).filter((check) => !/^\w+ passed/.test(check));
    expect(notPassed).toEqual([said]);
  });
});
