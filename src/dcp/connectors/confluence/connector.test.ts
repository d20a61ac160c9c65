/*
 * Runs the Confluence connector against canned answers and checks the requests it sends, the rows
 * it keeps and the errors it raises. The cases centre on pagination, where the answers decide
 * which URL comes next and the connector has to refuse, stop or go on.
 */
import { expect, it } from "vitest";
import { cannedHost } from "../frame/testing/canned-host.ts";
import { confluenceConnector } from "./connector.ts";

const { run, failure } = cannedHost(confluenceConnector);
const API = "https://api.atlassian.com/ex/confluence/cloud-1/wiki/api/v2";

// The link `/wiki/api/v2/pages?cursor=0` must gain the gateway prefix `/ex/confluence/cloud-1`. On
// the second page, row 42 is a repeat and 43 fills the table, so the last row `{}` is never
// checked for an id.
it("follows the links to further pages, drops repeated rows, and turns invalid values into null", async () => {
  const page = {
    id: "42",
    position: 2.5,
    title: "Plan",
    body: { atlas_doc_format: { value: "{}" } },
  };
  const { rows, requests, content, keyParts } = await run({
    source: "pages",
    input: { ids: " 7, ,7,9 ", labelPrefixes: "my", bodyFormat: "atlas_doc_format", maxRows: 2 },
    answer: (_, index) => ({
      results: index === 0 ? [page] : [page, { id: "43" }, {}],
      _links: { next: `/wiki/api/v2/pages?cursor=${index}` },
    }),
  });
  expect(rows).toMatchObject([
    { id: "42", position: null, title: "Plan", body_value: "{}" },
    { id: "43" },
  ]);
  // The unused labelPrefixes value is absent from the URL. The first request leaves at 125 ms, so
  // the pause also precedes the first page.
  expect(requests.map(({ url, atMs }) => [url, atMs])).toEqual([
    [`${API}/pages?limit=2&id=7%2C7%2C9&body-format=atlas_doc_format`, 125],
    [`${API}/pages?cursor=0`, 250],
  ]);
  expect(content).toBe("Confluence pages ids=[7,7,9] bodyFormat=atlas_doc_format maxRows=2");
  expect(keyParts).toContain("connection:cloud:cloud-1");
});

// The third link resolves to `/ex/confluence/cloud-2/wiki/api/v2/pages`, because `%2e%2e` counts
// as a parent step too. The last one is followed once and refused when the same answer offers it
// again.
it.each([
  ["https://evil.example/ex/confluence/cloud-1/wiki/api/v2/pages", "outside the selected API"],
  ["//evil.example/ex/confluence/cloud-1/wiki/api/v2", "outside the selected API"],
  ["/wiki/api/v2/%2e%2e/../../../cloud-2/wiki/api/v2/pages", "outside the selected API"],
  ["/wiki/api/v2-admin", "outside the selected API"],
  ["https://", "invalid pagination URL"],
  ["labels?cursor=1", "repeated next URL"],
])("does not follow the next link %s", async (next, message) => {
  const error = await failure({
    source: "labels",
    answer: () => ({ results: [{ id: "1" }], _links: { next } }),
  });
  expect(error.message).toContain(message);
});

it("stops after 200 pages", async () => {
  const { diagnostics } = await run({
    source: "labels",
    answer: (_, index) => ({ results: [{ id: "1" }], _links: { next: `labels?cursor=${index}` } }),
  });
  expect(diagnostics).toEqual({ pagesFetched: 200 });
});

// `acme.example:443` does parse as a URL, with `acme.example:` as its scheme, so the protocol
// comparison is what refuses it.
it("refuses a site URL that is not http or https, and a row without an id", async () => {
  const secrets = {
    confluenceEmail: "a@example.com",
    confluenceApiToken: "token",
    confluenceSiteUrl: "acme.example:443",
  };
  expect(await failure({ source: "spaces", secrets })).toMatchObject({
    phase: "fingerprint",
    message: "The Confluence site URL must be an http or https address.",
  });
  expect(
    (await failure({ source: "spaces", answer: () => ({ results: [{ id: 1 }] }) })).message,
  ).toBe("Confluence spaces response included a row without an id.");
});
