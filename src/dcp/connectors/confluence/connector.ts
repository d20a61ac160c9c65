/** The Confluence connector: reads spaces, content, comments and labels, page by page. */
import { Context, Effect, Layer, Schema } from "effect";
import { FreeRecord } from "../../contract/fields.ts";
import { declaredSchemaWithId } from "../../kit/tabular-schema.ts";
import { readRow, valueAt } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { decodeAnswer, optionalMember, vendorFetch, withQuery } from "../frame/requests.ts";
import { RowCollector } from "../frame/row-collector.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { type ConfluenceInput, confluenceQueryInput, normalizeConfluenceInput } from "./input.ts";
import {
  type ConfluenceConnection,
  ConfluenceError,
  resolveConfluenceConnection,
  resolveConfluenceNextUrl,
} from "./site.ts";
import { type ConfluenceSource, confluenceSourceProfiles } from "./sources.ts";

/**
 * Offers the Confluence sources through one connector, whose steps share the normalized input.
 * `execute` resolves the connection, looks up the source and follows the pagination links, while a
 * RowCollector gathers rows until it is full. The fingerprint step and `execute` use the same
 * function for the request's identity, so both describe a request by the same parts. The source's
 * column list serves for reading the rows as well as for the declared schema.
 */
const TTL_SECONDS = 900;
/**
 * Upper limit for one page. The collector lowers it for small requests: with maxRows 2, the query
 * says `limit=2`.
 */
const PAGE_SIZE = 250;
/**
 * Reaching this count ends the read without an error, and the rows gathered so far are returned.
 * At 250 rows a page that is 50,000 rows at most.
 */
const MAX_PAGES = 200;
/**
 * Waited before each request, the first included. A read of 200 pages spends 25,000 ms on pauses,
 * which has to fit in the 120,000 ms default timeout.
 */
const PAUSE_MS = 125;

const findSource = sourceFinder("Confluence", ConfluenceError, confluenceSourceProfiles);

export const confluenceConnector = firstPartyConnector<ConfluenceInput>({
  manifest: firstPartyManifest({
    connectorId: "confluence",
    label: "Confluence",
    description: "Pull Confluence Cloud spaces, content, comments, and labels through REST API v2.",
    sources: Object.entries(confluenceSourceProfiles).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      inputSchemaKey: "confluenceQueryInput",
      schemaStrategy: { type: "declared", schema: declaredSchemaWithId(source.columns) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 120_000,
        maxRowsPerExecution: MAX_ROWS,
        notes: source.notes,
      }),
    })),
  }),
  inputSchemas: { confluenceQueryInput },
  // The source is looked up first because its `usedFields` decide which form fields survive
  // normalization.
  normalizeInput: (input, { sourceKey }) =>
    Effect.flatMap(findSource(sourceKey), ({ usedFields }) =>
      normalizeConfluenceInput(input, sourceKey, usedFields),
    ),
  render: (input) =>
    contentLine(`Confluence ${input.sourceKey}`, {
      ids: input.ids,
      spaces: input.spaceIds,
      statuses: input.statuses,
      title: input.title,
      subtype: input.subtype,
      labelPrefixes: input.labelPrefixes,
      bodyFormat: chosenBodyFormat(input),
      maxRows: input.maxRows,
    }),
  // A missing connection is no error here: the fingerprint then says `unconfigured`. Only
  // `execute` refuses to go on without one.
  fingerprint: (input, context) =>
    Effect.map(resolveConfluenceConnection(context), (connection) =>
      confluenceFingerprint(input, context, connection),
    ),
  execute: Effect.fn("dcp.confluence.execute")(function* (input, context, options) {
    yield* Effect.annotateCurrentSpan("sourceKey", input.sourceKey);
    const connection = yield* resolveConfluenceConnection(context);
    if (!connection)
      return yield* new ConfluenceError({
        message:
          "Confluence is not configured for this organization. Connect a Confluence Cloud site in Settings > Connectors.",
      });
    const source = yield* findSource(input.sourceKey);
    const table = new RowCollector(input, options);
    const pagesFetched = yield* collectConfluenceRows(input, context, connection, source, table);
    return tableResult(
      table.rows,
      declaredSchemaWithId(source.columns),
      confluenceFingerprint(input, context, connection),
      { pagesFetched },
    );
  }),
});

export class Confluence extends Context.Tag("dcp/connectors/Confluence")<
  Confluence,
  FirstPartyConnector
>() {
  static readonly layer = Layer.succeed(this, confluenceConnector);
}

/**
 * Empty filters are written as words such as `all`, so the parts have a value even when nothing
 * was entered. Lists are joined as given: ids `7,7,9` and `7,9` make different fingerprints. The
 * connection's identity keeps two sites of one organization apart.
 */
function confluenceFingerprint(
  input: ConfluenceInput,
  context: FirstPartyContext,
  connection: ConfluenceConnection | undefined,
) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": "confluence-rest-v2",
    organization: context.orgId,
    connection: connection?.identity ?? "unconfigured",
    source: input.sourceKey,
    ids: input.ids.join() || "all",
    spaces: input.spaceIds.join() || "all",
    statuses: input.statuses.join() || "default",
    title: input.title || "all",
    subtype: input.subtype || "all",
    "label-prefixes": input.labelPrefixes.join() || "all",
    "body-format": input.bodyFormat,
    "max-rows": input.maxRows,
  });
}

/**
 * Checks just the frame of an answer. Rows stay free records here, so their ids are checked later,
 * in the loop that reads them.
 */
const decodePage = decodeAnswer(
  Schema.Struct({
    results: Schema.Array(FreeRecord),
    _links: optionalMember(
      Schema.Struct({ next: optionalMember(Schema.String), base: optionalMember(Schema.String) }),
    ),
  }),
  ConfluenceError,
  "Confluence API response did not match the expected list shape.",
);

/** Reads rows into `table`. Returns the number of pages read. */
const collectConfluenceRows = Effect.fnUntraced(function* (
  input: ConfluenceInput,
  context: FirstPartyContext,
  { apiBaseUrl, authorization, secrets }: ConfluenceConnection,
  source: ConfluenceSource,
  table: RowCollector,
) {
  const headers = { Accept: "application/json", Authorization: authorization };
  const fetchJson = vendorFetch(context, { headers, secrets, pace: Effect.sleep(PAUSE_MS) });
  const format = chosenBodyFormat(input);
  // Serves as both the guard against loops and the page counter, so its size is also the returned
  // number of pages.
  const requested = new Set<string>();
  let url = withQuery(
    apiBaseUrl + source.endpoint,
    listQuery(input, source, table.pageSize(PAGE_SIZE)),
  );
  while (!table.full && requested.size < MAX_PAGES) {
    // Compares with all URLs requested so far, not just the last one, so a longer cycle of links
    // is caught too. It has to come before the `add` below.
    if (requested.has(url))
      return yield* new ConfluenceError({
        message: "Confluence pagination returned a repeated next URL.",
      });
    requested.add(url);
    const { results, _links } = yield* Effect.flatMap(fetchJson(url), decodePage);
    for (const result of results) {
      // Checked for each row, as a page may hold more rows than the table still has room for.
      if (table.full) break;
      // The id is the key by which the collector drops repeated rows, so a row with a numeric or
      // empty id fails the whole read.
      if (typeof result.id !== "string" || result.id === "") {
        return yield* new ConfluenceError({
          message: `Confluence ${input.sourceKey} response included a row without an id.`,
        });
      }
      // Lifts the chosen format up one level: `{ storage: { value: "x" } }` becomes `{ value: "x"
      // }`, so the column path `body.value` fits every format. Without a format, `body` is
      // undefined and replaces whatever the row had.
      const body = format && valueAt(result, "body", format);
      table.add(readRow(source.columns, { ...result, body }), result.id);
    }
    // An empty page ends the read even if it has a next link. A short page does not, since only
    // the link tells whether more follows.
    if (!_links?.next || results.length === 0) break;
    // The link is used whole, with its own query. The filters from `listQuery` are not added
    // again.
    url = yield* resolveConfluenceNextUrl(_links.next, apiBaseUrl);
  }
  return requested.size;
});

/**
 * Builds one set of parameters for all sources. Filters that a source does not use are empty after
 * normalization, and `withQuery` leaves them out of the URL.
 */
function listQuery(
  input: ConfluenceInput,
  { idParameter = "id" }: ConfluenceSource,
  limit: number,
) {
  // Spaces get a single status: the input `current, archived` sends `status=current` for spaces,
  // but `status=current,archived` (encoded) for pages.
  const ofSpaces = input.sourceKey === "spaces";
  return {
    limit,
    [idParameter]: input.ids.join(),
    "space-id": input.spaceIds.join(),
    status: ofSpaces ? input.statuses[0] : input.statuses.join(),
    title: input.title,
    subtype: input.subtype,
    prefix: input.labelPrefixes.join(),
    "body-format": chosenBodyFormat(input),
    "description-format": ofSpaces ? "plain" : undefined,
  };
}

/**
 * Turning `none` into undefined removes the format from the query, the rendered line and the body
 * lookup alike.
 */
function chosenBodyFormat({ bodyFormat }: ConfluenceInput): string | undefined {
  return bodyFormat === "none" ? undefined : bodyFormat;
}
