/** The Zoho Desk connector: reads an organisation's tickets, contacts, agents and departments. */
import { Context, Data, Effect, Layer, Schema } from "effect";
import { stringOrNull } from "../../../base/untyped-values.ts";
import { FreeRecord } from "../../contract/fields.ts";
import { declaredSchemaWithId } from "../../kit/tabular-schema.ts";
import { readRow } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { type Settings, resolveConnection } from "../frame/credentials.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { decodeAnswer, vendorFetch, withQuery, withoutTrailingSlashes } from "../frame/requests.ts";
import { RowCollector } from "../frame/row-collector.ts";
import { withSecretSpan } from "../frame/secrecy.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { type ZohoDeskInput, normalizeZohoDeskInput, zohoDeskQueryInput } from "./input.ts";
import { type ZohoDeskSource, zohoDeskSources } from "./sources.ts";

/**
 * Used for both the cache policy and the fingerprint, so that the two expire on the same schedule.
 */
const TTL_SECONDS = 900;
/**
 * Matters only for a `limit` below 10. With larger pages `LAST_INDEX` ends the loop first or at
 * the same point: after 50 pages of 100, or 25 pages of 200.
 */
const MAX_PAGES = 500;
/** Zoho refuses pages that start after this index, which would make the whole run fail. */
const LAST_INDEX = 4_999;
/** The token is sent only to these hosts, even if a connection names another one. */
const API_DOMAINS = new Set([
  "https://desk.zoho.com",
  "https://desk.zoho.in",
  "https://desk.zoho.com.au",
  "https://desk.zohocloud.ca",
  "https://desk.zoho.sa",
  "https://desk.zoho.jp",
  "https://desk.zoho.com.cn",
  "https://desk.zoho.eu",
  "https://desk.zoho.sg",
  "https://desk.zoho.ae",
]);
/**
 * Maps the names used in this code to the names under which the secrets are stored.
 * `ZohoDeskConnection` takes its members from these keys, so a key added here must also be
 * returned by `connectionFromValues`, or the types no longer fit.
 */
const SECRET_KEYS = {
  accessToken: "zohoDeskAccessToken",
  orgId: "zohoDeskOrgId",
  apiDomain: "zohoDeskApiDomain",
};

/**
 * Shared by the source lookup, the connection check and the decoding of answers, so a caller can
 * handle these failures by one tag.
 */
class ZohoDeskError extends Data.TaggedError("ZohoDeskError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

type ZohoDeskConnection = Readonly<Record<keyof typeof SECRET_KEYS, string>>;

const findSource = sourceFinder("Zoho Desk", ZohoDeskError, zohoDeskSources);

/**
 * The manifest is built from `zohoDeskSources`, so a new entry there appears here without further
 * changes. `normalizeInput` produces the `ZohoDeskInput` that `render`, `fingerprint` and
 * `execute` take, and they rely on it: fields that the source does not use are already empty.
 */
export const zohoDeskConnector = firstPartyConnector<ZohoDeskInput>({
  manifest: firstPartyManifest({
    connectorId: "zoho-desk",
    label: "Zoho Desk",
    description: "Pull external support tickets, contacts, agents, and departments from Zoho Desk.",
    sources: Object.entries(zohoDeskSources).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      inputSchemaKey: "zohoDeskQueryInput",
      schemaStrategy: { type: "declared", schema: declaredSchemaWithId(source.columns) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 120_000,
        maxRowsPerExecution: MAX_ROWS,
        notes: source.notes,
      }),
    })),
  }),
  inputSchemas: { zohoDeskQueryInput },
  // The source is looked up first because its `filters` decide which fields of the form are kept.
  normalizeInput: (input, { sourceKey }) =>
    Effect.flatMap(findSource(sourceKey), ({ filters }) =>
      normalizeZohoDeskInput(input, sourceKey, filters),
    ),
  render: (input) =>
    contentLine(`Zoho Desk ${input.sourceKey}`, {
      departments: input.departmentIds,
      status: input.status,
      channel: input.channel,
      priority: input.priority,
      assignee: input.assignee,
      receivedInDays: input.receivedInDays,
      agentStatus: input.agentStatus,
      departmentEnabled: input.departmentEnabled,
      maxRows: input.maxRows,
    }),
  // `execute` puts the result of the same function into its answer, so the fingerprint computed
  // beforehand and the one returned with the rows are built from the same parts.
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  execute: Effect.fn("Dcp.ZohoDesk.execute")(function* (input, context, options) {
    const connection = yield* resolveConnection(
      context,
      "zoho-desk",
      SECRET_KEYS,
      connectionFromValues,
    ).pipe(withSecretSpan("ZohoDesk.resolveConnection"));
    // No connection means that no complete set of values was found. An unsupported domain does not
    // get this far, because `connectionFromValues` fails with its own message.
    if (!connection)
      return yield* new ZohoDeskError({
        message:
          "Zoho Desk is not configured for this organization. Add the organization and OAuth refresh credentials in Settings > Connectors.",
      });
    const source = yield* findSource(input.sourceKey);
    const table = new RowCollector(input, options);
    // `fetchRows` fills `table` as it goes and returns only the page count, so `table.rows` must
    // be read after it.
    const pagesFetched = yield* fetchRows(input, context, connection, source, table);
    return tableResult(
      table.rows,
      declaredSchemaWithId(source.columns),
      fingerprintOf(input, context),
      { pagesFetched },
    );
  }),
});

export class ZohoDesk extends Context.Tag("dcp/connectors/ZohoDesk")<
  ZohoDesk,
  FirstPartyConnector
>() {
  /**
   * The connector is a finished constant that needs no setup, so the layer only hands it out.
   */
  static readonly layer = Layer.succeed(this, zohoDeskConnector);
}

/**
 * Each input field that can change the rows must appear here, or two different queries would share
 * a fingerprint. Empty text becomes `all` through `||`, but `departmentEnabled` needs `??`: false
 * is a real filter and must differ from an unset one. `status` and `agentStatus` can share an
 * entry because no source uses both, and the source is part of the fingerprint.
 */
function fingerprintOf(input: ZohoDeskInput, context: FirstPartyContext) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": "desk-v1",
    organization: context.orgId,
    source: input.sourceKey,
    departments: input.departmentIds.join() || "all",
    status: input.status || input.agentStatus || "all",
    channel: input.channel || "all",
    priority: input.priority || "all",
    assignee: input.assignee || "all",
    "received-in-days": input.receivedInDays ?? "all",
    "department-enabled": input.departmentEnabled ?? "all",
    "max-rows": input.maxRows,
  });
}

const connectionFromValues = Effect.fnUntraced(function* (settings: Settings) {
  const { accessToken, orgId, apiDomain: given } = settings;
  // All three values or none: a partial set gives undefined, so a token is never paired with an
  // organisation or a domain from elsewhere.
  if (!accessToken || !orgId || !given) return undefined;
  const apiDomain = withoutTrailingSlashes(given);
  if (!API_DOMAINS.has(apiDomain))
    return yield* new ZohoDeskError({ message: `Unsupported Zoho Desk API domain: ${given}` });
  return { accessToken, orgId, apiDomain };
}, withSecretSpan("ZohoDesk.connectionFromValues"));

/** An empty page has no response body, which counts as null. */
const Page = Schema.NullOr(Schema.Struct({ data: Schema.Array(FreeRecord) }));

/** Reads rows into `table`. Returns the number of pages read. */
const fetchRows = Effect.fn("ZohoDesk.fetchRows")(function* (
  input: ZohoDeskInput,
  context: FirstPartyContext,
  { accessToken, orgId, apiDomain }: ZohoDeskConnection,
  source: ZohoDeskSource,
  table: RowCollector,
) {
  const headers = {
    Accept: "application/json",
    Authorization: `Zoho-oauthtoken ${accessToken}`,
    orgId,
  };
  const fetchJson = vendorFetch(context, { headers, secrets: [accessToken] });
  const path = `/api/v1/${input.sourceKey}`;
  const decodePage = decodeAnswer(
    Page,
    ZohoDeskError,
    `Zoho Desk response from ${path} did not include the expected data list.`,
  );
  // Fields that the source does not use are empty, so they are left out of the URL.
  const query = {
    ...source.fixedQuery,
    departmentIds: input.departmentIds.join(),
    status: input.status || input.agentStatus,
    channel: input.channel,
    priority: input.priority,
    assignee: input.assignee,
    receivedInDays: input.receivedInDays,
    isEnabled: input.departmentEnabled,
  };
  // Fixed before the loop, because each start index is `pages * limit` and a size that changed
  // between pages would skip or repeat records. The table can lower the source's size: with
  // `maxRows` 5, agents are asked for 5 and not 200.
  const limit = table.pageSize(source.pageSize);
  let pages = 0;
  // Tests the start of the next page, not its end. With a limit of 100, the page from 4900 is
  // still read and the one from 5000 is not requested.
  while (!table.full && pages < MAX_PAGES && pages * limit <= LAST_INDEX) {
    const url = withQuery(apiDomain + path, { ...query, from: pages * limit, limit });
    const page = yield* fetchJson(url).pipe(
      Effect.flatMap(decodePage),
      Effect.withSpan("ZohoDesk.fetchPage"),
    );
    pages++;
    const records = page?.data ?? [];
    for (const record of records) {
      const row = readRow(source.columns, record);
      // The id serves as the key for dropping repeats. Pages are cut by position, so a record
      // created during the run can push one that was already read onto the next page. A row
      // without an id is added without a key.
      table.add(row, stringOrNull(row.id) || undefined);
    }
    // A short page is the last one. If the total is an exact multiple of the limit, one more
    // request is needed: 200 records at 100 a page are read from 0, 100 and 200, and the last
    // answer is empty.
    if (records.length < limit) break;
  }
  return pages;
});
