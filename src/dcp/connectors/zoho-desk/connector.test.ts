/*
 * Runs the Zoho Desk connector against a canned host and checks the requests it sends and the rows
 * it returns. Each case passes a source, its input or secrets, and an `answer` function that plays
 * Zoho's part. The cases cover the query of each source, the ways in which paging ends, and the
 * choice of the host that receives the token.
 */
import { expect, it } from "vitest";
import { SECRET, cannedHost, times } from "../frame/testing/canned-host.ts";
import { zohoDeskConnector } from "./connector.ts";

const { run, failure } = cannedHost(zohoDeskConnector);

it.each([
  [
    "tickets",
    { departmentIds: " 1, ,2 ", status: " Open ", receivedInDays: 30 },
    "include=contacts,assignee,departments,team,isRead&sortBy=-createdTime&departmentIds=1,2&status=Open&receivedInDays=30&from=0&limit=100",
  ],
  ["contacts", { status: "Open" }, "sortBy=-createdTime&from=0&limit=100"],
  [
    "agents",
    { status: "ACTIVE", agentStatus: "DISABLED", maxRows: 5 },
    "status=DISABLED&from=0&limit=5",
  ],
  ["departments", { departmentEnabled: false }, "isEnabled=false&from=0&limit=200"],
])("the source %s sends only its own fields of the input %j", async (source, input, query) => {
  const { requests } = await run({ source, input, answer: () => null });
  // An exact list, so a second request would fail the case too: the null answer has to end the
  // paging.
  expect(requests.map(({ url }) => decodeURIComponent(url))).toEqual([
    `https://desk.zoho.eu/api/v1/${source}?${query}`,
  ]);
});

it("drops repeated ids, and stops at an empty answer or at the last index that Zoho accepts", async () => {
  const page = {
    data: times(100, (id) => ({ id, threadCount: "3", commentCount: "3.5", dueDate: " " })),
  };
  const { rows, requests } = await run({
    source: "tickets",
    // The first two answers are the same full page. The second adds no rows but is not short, so a
    // third request follows, and its null ends the run.
    answer: (_, index) => (index < 2 ? page : null),
  });
  expect(rows).toMatchObject(
    times(100, (id) => ({ id: `${id}`, thread_count: 3, comment_count: null, due_date: null })),
  );
  expect(requests.map(({ query }) => query.from)).toEqual(["0", "100", "200"]);

  const contacts = (from: number) =>
    from > 4_999 ? new Error("422") : { data: times(100, (index) => ({ id: from + index })) };
  const many = await run({
    source: "contacts",
    // Page starts run from 0 to 4900, which makes 50 pages of 100 rows. A request from 5000 would
    // get the error and fail the run.
    answer: ({ query }) => contacts(Number(query.from)),
  });
  expect(many.rows).toHaveLength(5_000);
});

it("sends its token only to known Zoho domains, and does not mix secrets with connection settings", async () => {
  const from = (zohoDeskApiDomain: string, zohoDeskOrgId = "1") => ({
    source: "agents",
    secrets: { zohoDeskAccessToken: SECRET, zohoDeskOrgId, zohoDeskApiDomain },
    answer: () => null,
  });
  // The refused address begins with a known domain, so comparing only the beginning would let it
  // pass.
  expect((await failure(from("https://desk.zoho.com.evil.example/"))).message).toBe(
    "Unsupported Zoho Desk API domain: https://desk.zoho.com.evil.example/",
  );
  expect((await run(from("https://desk.zoho.in//"))).requests[0]?.url).toContain(
    "https://desk.zoho.in/api/",
  );
  // With an empty organisation id the secrets are dropped as a whole, so their `.in` domain is not
  // used either.
  expect((await run(from("https://desk.zoho.in", ""))).requests[0]?.url).toContain(
    "https://desk.zoho.eu/api/",
  );
});
