/** The HubSpot connector: reads the records, owners and deal pipelines of a CRM account. */
import { Context, Data, Effect, Layer, Schema } from "effect";
import { declaredSchemaWithId } from "../../kit/tabular-schema.ts";
import { type Column, readRow } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  type Step,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { resolveKey } from "../frame/credentials.ts";
import { MAX_ROWS, cappedMaxRows, maxRowsField, undecodedInput } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { type Query, decodeAnswer, vendorFetch, withQuery } from "../frame/requests.ts";
import { RowCollector } from "../frame/row-collector.ts";
import { withSecretSpan } from "../frame/secrecy.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { CrmPage, OwnersPage, Pipelines } from "./records.ts";
import { hubspotSources } from "./sources.ts";

const API = "https://api.hubapi.com";
/**
 * Lifetime in seconds of both the cache policy and the fingerprint.
 */
const TTL_SECONDS = 900;
const PAGE_SIZE = 100;
/**
 * Ends a list whose cursors never run out. At 100 records a page this allows 60,000 records.
 */
const MAX_PAGES = 600;
/**
 * Wait between two pages of a list, in milliseconds; the requests of a run thus stay below five
 * per second.
 */
const PAUSE_MS = 220;

class HubSpotError extends Data.TaggedError("HubSpotError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/**
 * A status that is not listed yields undefined from `formatHttpError`, so no special text is
 * supplied for it.
 */
const HTTP_ERRORS: Readonly<Record<number, string>> = {
  401: "HubSpot rejected the access token. Reconnect HubSpot in Settings > Connections.",
  403: "The HubSpot connection is missing a scope required for this source. Update the private app scopes, then refresh again.",
};

const hubspotListInput = Schema.Struct({ maxRows: maxRowsField(0) }).annotations({
  identifier: "hubspotListInput",
});

interface HubSpotInput {
  readonly sourceKey: string;
  readonly maxRows: number;
}

/**
 * What the readers below share. They add their rows to `table` and return nothing, so `execute`
 * takes the rows from there.
 */
interface Run {
  readonly context: FirstPartyContext;
  readonly accessToken: string;
  readonly columns: readonly Column[];
  readonly table: RowCollector;
}

const findSource = sourceFinder("HubSpot", HubSpotError, hubspotSources);

/**
 * Normalizing reduces the form to a source key and a row limit, the only two things that
 * distinguish one input from another. `execute` then resolves the token, picks a reader by the
 * kind of the source, and returns the rows that the reader collected.
 */
export const hubspotConnector = firstPartyConnector<HubSpotInput>({
  formatHttpError: ({ status }) => HTTP_ERRORS[status],
  manifest: firstPartyManifest({
    connectorId: "hubspot",
    label: "HubSpot",
    description:
      "Pull contacts, companies, deals, tickets, notes, owners, and deal pipelines from HubSpot CRM.",
    sources: Object.entries(hubspotSources).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      documentation: source.documentation,
      inputSchemaKey: "hubspotListInput",
      schemaStrategy: { type: "declared", schema: declaredSchemaWithId(source.columns) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 120_000,
        maxRowsPerExecution: MAX_ROWS,
        notes: source.notes,
      }),
    })),
  }),
  inputSchemas: { hubspotListInput },
  normalizeInput: Effect.fnUntraced(function* (input, { sourceKey }) {
    // The source is checked before the form, so an unknown source is reported even if the form is
    // invalid as well.
    yield* findSource(sourceKey);
    const { maxRows } = yield* undecodedInput(hubspotListInput, input);
    return { sourceKey, maxRows: cappedMaxRows(maxRows) };
  }),
  render: ({ sourceKey, maxRows }) => contentLine(`HubSpot ${sourceKey}`, { maxRows }),
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  execute: Effect.fnUntraced(function* (input, context, options) {
    // Resolved before the source is looked up or a request is made; without a token the run ends
    // with the message below.
    const accessToken = yield* resolveKey(
      context,
      "hubspot",
      "accessToken",
      "hubspotAccessToken",
    ).pipe(withSecretSpan("HubSpot.resolveConnection"));
    if (!accessToken)
      return yield* new HubSpotError({
        message:
          "HubSpot is not configured for this organization. Add a private app access token in Settings > Connectors.",
      });
    const source = yield* findSource(input.sourceKey);
    const run = {
      context,
      accessToken,
      columns: source.columns,
      table: new RowCollector(input, options),
    };
    // For CRM sources the source key doubles as the object type in the request path, so a key such
    // as "companies" must be HubSpot's own name. The last branch covers the two kinds that share
    // the pipelines endpoint.
    if (source.kind === "crm")
      yield* fetchHubSpotCrmRows(run, input.sourceKey, source.associations);
    else if (source.kind === "owners") yield* fetchHubSpotOwnerRows(run);
    else yield* fetchHubSpotPipelineRows(run, source.kind);
    // The rows are read after the reader has finished. The schema is built from the same columns
    // as in the manifest.
    return tableResult(
      run.table.rows,
      declaredSchemaWithId(source.columns),
      fingerprintOf(input, context),
    );
  }),
});

export class HubSpot extends Context.Tag("dcp/connectors/HubSpot")<HubSpot, FirstPartyConnector>() {
  static readonly layer = Layer.succeed(this, hubspotConnector);
}

/**
 * The organization is included, so two organizations asking for the same source and limit do not
 * share a fingerprint.
 */
function fingerprintOf({ sourceKey, maxRows }: HubSpotInput, context: FirstPartyContext) {
  return expiringFingerprint(context, TTL_SECONDS, {
    organization: context.orgId,
    source: sourceKey,
    "max-rows": maxRows,
  });
}

function fetchHubSpotCrmRows(run: Run, objectType: string, associations: readonly string[]) {
  // Collects the names to request from the column paths: `properties.email` gives "email", while
  // `createdAt` and the bare `properties` column give nothing. A column whose path lies elsewhere
  // is thus never requested as a property.
  const properties = run.columns.flatMap(({ path }) =>
    path[0] === "properties" ? path.slice(1) : [],
  );
  // `join` without an argument separates the names with commas.
  const query = { properties: properties.join(), associations: associations.join() };
  const decode = decoderFor(CrmPage, `CRM response for ${objectType}`);
  return readList(run, `/crm/v3/objects/${objectType}`, query, decode).pipe(
    Effect.withSpan("HubSpot.fetchCrmRows"),
  );
}

/**
 * Owners need no properties or associations, so the query is empty; `readList` still adds the
 * limit, the archived flag and the cursor.
 */
function fetchHubSpotOwnerRows(run: Run) {
  return readList(run, "/crm/v3/owners", {}, decoderFor(OwnersPage, "owners response")).pipe(
    Effect.withSpan("HubSpot.fetchOwnerRows"),
  );
}

/**
 * Makes a single request without paging. Both sources use the same answer: one row for each
 * pipeline, or one for each stage.
 */
const fetchHubSpotPipelineRows = Effect.fn("HubSpot.fetchPipelineRows")(function* (
  run: Run,
  kind: "pipelines" | "pipeline_stages",
) {
  const { results } = yield* Effect.flatMap(
    fetchHubSpotJson(run, "/crm/v3/pipelines/deals", {}),
    decoderFor(Pipelines, "deal pipelines response"),
  );
  // A pipeline with three stages gives three records. `pipeline_id` comes after the spread, so the
  // id of the enclosing pipeline wins over a member of that name in the stage.
  const records =
    kind === "pipelines"
      ? results
      : results.flatMap(({ id, stages }) => stages.map((stage) => ({ ...stage, pipeline_id: id })));
  for (const record of records) run.table.add(readRow(run.columns, record));
});

/**
 * Reads a list page by page into the table until it is full, the cursor ends or repeats, or
 * `MAX_PAGES` is reached. Each page is decoded before its rows are added, so a malformed page adds
 * none, and the error ends the run.
 */
const readList = Effect.fnUntraced(function* (
  run: Run,
  path: string,
  query: Query,
  decode: (answer: unknown) => Step<typeof CrmPage.Type | typeof OwnersPage.Type>,
) {
  const { table, columns } = run;
  let after = "";
  for (let pages = 0; !table.full && pages < MAX_PAGES; pages++) {
    // Skipped before the first page, so a list of one page has no delay. Three pages start at 0,
    // 220 and 440 ms.
    if (pages > 0) yield* Effect.sleep(PAUSE_MS);
    // `after` follows the spread, so the query of a source cannot replace the cursor.
    const answer = yield* fetchHubSpotJson(run, path, {
      limit: PAGE_SIZE,
      archived: false,
      ...query,
      after,
    });
    const { results, paging } = yield* decode(answer);
    for (const record of results) table.add(readRow(columns, record));
    // Runs after the rows were added, so the last page is kept. A cursor equal to the one just
    // used counts as the end of the list, since following it would read the same page again.
    if (!paging?.next?.after || paging.next.after === after) break;
    after = paging.next.after;
  }
});

/**
 * The token goes into the header and into `secrets`, and the call runs in a secret span. Lists and
 * pipelines both pass through here, so this handling applies to all data requests of the
 * connector.
 */
function fetchHubSpotJson({ context, accessToken }: Run, path: string, query: Query) {
  const headers = { Authorization: `Bearer ${accessToken}`, Accept: "application/json" };
  const fetchJson = vendorFetch(context, { headers, secrets: [accessToken] });
  return fetchJson(withQuery(API + path, query)).pipe(withSecretSpan("HubSpot.fetchJson"));
}

/**
 * Builds a decoder that can be used for many pages. The subject completes the message, as in
 * "HubSpot owners response did not match the documented list shape."
 */
function decoderFor<Answer>(shape: Schema.Schema<Answer>, subject: string) {
  return decodeAnswer(
    shape,
    HubSpotError,
    `HubSpot ${subject} did not match the documented list shape.`,
  );
}
