/*
 * Runs every source of the registry through the same checks, then a few connectors through special
 * cases. Most of it uses a canned host that answers from `SAMPLES`; the tests of paging, of
 * credentials and of leaked tokens use a loopback server or real requests instead. Errors and
 * spans are collected by `traced`, so that a test can search both for the secret. A new connector
 * needs an entry in `SAMPLES` under its id, at the same position as in the registry.
 */
import type { RequestListener } from "node:http";
import { inspect } from "node:util";
import { Effect, Schema, Tracer } from "effect";
import { describe, expect, it } from "vitest";
import { loopbackServer } from "../../base/testing/loopback-server.ts";
import { DcpConnectorManifest } from "../contract/connector-manifest.ts";
import { DcpBuiltInConnectors } from "./built-in-connectors.ts";
import {
  type CannedRun,
  SECRET,
  SETTINGS,
  cannedHost,
  runSource,
} from "./frame/testing/canned-host.ts";
import { SAMPLES } from "./frame/testing/sample-answers.ts";

/**
 * Runs while the tests are being collected, because `describe.each` needs the list of sources
 * before any test starts.
 */
const { all, byId, table } = Effect.runSync(
  Effect.provide(DcpBuiltInConnectors, DcpBuiltInConnectors.layer),
);

const sources = all.flatMap((connector) =>
  connector.manifest.sources.map((definition) => {
    const id = connector.manifest.connectorId;
    // A sample belongs to a connector, not to a source, so the sources of a connector share one
    // input and one answer. Without an input, the empty object must do.
    const { input = {}, answer } = SAMPLES[id]!;
    /**
     * Gives the same reply to HTTP requests and to `runAmplitudeReport`, which Amplitude's
     * connector calls instead.
     */
    const runWith = (reply: (request: any) => unknown): CannedRun => ({
      source: definition.sourceKey,
      input,
      answer: reply,
      capabilities: { runAmplitudeReport: (report) => Effect.sync((): any => reply(report)) },
    });
    return {
      name: `${id} ${definition.sourceKey}`,
      id,
      connector,
      definition,
      input,
      answer,
      runWith,
      ...cannedHost(connector),
    };
  }),
);

it("the registry lists twelve connectors with 45 sources in a fixed order, and finds them by id", () => {
  // Compares arrays, so the order counts as well as the ids.
  expect(Object.keys(table)).toEqual(Object.keys(SAMPLES));
  expect([...byId.values()]).toEqual(all);
  expect(sources).toHaveLength(45);
  // Decoding must return an equal value, which shows that a manifest is valid and that decoding
  // changes nothing in it.
  for (const { manifest } of all)
    expect(Schema.decodeUnknownSync(DcpConnectorManifest)(manifest)).toEqual(manifest);
});

describe.each(sources)(
  "the source $name",
  ({ id, connector, definition, input, answer, runWith, run, failure }) => {
    it("returns rows that match its schema, without a secret in its fingerprint", async () => {
      // The input is decoded before the run, so the connector must also accept input that its own
      // schema has already processed.
      const decoded = Schema.decodeUnknownSync(connector.inputSchemas[definition.inputSchemaKey]!)(
        input,
      );
      const { rows, schema, fingerprint, keyParts, content } = await run({
        ...runWith(answer),
        input: decoded,
      });
      // The expected list has one element, so the sample must give exactly one row, with its
      // columns in the order of the schema.
      expect(rows.map(Object.keys)).toEqual([schema.fields.map(({ name }) => name)]);
      // Only a declared strategy has a schema to compare. For other strategies the empty object
      // matches anything.
      expect(definition.schemaStrategy).toMatchObject(
        definition.schemaStrategy.type === "declared" ? { schema } : {},
      );
      // The fingerprint can have further key parts, but it must begin with these.
      expect(fingerprint.keyParts.slice(0, keyParts.length)).toEqual(keyParts);
      expect(content + fingerprint.keyParts.join()).not.toContain(SECRET);
    });

    it("fails when the vendor's answer has an unexpected form", async () => {
      expect(await failure(runWith(() => "<html>"))).toMatchObject({
        _tag: "DcpSourceError",
        phase: "execute",
        connectorId: id,
        message: expect.stringMatching(/did not (match|include)|not a JSON object/),
      });
    });
  },
);

describe.each(sources.filter(({ id }) => id !== "amplitude" && id !== "kalshi"))(
  "the source $name, which needs credentials",
  ({ id, connector, runWith, failure }) => {
    it("fails without credentials before it sends any request", async () => {
      // If a request were sent, the run would fail with `asked` instead of the message about the
      // configuration.
      const { message } = await failure({ ...runWith(() => new Error("asked")), settings: null });
      expect(message).toMatch(
        id === "google-analytics"
          ? /^Choose and verify/
          : /is not configured for this organization/,
      );
    });

    it("redacts credentials in error messages, and keeps them out of spans", async () => {
      const refused = runWith(() => new Error(`No such key: ${SECRET}`));
      const { error, spans } = await traced(runSource(connector, refused));
      expect(error.message).toBe("No such key: [REDACTED]");
      // `inspect` without a depth limit also prints nested causes, where the secret could remain
      // although the message is redacted.
      expect(inspect(error, { depth: null }) + spans).not.toContain(SECRET);
    });
  },
);

it.each(["confluence", "fireflies", "hubspot", "kalshi", "sentry", "stripe", "zoho-desk"])(
  "%s treats null like a missing field, and finds no source called constructor",
  async (id) => {
    const { connector, definition, answer, run, failure } = sources.find(
      (source) => source.id === id,
    )!;
    const form = connector.inputSchemas[definition.inputSchemaKey] as unknown as Schema.Struct<{}>;
    // Sets every field of the input schema to null. The key parts must then equal those of a run
    // without input.
    const input = Object.fromEntries(Object.keys(form.fields).map((name) => [name, null]));
    const source = definition.sourceKey;
    expect((await run({ source, input, answer })).keyParts).toEqual(
      (await run({ source, answer })).keyParts,
    );
    // Plain objects inherit a member `constructor`, so a lookup that accepts inherited members
    // would find a source here.
    expect(await failure({ source: "constructor" })).toMatchObject({
      phase: "normalize",
      message: `Unknown ${connector.manifest.label} source key: constructor`,
    });
  },
);

describe.each([
  {
    id: "confluence",
    source: "pages",
    // The first page links to a next one and the second does not, which gives two rows.
    page: (index: number) => ({
      results: [{ id: `${index}` }],
      _links: index === 0 ? { next: "/wiki/api/v2/pages?cursor=2" } : {},
    }),
    authorization: `Basic ${Buffer.from(`zoë@example.com:${SECRET}`).toString("base64")}`,
    rowCount: 2,
  },
  {
    id: "sentry",
    source: "errors",
    // A page of 100 rows is full, so another is requested. The second has one row and ends the
    // paging: 100 + 1 = 101.
    page: (index: number) => ({ data: Array.from({ length: index === 0 ? 100 : 1 }, () => ({})) }),
    authorization: `Bearer ${SECRET}`,
    rowCount: 101,
  },
])("the connector $id over real HTTP", ({ id, source, page, authorization, rowCount }) => {
  // The `ë` in the email shows that Basic credentials are encoded as UTF-8, as in the expected
  // header. The access token is empty, so that header can only come from the email and the API
  // token.
  const settingsFor = (url: string) => ({
    ...SETTINGS,
    accessToken: "",
    email: "zoë@example.com",
    apiToken: SECRET,
    siteUrl: `${url}/wiki/home`,
    baseUrl: `${url}//`,
  });

  it("reads all pages with its credentials", async () => {
    const seen: unknown[] = [];
    // `push` returns the new length, so the first request gets page 0 and the second page 1.
    const { url } = await loopbackServer((request, response) =>
      response.end(JSON.stringify(page(seen.push(request.headers.authorization) - 1))),
    );
    const { rows } = await Effect.runPromise(
      runSource(table[id]!, { source, settings: settingsFor(url) }),
    );
    expect(rows).toHaveLength(rowCount);
    // Exactly two requests arrived, and the second carried the credentials too.
    expect(seen).toEqual([authorization, authorization]);
  });

  it("reports the error of a later page, and keeps the secret out of all spans", async () => {
    let requests = 0;
    const { url } = await loopbackServer((request, response) =>
      requests++ === 0
        ? response.end(JSON.stringify(page(0)))
        : response.writeHead(401).end(`Unknown: ${request.headers.authorization}`),
    );
    const { error, spans } = await traced(
      runSource(table[id]!, { source, settings: settingsFor(url) }),
    );
    // The server repeats the whole header. The scheme may stay in the message, but what follows it
    // must be replaced.
    expect(error.message).toMatch(
      /^Authentication failed\. Reconnect the connector or update its credentials\. Vendor response: Unknown: \w+ \[REDACTED\]$/,
    );
    expect(spans).toContain("dcp.fetchJson");
    // Searches for the credentials as they were sent. For Confluence this is the Base64 text, in
    // which the plain secret would not be found.
    expect(spans).not.toContain(authorization.split(" ")[1]);
  });
});

// The padded text has 2,002 characters and ends with the secret. A cut after 2,000 leaves the
// secret without its last two characters, which a search for the whole secret would miss.
it.each<[string, RequestListener]>([
  [
    "an answer of another shape",
    (request, response) => response.end(JSON.stringify(request.headers)),
  ],
  [
    "a refusal that is cut", // after 2,000 characters, so without the end of the secret
    (_, response) => response.writeHead(500).end(SECRET.padStart(2_002, "x")),
  ],
  ["bytes that are no HTTP", ({ socket }) => socket.end(`Unknown ${SECRET}\r\n\r\n`)],
])("keeps a token out of errors and spans if the vendor returns it in %s", async (_, vendor) => {
  const settings = { ...SETTINGS, baseUrl: (await loopbackServer(vendor)).url };
  const { error, spans } = await traced(runSource(table.sentry!, { source: "logs", settings }));
  // Looks for the shortened secret, which also finds the whole one. `customInspect: false` prints
  // the members of the error themselves, not a form that the error chooses.
  expect(inspect(error, { depth: null, customInspect: false }) + spans).not.toContain(
    SECRET.slice(0, -2),
  );
});

// The line break makes the header invalid, so the request must fail for that reason, before the
// address matters.
it("keeps a token that is no valid header value out of errors and spans", async () => {
  const settings = {
    ...SETTINGS,
    baseUrl: "http://127.0.0.1:9",
    authToken: `${SECRET}\n${SECRET}\n`,
  };
  const { error, spans } = await traced(runSource(table.sentry!, { source: "logs", settings }));
  expect(error.message).toContain("invalid header value");
  expect(inspect(error, { depth: null }) + spans).not.toContain(SECRET);
});

// The percent sign must be encoded too: the URL parser reads `%2e%2e` as `..` and would drop a
// segment, while `%252e%252e` stays a name.
it.each([
  {
    id: "notion",
    source: "database",
    input: { databaseId: "../users?x=" },
    path: "/v1/databases/..%2Fusers%3Fx%3D",
  },
  {
    id: "sentry",
    source: "logs",
    settings: { ...SETTINGS, orgSlug: "a/../b" },
    path: "/api/0/organizations/a%2F..%2Fb/events/",
  },
  {
    id: "kalshi",
    source: "candlesticks",
    input: { seriesTicker: "%2e%2e", marketTicker: "a#b" },
    path: "/trade-api/v2/series/%252e%252e/markets/a%23b/candlesticks",
  },
])(
  "encodes an identifier in a URL of $id as a single path segment",
  async ({ id, path, ...run }) => {
    const { requests } = await cannedHost(table[id]!).run({ ...run, answer: SAMPLES[id]!.answer });
    expect(requests[0]?.path).toBe(path);
  },
);

it.each([".", "..", "\ud800"])(
  "refuses the identifier %j, which cannot be a path segment",
  async (databaseId) => {
    const { cause } = await cannedHost(table.notion!).failure({
      source: "database",
      input: { databaseId },
      answer: () => ({}),
    });
    expect(cause).toMatchObject({
      _tag: "NotionError",
      message: `"${databaseId}" is not a valid identifier.`,
    });
  },
);

it.each(["filter", "databaseId"])(
  "reports an ordinary error when the field %s is nested too deeply",
  async (field) => {
    // Builds 20,000 nested objects, a depth at which recursive code can exhaust the stack. The run
    // must still end with a `DcpSourceError`.
    const deep = JSON.parse(`${'{"and":'.repeat(20_000)}1${"}".repeat(20_000)}`);
    const { _tag } = await cannedHost(table.notion!).failure({
      source: "database",
      input: { databaseId: "db", [field]: deep },
    });
    expect(_tag).toBe("DcpSourceError");
  },
);

/** Returns the error of a failed run, and the contents of all its spans as text. */
async function traced<Failure>(run: Effect.Effect<unknown, Failure>) {
  const spans: Tracer.Span[] = [];
  const native = Effect.runSync(Effect.tracer);
  // Passes each span on to the native tracer and also keeps it in the list. `push` returns the new
  // length, so the index minus 1 is the span just added.
  const tracer = Tracer.make({
    context: (evaluate) => evaluate(),
    span: (...args) => spans[spans.push(native.span(...args)) - 1]!,
  });
  // `flip` turns the expected failure into the result. A run that succeeds therefore rejects here,
  // and the test fails.
  const error = await Effect.runPromise(Effect.withTracer(Effect.flip(run), tracer));
  // The spans are printed only after the run, when their attributes and their final status, which
  // includes the cause of a failure, are known.
  return {
    error,
    spans: inspect(
      spans.map(({ name, attributes, status }) => [name, attributes, status]),
      { depth: null },
    ),
  };
}
