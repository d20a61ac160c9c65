/*
 * Checks the Sentry connector against canned answers in place of the real service. `run` yields
 * the rows, schema and requests of an execution, `failure` yields its error, and an `answer`
 * callback plays the host. A run for a named project pages through the project list before it asks
 * for events, so the assertions pick requests by position.
 */
import { expect, it } from "vitest";
import { type SeenRequest, cannedHost, times } from "../frame/testing/canned-host.ts";
import { sentryConnector } from "./connector.ts";

const { run, failure } = cannedHost(sentryConnector);
/**
 * The first page is full, with p0 to p99, and only the page at cursor 100:1:0 holds "api". Finding
 * it therefore takes two requests, which makes the events request number 2.
 */
const projects = ({ query }: SeenRequest) =>
  query.cursor === "100:1:0"
    ? [{ id: 4501, slug: "api" }]
    : times(100, (id) => ({ id, slug: `p${id}` }));

it.each([
  ["foo:text", 'Invalid attribute type "text" in "foo:text".'],
  ["foo bar", 'Invalid attribute name "foo bar".'],
  ["tags[,number]", 'Invalid attribute expression "tags[,number]".'],
  ["a,b,c,d,e,f,g,h", "at most 7 extra attributes"],
  ["agentId, agent_id", 'Duplicate attribute column "attr_agent_id".'],
])("refuses the attributes %s", async (attributes, message) => {
  expect((await failure({ source: "logs", input: { attributes } })).message).toContain(message);
});

it("looks up the id of its project, and adds attribute columns with their types", async () => {
  const event = { id: "e", environment: "production", "tags[fiberId,number]": 3 };
  // The repeated event has an id and yields one row, while the two objects without an id are both
  // kept: three rows from four objects.
  const events = { data: [event, event, {}, {}], meta: { fields: { toString: "duration" } } };
  const { rows, schema, requests } = await run({
    source: "errors",
    input: {
      project: "api",
      attributes: "environment, fiberId:number, sentry_tags[a.b, float], toString",
    },
    answer: (request) => (request.path.endsWith("/projects/") ? projects(request) : events),
  });
  expect(rows).toMatchObject([
    {
      environment: "production",
      attr_environment: "production",
      attr_fiber_id: 3,
      attr_to_string: null,
    },
    {},
    {},
  ]);
  // The errors source has 11 fixed columns, so the slice leaves just the attributes.
  expect(schema.fields.slice(11).map(({ name, type }) => `${name} ${type}`)).toEqual([
    "attr_environment string",
    "attr_fiber_id number",
    "attr_a_b string",
    "attr_to_string number",
  ]);
  expect(requests[2]?.query.project).toBe("4501");
  expect(requests[2]?.url.match(/field=environment/g)).toHaveLength(1);
});

it("names the available projects if the requested one is not found, and stops after 200 pages", async () => {
  expect(
    (await failure({ source: "logs", input: { project: "web" }, answer: projects })).message,
  ).toContain("p99, api. You can also use a numeric project ID.");
  const { requests } = await run({
    source: "errors",
    answer: () => ({ data: times(100, () => ({ id: "same" })) }),
  });
  // Pages of 100 start at offset 0, so the 200th starts at 199 × 100 = 19900.
  expect(requests.at(-1)?.query.cursor).toBe("0:19900:0");
});
