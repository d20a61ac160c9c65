/*
 * These tests run the Granola connector against a canned host, so no real API is called.
 * `workspace` plays the list and note endpoints for a chosen number of notes. The cases then check
 * which inputs are refused, how many pages and notes are fetched for a row limit, how requests are
 * spaced in time, and how broken or repeating cursors end a run.
 */
import { expect, it } from "vitest";
import { type SeenRequest, cannedHost, times } from "../frame/testing/canned-host.ts";
import { granolaNote } from "../frame/testing/sample-answers.ts";
import { granolaConnector } from "./connector.ts";

const { run, failure } = cannedHost(granolaConnector);

/**
 * The cursor is simply the offset of the next note as text. With a total of 45 and `page_size` 30,
 * the first answer holds notes 0 to 29 with cursor "30", and the next one starts there.
 */
const workspace =
  (total: number) =>
  ({ path, query }: SeenRequest) => {
    // The last 14 characters of the path are the part of the note id after `not_`; read as a
    // number, they select the note.
    if (path !== "/v1/notes") return granolaNote(Number(path.slice(-14)));
    const start = Number(query.cursor ?? 0);
    const end = Math.min(total, start + Number(query.page_size));
    return {
      notes: times(end - start, (index) => granolaNote(start + index)),
      hasMore: end < total,
      cursor: `${end}`,
    };
  };

// In the second case, 05:00 at offset +05:00 is midnight UTC, the same instant as the lower bound,
// so equal bounds are refused too.
it.each([
  ["notes", { createdAfter: "2026-02-30" }, 'Invalid createdAfter value "2026-02-30".'],
  [
    "notes",
    { createdAfter: "2026-01-01", createdBefore: "2026-01-01T05:00:00+05:00" },
    "must be earlier",
  ],
  ["notes", { noteId: granolaNote(1).id, updatedAfter: "2026-01-01" }, "noteId cannot be combined"],
  ["folders", { updatedAfter: "2026-01-01" }, "only accepts maxRows"],
  ["unknown", { maxRows: 50_001 }, "less than or equal to 50000"],
])("the source %s refuses the input %j", async (source, input, message) => {
  expect((await failure({ source, input })).message).toContain(message);
});

// `counts`: the pages, the notes fetched one by one, the notes read, and whether rows are missing
it.each([
  {
    source: "notes",
    total: 45,
    input: { maxRows: 45 },
    sizes: ["30", "15"],
    counts: [2, 45, 45, false],
  },
  {
    source: "notes",
    total: 46,
    input: { maxRows: 45 },
    sizes: ["30", "15"],
    counts: [2, 45, 45, true],
  },
  {
    source: "transcript_segments",
    total: 9,
    input: { maxRows: 1 },
    sizes: ["30"],
    counts: [1, 5, 1, true],
  },
  {
    source: "notes",
    total: 9,
    input: { noteId: granolaNote(3).id },
    sizes: [],
    counts: [0, 1, 1, false],
  },
])(
  "reads $source from $total notes with the input $input",
  async ({ source, total, input, sizes, counts }) => {
    const { rows, requests, diagnostics } = await run({ source, input, answer: workspace(total) });
    expect(requests.flatMap(({ query }) => query.page_size ?? [])).toEqual(sizes);
    // Compares by position, so the key order of the diagnostics object matters here.
    expect(Object.values(diagnostics!)).toEqual(counts);
    expect(rows).toHaveLength(input.maxRows ?? 1);
  },
);

it("sends at most 25 requests within 5 seconds", async () => {
  const { requests } = await run({ source: "notes", answer: workspace(60) });
  // Two list pages of 30 plus 60 single notes make 62 requests.
  expect(requests).toHaveLength(62);
  for (const [index, { atMs }] of requests.slice(25).entries())
    expect(atMs - requests[index]!.atMs).toBeGreaterThanOrEqual(5_000);
});

it("fails if the cursor does not change, and stops after 2,000 pages if cursors repeat", async () => {
  const page = (cursor: string) => ({ folders: [], hasMore: true, cursor });
  expect((await failure({ source: "folders", answer: () => page("a") })).message).toBe(
    "Granola folders pagination returned hasMore=true without a new cursor.",
  );
  // The cursors alternate between "0" and "1", so each differs from the one before and only the
  // page limit ends the walk.
  expect(
    (await run({ source: "folders", answer: (_, index) => page(`${index % 2}`) })).diagnostics,
  ).toMatchObject({ pagesFetched: 2_000, truncated: true });
});
