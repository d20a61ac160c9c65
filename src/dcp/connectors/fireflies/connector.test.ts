/*
 * Runs the Fireflies connector against canned GraphQL answers and checks refused dates, the page
 * budget of a plan, the search for speakers and the wording of errors. Request times are compared
 * as well, since some plans need a pause between pages.
 */
import { expect, it } from "vitest";
import { SECRET, cannedHost, times } from "../frame/testing/canned-host.ts";
import { firefliesTranscript } from "../frame/testing/sample-answers.ts";
import { firefliesConnector } from "./connector.ts";

const { run, failure } = cannedHost(firefliesConnector);

// The last case gives no to date, yet the range is refused: the from date is compared with a to
// date that was filled in.
it.each([
  [{ toDate: "2026-02-31" }, "To date must be a valid ISO-8601 date-time."],
  [{ fromDate: "yesterday" }, "From date must be a valid ISO-8601 date-time."],
  [{ fromDate: "2026-08-02" }, "From date must be earlier than or equal to the to date."],
])("refuses the input %j", async (input, message) => {
  expect(await failure({ source: "transcripts", input })).toMatchObject({
    phase: "normalize",
    message,
  });
});

// The unknown plan `gold` gets the free budget of 10 pages. Repeated transcripts never fill the
// table, so only the budget ends the read. On `business`, 50 pages have 49 pauses between them,
// which puts the last request at 53,900 ms.
it.each([
  { plan: "gold", pages: 10, lastAtMs: 0 },
  { plan: "business", pages: 50, lastAtMs: 49 * 1_100 },
])("reads at most $pages pages on the plan $plan", async ({ plan, pages, lastAtMs }) => {
  // All pages have the same 50 transcripts, whose date is too large to be valid.
  const { rows, requests, diagnostics } = await run({
    source: "transcripts",
    input: { toDate: "2026-07-31", organizers: "a@x, ,a@x", mine: false },
    secrets: { firefliesApiKey: SECRET, firefliesPlan: plan },
    answer: () => ({
      data: {
        transcripts: times(50, (id) => ({ ...firefliesTranscript, id: `${id}`, date: 1e18 })),
      },
    }),
  });
  expect(rows).toMatchObject(times(50, (id) => ({ id: `${id}`, date: null })));
  // Repeats count as scanned: 10 pages of 50 make 500, although only 50 rows are kept.
  expect(diagnostics).toEqual({
    pagesFetched: pages,
    transcriptsScanned: pages * 50,
    truncatedByPlanBudget: true,
  });
  expect(requests.at(-1)?.atMs).toBe(lastAtMs);
  // The from date was not entered and lies 30 days before the to date. `mine: false` must be sent,
  // not dropped as if unset, and the repeated organizer appears once.
  expect(requests[1]?.json.variables).toEqual({
    fromDate: "2026-07-01T00:00:00.000Z",
    toDate: "2026-07-31T00:00:00.000Z",
    limit: 50,
    skip: 50,
    mine: false,
    organizers: ["a@x"],
  });
});

it("also finds speakers and their names in a transcript's sentences", async () => {
  const sentences = [
    { speaker_id: 1, speaker_name: "Bo" },
    { speaker_id: 0, speaker_name: "Ada" },
    { speaker_id: null, speaker_name: "?" },
  ];
  const { rows, requests } = await run({
    source: "speakers",
    answer: () => ({
      data: { transcripts: [{ id: "t", speakers: [{ id: 0, name: null }], sentences }] },
    }),
  });
  // Speaker 0 is listed without a name and takes `Ada` from a sentence. Speaker 1 occurs in
  // sentences alone, and the sentence without a speaker id adds no row.
  expect(rows.map(Object.values)).toEqual([
    ["t", "0", "Ada", "speakers"],
    ["t", "1", "Bo", "sentences_fallback"],
  ]);
  expect(requests[0]?.json.query).toContain(
    ") { id speakers { id name } sentences { speaker_id speaker_name } } }",
  );
});

// A retryAfter of 0 is a real time, the start of the epoch. 1e18 is beyond what a Date can hold,
// so the retry note is left out.
it.each([
  [
    { code: "too_many", metadata: { retryAfter: 0 } },
    "Fireflies GraphQL error (too_many): No [REDACTED]. Retry after 1970-01-01T00:00:00.000Z.",
  ],
  [{ metadata: { retryAfter: 1e18 } }, "Fireflies GraphQL error: No [REDACTED]."],
])("fails if an answer contains data but also an error: %j", async (extensions, message) => {
  const answer = () => ({ data: { users: [] }, errors: [{ message: `No ${SECRET}`, extensions }] });
  expect((await failure({ source: "users", answer })).message).toBe(message);
});
