/** The Fireflies connector: reads transcripts and users, within the plan's limit on requests. */
import { Context, Effect, Layer } from "effect";
import { readRow } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { resolveConnection } from "../frame/credentials.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { RowCollector } from "../frame/row-collector.ts";
import { withSecretSpan } from "../frame/secrecy.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { FirefliesError, fetchList } from "./graphql.ts";
import {
  type FirefliesInput,
  firefliesTranscriptInput,
  firefliesUsersInput,
  normalizeFirefliesInput,
} from "./input.ts";
import { type FirefliesSource, firefliesSourceProfiles, schemaOf } from "./sources.ts";

/**
 * Reads Fireflies lists over GraphQL and turns their records into rows, with the organization's
 * plan setting how many pages are read and how fast. `execute` resolves the API key and plan, then
 * takes one of two routes: a single request for users, or offset pagination for the sources built
 * on transcripts. Both routes fill the same RowCollector and return diagnostics of the same shape.
 * The source profile supplies the query, the split into records and the columns, so the routes
 * know nothing about single sources.
 */
const TTL_SECONDS = 3_600;
const FREE_PLAN = { name: "free", maxPages: 10, pauseMs: 0 };
/**
 * `pauseMs` is the wait between two pages. A full read of 50 pages at 1,100 ms waits 49 times,
 * 53,900 ms in all, which has to fit in the 300,000 ms default timeout.
 */
const PAID_PLANS = [
  { name: "pro", maxPages: 50, pauseMs: 0 },
  { name: "business", maxPages: 50, pauseMs: 1_100 },
  { name: "enterprise", maxPages: 50, pauseMs: 1_100 },
];

interface FirefliesConnection {
  readonly apiKey: string;
  readonly plan: typeof FREE_PLAN;
}

const findSource = sourceFinder("Fireflies", FirefliesError, firefliesSourceProfiles);

export const firefliesConnector = firstPartyConnector<FirefliesInput>({
  manifest: firstPartyManifest({
    connectorId: "fireflies",
    label: "Fireflies",
    description:
      "Pull meeting transcripts, sentences, speakers, summaries, and workspace users from Fireflies.",
    sources: Object.entries(firefliesSourceProfiles).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      inputSchemaKey: sourceKey === "users" ? "firefliesUsersInput" : "firefliesTranscriptInput",
      schemaStrategy: { type: "declared", schema: schemaOf(source) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 300_000,
        maxRowsPerExecution: MAX_ROWS,
        notes: source.notes,
      }),
    })),
  }),
  inputSchemas: { firefliesTranscriptInput, firefliesUsersInput },
  // The lookup runs only for its possible failure, and its result is dropped. It comes first so
  // that a failed lookup ends the step before the input is read.
  normalizeInput: (input, context) =>
    Effect.zipRight(findSource(context.sourceKey), normalizeFirefliesInput(input, context)),
  render: (input) =>
    contentLine(`Fireflies ${input.sourceKey}`, {
      from: input.fromDate,
      to: input.toDate,
      mine: input.mine,
      user: input.userId,
      organizers: input.organizers,
      participants: input.participants,
      channel: input.channelId,
      maxRows: input.maxRows,
    }),
  fingerprint: Effect.fn("Fireflies.fingerprint")(function* (input, context) {
    return firefliesFingerprint(input, context, yield* resolveFirefliesConnection(context));
  }),
  execute: Effect.fn("Fireflies.execute")(function* (input, context, options) {
    yield* Effect.annotateCurrentSpan("sourceKey", input.sourceKey);
    const connection = yield* resolveFirefliesConnection(context);
    if (!connection)
      return yield* new FirefliesError({
        message:
          "Fireflies is not configured for this organization. Add an API key in Settings > Connectors.",
      });
    const source = yield* findSource(input.sourceKey);
    const table = new RowCollector(input, options);
    // A source without a page size is read in one request. `yield*` applies to the whole
    // conditional: it picks one of the two effects, then runs it.
    const diagnostics = yield* source.pageSize === undefined
      ? fetchUsers(context, connection, source, table)
      : paginateTranscripts(
          input,
          context,
          connection,
          source,
          table.pageSize(source.pageSize),
          table,
        );
    return tableResult(
      table.rows,
      schemaOf(source),
      firefliesFingerprint(input, context, connection),
      diagnostics,
    );
  }),
});

export class Fireflies extends Context.Tag("dcp/connectors/Fireflies")<
  Fireflies,
  FirstPartyConnector
>() {
  static readonly layer = Layer.succeed(this, firefliesConnector);
}

/**
 * Without an API key there is no connection. A missing or unknown plan name counts as free, the
 * smallest budget, so a misspelled plan reads 10 pages instead of 50.
 */
function resolveFirefliesConnection(context: FirstPartyContext) {
  const secretKeys = { apiKey: "firefliesApiKey", plan: "firefliesPlan" };
  return resolveConnection(context, "fireflies", secretKeys, ({ apiKey, plan }) =>
    Effect.succeed(
      apiKey
        ? { apiKey, plan: PAID_PLANS.find(({ name }) => name === plan) ?? FREE_PLAN }
        : undefined,
    ),
  ).pipe(withSecretSpan("Fireflies.resolveConnection"));
}

/**
 * The plan is included because it changes how many pages the same input can read. `mine` uses `??`
 * so that false stays distinct from unset, whereas the texts use `||` to turn empty ones into
 * words.
 */
function firefliesFingerprint(
  input: FirefliesInput,
  context: FirstPartyContext,
  connection: FirefliesConnection | undefined,
) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": "graphql-2026-07-21",
    organization: context.orgId,
    source: input.sourceKey,
    plan: connection?.plan.name ?? "unconfigured",
    from: input.fromDate || "none",
    to: input.toDate || "none",
    mine: input.mine ?? "unset",
    user: input.userId || "all",
    organizers: input.organizers.join() || "all",
    participants: input.participants.join() || "all",
    channel: input.channelId || "all",
    "max-rows": input.maxRows,
  });
}

/**
 * Needs neither variables nor a pause, as there is just one request. Rows are added without a key,
 * unlike transcripts, because no page can be read twice.
 */
const fetchUsers = Effect.fn("Fireflies.fetchUsers")(function* (
  context: FirstPartyContext,
  { apiKey }: FirefliesConnection,
  { query, recordsOf, columns }: FirefliesSource,
  table: RowCollector,
) {
  const diagnostics = { pagesFetched: 0, transcriptsScanned: 0, truncatedByPlanBudget: false };
  // A table that is already full costs no request, and the diagnostics then report 0 pages.
  if (table.full) return diagnostics;
  const users = yield* fetchList(context, apiKey, query, {});
  for (const user of users.flatMap(recordsOf)) table.add(readRow(columns, user));
  return { ...diagnostics, pagesFetched: 1 };
});

/**
 * Advances by offset until a page comes back shorter than `limit`, the table is full or the plan's
 * budget is spent. With a limit of 50 and pages of 50, 50 and 20, it sends the offsets 0, 50 and
 * 100 and reports 120 scanned.
 */
const paginateTranscripts = Effect.fn("Fireflies.paginateTranscripts")(function* (
  input: FirefliesInput,
  context: FirstPartyContext,
  { apiKey, plan }: FirefliesConnection,
  { query, recordsOf, columns, primaryKey }: FirefliesSource,
  limit: number,
  table: RowCollector,
) {
  let pagesFetched = 0;
  let transcriptsScanned = 0;
  let mayHaveMore = true;
  while (mayHaveMore && !table.full && pagesFetched < plan.maxPages) {
    // Skipped before the first page, so a read of one page does not wait.
    if (pagesFetched > 0 && plan.pauseMs > 0) yield* Effect.sleep(plan.pauseMs);
    const transcripts = yield* fetchList(
      context,
      apiKey,
      query,
      variablesOf(input, limit, transcriptsScanned),
    );
    pagesFetched++;
    // Also the next offset. It has to count transcripts rather than rows, as one transcript can
    // yield several records or none.
    transcriptsScanned += transcripts.length;
    // A full page is taken as a sign of more. If exactly 100 transcripts exist and the limit is
    // 50, a third request finds an empty page and ends the loop.
    mayHaveMore = transcripts.length >= limit;
    for (const record of transcripts.flatMap(recordsOf)) {
      const row = readRow(columns, record);
      // Joins the primary key's values into one text, such as `t|0` for two columns. Offsets shift
      // when transcripts are added between requests, and this key lets the collector drop those
      // read twice.
      table.add(row, primaryKey.map((name) => String(row[name])).join("|"));
    }
  }
  // True only if the budget ended the read: the last page was full and the table still had room.
  // When the table is full, the row limit is the cause and this stays false.
  return { pagesFetched, transcriptsScanned, truncatedByPlanBudget: mayHaveMore && !table.full };
});

/**
 * Leaves unset filters out of the variables altogether, since spreading undefined, false or an
 * empty string adds nothing. `mine` is compared with undefined so that an explicit false is still
 * sent.
 */
function variablesOf(input: FirefliesInput, limit: number, skip: number) {
  const { fromDate, toDate, userId, mine, organizers, participants, channelId } = input;
  return {
    fromDate,
    toDate,
    limit,
    skip,
    ...(userId && { userId }),
    ...(mine !== undefined && { mine }),
    ...(organizers.length > 0 && { organizers }),
    ...(participants.length > 0 && { participants }),
    ...(channelId && { channelId }),
  };
}
