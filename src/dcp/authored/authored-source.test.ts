import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { beforeEach, describe, expect, it } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import { apiSource } from "../testing/sample-sources.ts";
import { createAuthoredSourceConnector } from "./authored-source.ts";
import type { AuthoredHttpFetch } from "./requests.ts";

type Answer = (request: IncomingMessage, response: ServerResponse) => void;

let answer: Answer;
let asked: string[];
let port: number;
beforeEach(async () => {
  asked = [];
  const server = await loopbackServer(async (request, response) => {
    const body = await text(request);
    asked.push([request.method, request.url, ...(body ? [body] : [])].join(" "));
    answer(request, response);
  });
  port = server.port;
});

/** Sends requests for the HTTPS host of the specifications to the local server. */
const httpFetch: AuthoredHttpFetch = async (url, init) => {
  const response = await fetch(
    url.replace("https://api.shop.test", `http://127.0.0.1:${port}`),
    init,
  );
  const { status, ok, headers } = response;
  return { status, ok, url, headers, json: () => response.json() };
};

const context = { now: new Date("2026-05-01T00:00:00.000Z"), httpFetch };

function connect(members: object) {
  const source = apiSource(members);
  const options = { pluginId: "shop", pluginVersion: "1.0.0", label: "Shop", auth: source.auth };
  return createAuthoredSourceConnector({ ...options, source });
}

async function run(
  members: object,
  options: { limit?: number; input?: object; context?: object } = {},
) {
  const connector = connect(members);
  const input = connector.normalizeInput({ shop: "north", ...options.input });
  return connector.execute(input, { ...context, ...options.context }, { limit: options.limit });
}

/** Answers each request with the next three rows, and with the members that `more` returns. */
function answerPages(more: (page: number) => object): void {
  answer = (_, response) => {
    const page = asked.length;
    const data = [1, 2, 3].map((row) => ({ id: (page - 1) * 3 + row }));
    response.end(JSON.stringify({ data, ...more(page) }));
  };
}

const path = "/v1/shops/north/orders";

describe("reading an authored source page by page", () => {
  it.each([
    {
      pagination: {
        type: "cursor",
        requestParameter: "after",
        responseCursorPath: "next",
        maxPages: 9,
      },
      more: (page: number) => ({ next: page < 3 ? `c&${page}` : "" }),
      queries: ["", "?after=c%261", "?after=c%262"],
    },
    {
      pagination: {
        type: "page",
        requestParameter: "page",
        startAt: 1,
        pageSizeParameter: "size",
        pageSize: 3,
        hasMorePath: "more",
        maxPages: 2,
      },
      more: () => ({ more: true }),
      queries: ["?page=1&size=3", "?page=2&size=3"],
    },
    {
      pagination: {
        type: "offset",
        requestParameter: "from",
        limitParameter: "size",
        pageSize: 3,
        hasMorePath: "more",
        maxPages: 9,
      },
      more: (page: number) => ({ more: page < 2 || "true" }), // the text "true" does not count
      queries: ["?from=0&size=3", "?from=3&size=3"],
    },
    {
      pagination: { type: "next_url", responseNextUrlPath: "links.next", maxPages: 9 },
      more: (page: number) => ({ links: { next: page < 2 ? `orders?token=${page}` : null } }),
      queries: ["", "?token=1"],
    },
  ])(
    "requests the pages $queries for the pagination type $pagination.type",
    async ({ pagination, more, queries }) => {
      answerPages(more);
      const { rows, metadata } = await run({ pagination });
      expect(asked).toEqual(queries.map((query) => `GET ${path}${query}`));
      expect(rows.map(({ id }) => id)).toEqual(
        queries.flatMap((_, page) => [1, 2, 3].map((row) => page * 3 + row)),
      );
      expect(metadata?.rowCount).toBe(rows.length);
    },
  );

  it("stops at the row limit, and returns the cursor of the last page that it read", async () => {
    answerPages((page) => ({ next: `c${page}` }));
    const { rows, metadata } = await run(
      {
        pagination: {
          type: "cursor",
          requestParameter: "after",
          responseCursorPath: "next",
          maxPages: 9,
        },
        incremental: { supported: true, cursorInputField: "shop", cursorOutputPath: "next" },
      },
      { limit: 5 },
    );
    expect(asked).toHaveLength(2);
    expect(rows).toHaveLength(5);
    expect(metadata?.diagnostics).toMatchObject({ incrementalCursor: "c2" });
  });
});

describe("the requests of an authored source", () => {
  const request = (members: object) => ({
    request: {
      url: "https://api.shop.test/v1/{{input.shop}}?a=1&b=2#top",
      method: "GET",
      query: {},
      headers: {},
      ...members,
    },
  });

  it("merges the query parameters of the source spec into the URL, and keeps the types of values in the body", async () => {
    answerPages(() => ({}));
    const body = { shop: "{{input.shop}}", size: "{{input.size}}" };
    const fields = [
      { name: "shop", type: "string", required: true, normalization: "lowercase" },
      { name: "size", type: "integer", required: false, default: 50 },
    ];
    await run(
      {
        ...request({ method: "POST", query: { b: "3", c: "x {{input.size}}" }, body }),
        input: { fields },
      },
      { input: { shop: " NORTH/east ", other: 1 } },
    );
    expect(asked).toEqual(['POST /v1/north/east?a=1&b=3&c=x%2050 {"shop":"north/east","size":50}']);
  });

  it.each(["../admin", "..", "%2e%2e/admin", "x/..\\../admin", ".\n./admin"])(
    "refuses the input %j, which would leave the fixed part of the path",
    async (shop) => {
      answerPages(() => ({}));
      await expect(run(request({}), { input: { shop } })).rejects.toThrow(
        "Authored source request.url left its fixed path",
      );
      expect(asked).toEqual([]);
    },
  );

  it("keeps secrets in the URL out of error messages, whether encoded or not", async () => {
    answer = (_, response) => response.writeHead(403).end("{}");
    const values: Record<string, string> = { key: "a/b c", part: "a" };
    const failed = run(
      {
        ...request({
          query: { key: "{{secret.key}}" },
          url: "https://api.shop.test/v1/{{secret.part}}/{{secret.key}}",
        }),
        auth: { secretKeys: ["key", "part"] },
      },
      { context: { getSecret: async (name: string) => values[name] } },
    );
    const error = (await failed.catch((error: unknown) => error)) as Error;
    expect(asked).toEqual(["GET /v1/a/a/b%20c?key=a%2Fb%20c"]);
    expect(error.message).toMatch(/^GET .* failed with HTTP 403$/);
    expect(error.message).not.toMatch(/b c|b%20c/);
  });

  it("sends no request if a secret is missing", async () => {
    await expect(run({ auth: { secretKeys: ["key"] } })).rejects.toThrow("Missing DCP secret: key");
    expect(asked).toEqual([]);
  });
});

describe("the answers to an authored source", () => {
  const fields = [
    { name: "number", path: "id" },
    { name: "city", path: "$.to.0.city" },
  ];
  const error = { errorPath: "errors", errorMessagePath: "errors.0.message" };

  it("returns only the declared fields of rows, and fails for an answer without a body", async () => {
    answer = (_, response) => response.end('{"data":[{"id":1,"to":[{"city":"Rome"}]},{"id":2}]}');
    const { rows, schema } = await run({ response: { rowsPath: "$.data", fields } });
    expect(rows).toEqual([
      { number: 1, city: "Rome" },
      { number: 2, city: null },
    ]);
    expect(schema.fields.map(({ type }) => type)).toEqual(["integer", "string"]);

    answer = (_, response) => response.writeHead(204).end();
    await expect(run({})).rejects.toThrow("Response rowsPath data did not resolve to an array");
  });

  it.each([
    ['{"errors":[{"message":"No such shop"}]}', "Source response reported an error: No such shop"],
    ['{"errors":{"code":1}}', 'Source response reported an error: {"code":1}'],
    ['{"errors":0}', "Source response reported an error: 0"],
    ['{"errors":false,"data":[1]}', "Response row 0 is not an object"],
    ['{"errors":null}', "Response rowsPath data did not resolve to an array"],
  ])("fails for the answer %s", async (body, message) => {
    answer = (_, response) => response.end(body);
    await expect(run({ response: { rowsPath: "data", ...error } })).rejects.toThrow(message);
  });
});

describe("the freshness of an authored source", () => {
  it("measures the freshness only once for a fingerprint and the execution that follows it", async () => {
    answer = (_, response) => response.setHeader("X-Version", "v7").end('{"data":[]}');
    const connector = connect({ freshness: { type: "object_version", header: "X-Version" } });
    const input = connector.normalizeInput({ shop: "north" });
    const fingerprint = await connector.fingerprint(input, context);
    const result = await connector.execute(input, context);
    expect(fingerprint).toMatchObject({
      strength: "strong",
      keyParts: ["source:orders", 'input:{"shop":"north"}', "x-version:v7"],
    });
    expect(result.fingerprint).toBe(fingerprint);
    expect(asked).toEqual([`HEAD ${path}`, `GET ${path}`]);

    await connector.execute(input, context);
    expect(asked.slice(2)).toEqual([`HEAD ${path}`, `GET ${path}`]);
  });

  it("fails if the answer does not have the header that shows the freshness", async () => {
    answer = (_, response) => response.end();
    await expect(run({ freshness: { type: "etag" } })).rejects.toThrow(
      "Freshness response did not include etag",
    );
  });

  it("leaves out parts of the fingerprint that are empty because an input is missing", async () => {
    answerPages(() => ({}));
    const keyParts = ["{{input.region}}", "shop={{input.shop}}{{secret.key}}"];
    const { fingerprint } = await run({ freshness: { type: "weak", keyParts } });
    expect(fingerprint.keyParts.slice(2)).toEqual(["shop=north"]);
  });
});

it.each([
  [null, "Authored source input must be an object"],
  [[], "Authored source input must be an object"],
  [{ toString: null }, "Missing required input field shop"],
  [{ shop: 5 }, "Input field shop must be string"],
])("the input %j is refused", (input, message) => {
  expect(() => connect({}).normalizeInput(input)).toThrow(message);
});
