/*
 * Checks which HTTP source requests and connections their schemas accept, and with what message
 * they refuse the others. Most cases lay one change over a minimal valid request and pass it to
 * `verdict`, which turns the decoding result into text. The expected texts hold both place and
 * message, so a case fails if the right message appears at the wrong field. Encoding and the icon
 * of a connection are tested separately.
 */
import { Either, ParseResult, Schema } from "effect";
import { describe, expect, it } from "vitest";
import {
  ExternalHttpConnectionSchema,
  ExternalHttpSourceRequestSchema,
} from "./external-http-source.ts";

/**
 * These messages are compared in full, so a new wording in the schema has to be repeated here.
 */
const PATH_MESSAGE =
  "Use a relative endpoint path without credentials, query parameters, fragments or traversal.";
const QUERY_MESSAGE = "Query parameters must not contain credentials or method overrides.";
const HEADER_MESSAGE =
  "Headers must be non-secret and cannot control authentication, HTTP routing or method overrides.";
const BODY_MESSAGE = "Keep the JSON request body under 64 KiB.";

/**
 * Valid by itself, so an issue in a verdict comes from the change laid over it.
 */
const minimal = { method: "GET", path: "v1/items", columns: [] };
const read = Schema.decodeUnknownEither(ExternalHttpSourceRequestSchema);

/** Returns the place and the message of each issue, or "accepted". */
function verdict(change: object): string {
  return Either.match(read({ ...minimal, ...change }), {
    onRight: () => "accepted",
    onLeft: (error) =>
      ParseResult.ArrayFormatter.formatErrorSync(error)
        .map(({ path, message }) => `${path.join(".")}: ${message}`)
        .join("\n"),
  });
}

describe("ExternalHttpSourceRequestSchema", () => {
  it("fills in defaults when it decodes, and drops a row format that is the default", () => {
    const columns = [{ name: "id", path: ["id"], type: "integer" }];
    expect(
      Either.getOrThrow(read({ ...minimal, columns, rowFormat: { kind: "objects" } })),
    ).toEqual({
      method: "GET",
      path: "v1/items",
      query: [],
      headers: [],
      rowsPath: [],
      columns: [{ name: "id", path: ["id"], type: "integer", nullable: true }],
      pagination: { type: "none" },
    });
    // A row format other than the default must survive decoding.
    const rowFormat = { kind: "arrays", columnsPath: ["columns"] };
    expect(Either.getOrThrow(read({ ...minimal, rowFormat }))).toMatchObject({ rowFormat });
  });

  // Dots are refused only as a whole segment: `a..b` and `.hidden` pass, `..` and `.` do not.
  // Percent-encoding must not hide anything, even when applied twice: `a%255cb` decodes to `a%5cb`
  // and then to `a\b`, which is refused like the plain backslash.
  it.each([
    ...["", "v1/items", "/v1/a..b/.hidden", "a/b:c"].map((path) => [path, "accepted"]),
    [
      "v1/items?limit=5",
      'path: Put query parameters in `query` as [{"name":…,"value":…}], not in the path.',
    ],
    ...["../x", "a/%2E%2e/b", "a/.", "//host/x", "https:x", "a%2Fb", "a%255cb", "a b", "a\tb"]
      .concat("a\\b", "a#b")
      .map((path) => [path, `path: ${PATH_MESSAGE}`]),
  ])("checks the path %j: %s", (path, expected) => {
    expect(verdict({ path })).toBe(expected);
  });

  // Names are matched without regard to case, as `_METHOD` and `Api-Key` show. Line breaks and
  // tabs in a header value are refused, while a letter outside ASCII is accepted.
  it.each([
    ["query", "page", "1", "accepted"],
    ["query", "author", "x", `query: ${QUERY_MESSAGE}`],
    ["query", "_METHOD", "DELETE", `query: ${QUERY_MESSAGE}`],
    ["query", "Api-Key", "x", `query: ${QUERY_MESSAGE}`],
    ["headers", "Accept", "text/csv", "accepted"],
    ["headers", "X-Request-Id", "é", "accepted"],
    ["headers", "X-Forwarded-For", "x", `headers: ${HEADER_MESSAGE}`],
    ["headers", "Sec-Fetch-Mode", "x", `headers: ${HEADER_MESSAGE}`],
    ["headers", "TE", "x", `headers: ${HEADER_MESSAGE}`],
    ["headers", "X-Refresh-Token", "x", `headers: ${HEADER_MESSAGE}`],
    ["headers", "Accept:", "x", `headers: ${HEADER_MESSAGE}`],
    ["headers", "Accept", "a\tb", `headers: ${HEADER_MESSAGE}`],
    ["headers", "Accept", "a\r\nHost: b", `headers: ${HEADER_MESSAGE}`],
  ])(
    "checks an entry of the list %s with the name %s and the value %j: %s",
    (field, name, value, expected) => {
      // The entry under test stands second, so a check of the first entry alone would not be
      // enough. The issue is reported for the list, not for the entry.
      const harmless = { name: "limit", value: "1" };
      expect(verdict({ [field]: [harmless, { name, value }] })).toBe(expected);
    },
  );

  it("accepts a body only with POST, of at most 65,536 bytes as compact JSON", () => {
    // The frame has 8 characters but 9 bytes, because é takes two bytes in UTF-8; hence the extra
    // 1. For 65,537 bytes the text has only 65,536 characters, so counting characters would
    // wrongly accept it.
    const bodyOf = (bytes: number) => ({ é: "x".repeat(bytes - '{"é":""}'.length - 1) });
    expect(verdict({ method: "POST", body: bodyOf(65_536) })).toBe("accepted");
    expect(verdict({ method: "POST", body: bodyOf(65_537) })).toBe(`body: ${BODY_MESSAGE}`);
    // The rule concerns two fields together, so the issue has an empty path and the text starts
    // with the colon.
    expect(verdict({ body: {} })).toBe(": Only POST requests can send a JSON body.");
  });

  it.each([
    [500, "accepted"],
    [501, "body: Nest the JSON request body at most 500 levels deep."],
    [20_000, "body: Nest the JSON request body at most 500 levels deep."],
  ])("checks a body with %i nested levels: %s", (levels, expected) => {
    // The outer object is the first level and the arrays make up the rest. Even 20,000 levels take
    // only about 40,000 bytes, so the size limit cannot be what refuses them.
    const body = JSON.parse(`{"a":${"[".repeat(levels - 1)}${"]".repeat(levels - 1)}}`);
    expect(verdict({ method: "POST", body })).toBe(expected);
  });

  it("reports only the first invalid field", () => {
    const headers = [{ name: "Authorization", value: "x" }];
    // The headers stand first in the input, yet the path is reported first, so the order does not
    // come from the input.
    const wrong = { headers, path: "../x", body: { x: "x".repeat(70_000) }, columns: "none" };
    expect(verdict(wrong)).toBe(`path: ${PATH_MESSAGE}`);
    expect(verdict({ ...wrong, path: "x" })).toBe(`headers: ${HEADER_MESSAGE}`);
  });

  it("refuses lists that are too long", () => {
    const pair = { name: "a", value: "" };
    const column = { name: "a", path: ["a"], type: "json" };
    const limits = { query: [pair, 100], headers: [pair, 30], rowsPath: ["a", 32] } as const;
    for (const [field, [item, most]] of Object.entries({ ...limits, columns: [column, 200] })) {
      // Each list is tried at its limit and with one item more. The items are all equal, so
      // repeated names are accepted too.
      expect(verdict({ [field]: Array(most as number).fill(item) })).toBe("accepted");
      expect(verdict({ [field]: Array((most as number) + 1).fill(item) })).toMatch(`${field}: `);
    }
  });

  // The braces are required and the name must not start with a digit. The path of the minimal
  // request does not contain the placeholder, and that is accepted.
  it.each([
    ["{page}", true],
    ["{1page}", false],
    ["page", false],
  ])(
    'accepts "%s" as the placeholder of the page number in the path: %s',
    (placeholder, isAccepted) => {
      const placement = { type: "path", placeholder };
      const pagination = {
        type: "page-number",
        placement,
        initialPage: 0,
        continuationPath: ["m"],
      };
      expect(verdict({ pagination }) === "accepted").toBe(isAccepted);
    },
  );

  // The rules hold in both directions, including the one that joins method and body.
  it("also refuses to encode an invalid request", () => {
    const write = Schema.encodeUnknownEither(ExternalHttpSourceRequestSchema);
    const request = Either.getOrThrow(read(minimal));
    expect(Either.getOrThrow(write(request))).toEqual(request);
    expect(String(write({ ...request, path: "../x" }))).toContain(PATH_MESSAGE);
    expect(String(write({ ...request, body: {} }))).toContain("Only POST requests");
  });
});

it("a connection accepts only a short data URL of an image as its icon", () => {
  const isAccepted = (iconDataUrl: string) =>
    Schema.is(ExternalHttpConnectionSchema)({
      name: "Shop",
      baseUrl: "https://shop.example",
      iconDataUrl,
      auth: { type: "api_key_header", headerName: "X-Shop" },
      enabled: true,
      revision: "1",
      defaultHeaders: [],
    });
  // The limit of 44,000 characters covers the whole data URL with its prefix, since `padEnd` fills
  // up to a total length.
  const png = "data:image/png;base64,".padEnd(44_000, "A");
  expect(isAccepted(png)).toBe(true);
  expect(isAccepted(`${png}A`)).toBe(false);
  expect(isAccepted("data:image/bmp;base64,AAAA")).toBe(false);
});
