/*
 * These tests run the HubSpot connector against a canned host. The first group feeds raw property
 * texts through the connector and checks the converted cells, including those that must become
 * null. The second test answers with full pages and checks the row limit, the timing, the query of
 * a later page, and the end of a list whose cursor stays the same.
 */
import { expect, it } from "vitest";
import { cannedHost, times } from "../frame/testing/canned-host.ts";
import { hubspotRecord } from "../frame/testing/sample-answers.ts";
import { hubspotConnector } from "./connector.ts";

const { run } = cannedHost(hubspotConnector);

it.each([
  [
    "companies",
    { numberofemployees: "12.5", annualrevenue: " 1e3 ", createdate: "86400000" },
    { employee_count: null, annual_revenue: 1_000, created_date: "1970-01-02T00:00:00.000Z" },
  ],
  [
    "companies",
    { numberofemployees: "12", annualrevenue: "0x10", createdate: "9".repeat(20) },
    { employee_count: 12, annual_revenue: null, created_date: null },
  ],
  [
    "deals",
    { hs_is_closed: "TRUE", hs_is_closed_won: "false", closedate: "", amount: " " },
    { is_closed: null, is_closed_won: false, close_date: null, amount: null },
  ],
  ["notes", { hs_attachment_ids: "1; 2;;" }, { attachment_ids: ["1", "2"], note_body: null }],
])("converts the properties of %s to their types: %j", async (source, properties, row) => {
  expect(
    (await run({ source, answer: () => ({ results: [{ ...hubspotRecord, properties }] }) })).rows,
  ).toMatchObject([row]);
});

it("pauses between pages, and stops at the row limit or when the cursor does not change", async () => {
  const page = (after: string) => ({
    results: times(100, () => hubspotRecord),
    paging: { next: { after } },
  });
  const { rows, requests } = await run({
    source: "notes",
    limit: 250,
    answer: (_, index) => page(`${index}`),
  });
  // Three pages bring 300 records, of which the limit keeps 250.
  expect(rows).toHaveLength(250);
  expect(requests.map(({ atMs }) => atMs)).toEqual([0, 220, 440]);
  // The third request carries the cursor from the second answer, which has index 1. The property
  // names come from the note columns, in their order.
  expect(requests[2]?.query).toEqual({
    limit: "100",
    archived: "false",
    properties: "hs_note_body,hs_timestamp,hubspot_owner_id,hs_attachment_ids",
    associations: "contacts,companies,deals,tickets",
    after: "1",
  });
  // "same" is new after the first page but not after the second, so two pages of 100 are kept.
  expect((await run({ source: "owners", answer: () => page("same") })).rows).toHaveLength(200);
});
