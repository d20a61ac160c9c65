/*
 * Checks the Notion connector against canned answers and the conversion of single properties
 * through `cellOf`. An answer function receives each request with its index and returns the JSON
 * that Notion would send. The tests share the `request`, `database` and `vendor` fixtures and
 * override only what they are about. Most of them concern how a listing ends: by the row limit, by
 * repeating cursors, by too many pages or by Notion itself.
 */
import { Effect } from "effect";
import { expect, it } from "vitest";
import {
  type SeenRequest,
  cannedContext,
  cannedHost,
  times,
} from "../frame/testing/canned-host.ts";
import { notionConnector } from "./connector.ts";
import { cellOf } from "./properties.ts";

const { run, failure } = cannedHost(notionConnector);
const request = { source: "database", input: { databaseId: "db" } };
/**
 * Each value is the property's position, so an expected row shows which property landed in which
 * column.
 */
const numbers = (...names: string[]) =>
  Object.fromEntries(names.map((name, number) => [name, { id: name, type: "number", number }]));
/**
 * The first two names become the same in snake case, and the third has no letters to build a name
 * from.
 */
const database = { id: "db", properties: numbers("Due Date", "due_date", "🎉") };

/**
 * Index 0 is the GET for the database, so queries start at 1. Every answer promises more rows,
 * which leaves the ending to the limit or a failure. "DUE DATE" is missing from the database, like
 * a property added during the run.
 */
const vendor =
  (cursor: (index: number) => string) =>
  ({ method }: SeenRequest, index: number) =>
    method === "GET"
      ? database
      : {
          results: times(100, () => ({
            id: "p",
            last_edited_time: index === 1 ? "2026-07-01T00:00:00Z" : "soon",
            properties: numbers("Due Date", "due_date", "🎉", "DUE DATE"),
          })),
          has_more: true,
          next_cursor: cursor(index),
        };

// An empty entry counts as "Unknown" among people but vanishes among files. A rolled-up array
// gives its length, here 2.
it.each([
  ["rich_text", [{ plain_text: "a" }, null, { plain_text: "b" }], "ab"],
  ["multi_select", [{ name: "a" }, { name: "" }, { name: "b" }], "a, b"],
  ["people", [{ person: { email: "a@x" }, name: "A" }, { name: "B" }, {}], "a@x, B, Unknown"],
  ["files", [{ external: { url: "e" } }, { file: { url: "f" } }, { name: "n" }, {}], "e, f, n"],
  ["relation", [], null],
  ["formula", { type: "string", string: "yes" }, "yes"],
  ["rollup", { type: "array", array: [1, 2] }, 2],
  ["unique_id", { prefix: "TASK", number: 42 }, "TASK-42"],
  ["date", "tomorrow", null],
])("reads a property of type %s", (type, value, cell) => {
  expect(cellOf({ type, [type]: value })).toBe(cell);
});

it("gives every property its own column, and reads up to the row limit", async () => {
  const { rows, requests, fingerprint } = await run({
    ...request,
    limit: 150,
    answer: vendor(String),
  });
  expect(rows).toHaveLength(150);
  // The last column belongs to "DUE DATE", which is named only once the rows are read.
  expect(rows[0]).toEqual({ due_date: 0, due_date_2: 1, column_3: 2, due_date_3: 3 });
  expect(requests.map(({ json }) => json)).toEqual([
    null,
    { page_size: 100 },
    { page_size: 100, start_cursor: "1" },
  ]);
  // The second page says "soon", which is no date and must not replace the real time.
  expect(fingerprint.keyParts.at(-1)).toBe("latest-edited-time:2026-07-01T00:00:00Z");
});

// Queries 1 to 4 return the cursors 1, 2, 0 and 1, so the fourth one fails.
it("fails if the cursors repeat", async () => {
  expect((await failure({ ...request, answer: vendor((index) => `${index % 3}`) })).message).toBe(
    "Notion API response did not match the expected shape.",
  );
});

it("fails if there are still more rows after 5,000 pages", async () => {
  // One object serves as database and as query answer. Its empty results keep the row count at 0,
  // so only the bound on pages can end the run.
  const answer = (_: SeenRequest, index: number) => ({
    ...database,
    results: [],
    has_more: true,
    next_cursor: `${index}`,
  });
  expect((await failure({ ...request, answer })).message).toContain("after 5000 pages");
});

it("fails when Notion ends a listing early, unless the run needs no more rows", async () => {
  const ended = {
    ...request,
    // The third query ends the listing, after 300 rows.
    answer: (seen: SeenRequest, index: number) => ({
      ...vendor(String)(seen, index),
      has_more: index < 3,
      request_status: { type: "incomplete", incomplete_reason: "query_result_limit_reached" },
    }),
  };
  expect((await failure(ended)).message).toContain("Narrow the query with a filter.");
  // The same third answer fills the limit, so its incomplete status is not looked at.
  expect((await run({ ...ended, limit: 300 })).rows).toHaveLength(300);
});

it("lists databases and their columns without running the source", () => {
  const results = [
    { id: "a", object: "database", title: [{ plain_text: " " }] },
    { id: "b", object: "page" },
  ];
  const { context } = cannedContext({ ...request, answer: () => ({ ...database, results }) });
  // `runSync` throws if an effect turns out to be asynchronous, so this works only with answers
  // that are there at once.
  const browse = (field: string) =>
    Effect.runSync(notionConnector.browseOptions!({ field, query: "" }, context));
  expect([browse("databaseId"), browse("filter")]).toEqual([
    [{ value: "a", label: "Untitled database" }],
    [],
  ]);
  expect(Effect.runSync(notionConnector.inferSchema!(request.input, context)).fields).toHaveLength(
    3,
  );
});
