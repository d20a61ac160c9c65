/*
 * Runs the Stripe connector against canned answers and checks its rows, its errors and the exact
 * order of its requests. Most `answer` callbacks choose a page by the index of the request, so a
 * change in the order of reading also changes which data arrives. The cases follow a run from the
 * validation of the input, through lists nested in other lists, to the limit on requests.
 */
import { expect, it } from "vitest";
import { cannedHost } from "../frame/testing/canned-host.ts";
import { stripeConnector } from "./connector.ts";

const { run, failure } = cannedHost(stripeConnector);

// "refunds" is not a source, so the first two cases show that input errors come first, and blank
// text passes as no bound. In the second case half a second is rounded away, which makes both
// bounds 1704067200 and the range empty.
it.each([
  [
    { createdGte: "2024-02-31" },
    'Invalid Created on or after value "2024-02-31". Use an ISO date like 2024-01-01.',
  ],
  [
    { createdGte: "2024-01-01", createdLt: "2024-01-01T00:00:00.5Z" },
    'The "Created on or after" bound must be earlier than the "Created before" bound.',
  ],
  [{ createdLt: "  " }, "Unknown Stripe source key: refunds"],
])("validates the input %j before it looks up the source", async (input, message) => {
  expect((await failure({ source: "refunds", input })).message).toBe(message);
});

it("reads the rest of the list inside an object before it requests more objects", async () => {
  // Objects without an id are skipped, and a page without any id is the last one.
  const pages = [
    {
      data: [{}, { id: "sub_1", items: { data: [{ id: "si_1", created: 1e15 }], has_more: true } }],
      has_more: true,
    },
    {
      data: [{ id: "si_2", created: 1_704_067_200, subscription: "own", price: { product: {} } }],
      has_more: false,
    },
    { data: [{}], has_more: true },
  ];
  const { rows, requests } = await run({
    source: "subscription_items",
    input: { createdGte: "2024-01-01" },
    answer: (_, index) => pages[index],
  });
  // The first item has no subscription and gets its parent's id; the second keeps "own".
  expect(rows).toMatchObject([
    { subscription: "sub_1", created: null },
    { subscription: "own", created: "2024-01-01T00:00:00.000Z", product_id: null },
  ]);
  // The rest of the items is requested before the next subscriptions. The creation filter applies
  // to subscriptions only, not to their items.
  expect(requests.map(({ url }) => url.split("/v1/")[1])).toEqual([
    "subscriptions?limit=100&status=all&created%5Bgte%5D=1704067200",
    "subscription_items?limit=100&subscription=sub_1&starting_after=si_1",
    "subscriptions?limit=100&status=all&created%5Bgte%5D=1704067200&starting_after=sub_1",
  ]);
});

it("sends at most 600 requests for objects and the lists inside them, and keeps the rows read so far", async () => {
  const lines = { data: [{ id: "il", invoice: "other" }], has_more: true };
  const invoices = {
    data: [
      { id: "../charges", lines },
      { id: "in_2", lines },
    ],
    has_more: true,
  };
  const { rows, requests } = await run({
    source: "invoice_line_items",
    // The first request gets the invoices and later ones get lines, which leaves 599 requests for
    // lines.
    answer: (_, index) => (index === 0 ? invoices : lines),
  });
  expect(requests).toHaveLength(600);
  // The slash in the id is escaped, so the id stays one segment of the path and cannot lead to
  // another resource.
  expect(requests[1]?.path).toBe("/v1/invoices/..%2Fcharges/lines");
  // The line names "other", but the id of the invoice that contains it wins.
  expect(rows.at(-1)).toMatchObject({ invoice: "in_2" });
});

it("fails if an object does not contain the expected list", async () => {
  const { message } = await failure({
    source: "subscription_items",
    answer: () => ({ data: [{ id: "sub_1" }], has_more: false }),
  });
  expect(message).toBe("Stripe object sub_1 did not include the expected embedded items list.");
});
