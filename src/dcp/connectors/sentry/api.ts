/**
 * Reads an organisation's events and projects from Sentry's API. The cursors are computed here, not
 * taken from Sentry's answers.
 */
import { Effect, Schema } from "effect";
import { stringOrNull } from "../../../base/untyped-values.ts";
import { FreeRecord, TextTable } from "../../contract/fields.ts";
import { valueAt } from "../frame/columns.ts";
import type { FirstPartyContext } from "../frame/connector.ts";
import { resolveConnection } from "../frame/credentials.ts";
import { requestPacer } from "../frame/request-pacer.ts";
import {
  type Query,
  decodeAnswer,
  optionalMember,
  pathSegment,
  vendorFetch,
  withQuery,
  withoutTrailingSlashes,
} from "../frame/requests.ts";
import type { RowCollector } from "../frame/row-collector.ts";
import { SentryError, type SentryInput } from "./input.ts";
import type { SentrySource } from "./sources.ts";

const DEFAULT_BASE_URL = "https://sentry.io";
/**
 * Bounds the requests, not the rows. The number of rows is up to the collector.
 */
const MAX_EVENT_PAGES = 200;
const MAX_PROJECT_PAGES = 20;
const PROJECTS_PER_PAGE = 100;

const Projects = Schema.Array(
  Schema.Struct({ id: Schema.Union(Schema.String, Schema.Number), slug: Schema.String }),
);
const EventsPage = Schema.Struct({
  data: Schema.Array(FreeRecord),
  meta: optionalMember(Schema.Struct({ fields: optionalMember(TextTable) })),
});

/**
 * Created once for the module, so separate runs for the same base URL and organisation ask for
 * their pace under the same key.
 */
const paceFor = requestPacer(100);

type Organization = Effect.Effect.Success<ReturnType<typeof connectToSentry>>;

/**
 * Has to run first: the other functions work with the organisation it returns. A missing token or
 * slug fails before anything is sent.
 */
export const connectToSentry = Effect.fnUntraced(function* (context: FirstPartyContext) {
  const secretKeys = { authToken: "sentryAuthToken", orgSlug: "sentryOrgSlug" };
  const connection = yield* resolveConnection(
    context,
    "sentry",
    secretKeys,
    ({ authToken, orgSlug, baseUrl = DEFAULT_BASE_URL }) =>
      Effect.succeed(
        authToken && orgSlug
          ? { authToken, orgSlug, baseUrl: withoutTrailingSlashes(baseUrl) }
          : undefined,
      ),
  );
  if (!connection)
    return yield* new SentryError({
      message:
        "Sentry is not configured for this organization. Add an internal-integration token with org:read scope in Settings > Connectors.",
    });
  const { authToken, orgSlug, baseUrl } = connection;
  // Trailing slashes were removed from the base URL, so joining does not double them. Paths given
  // to `get` start with a slash of their own.
  const root = `${baseUrl}/api/0/organizations/${yield* pathSegment(orgSlug, SentryError)}`;
  const fetchJson = vendorFetch(context, {
    headers: { Authorization: `Bearer ${authToken}` },
    secrets: [authToken],
    pace: paceFor(`${baseUrl}|${orgSlug}`),
  });
  const get = <Answer>(path: string, query: Query, shape: Schema.Schema<Answer>) =>
    Effect.flatMap(
      fetchJson(withQuery(root + path, query)),
      decodeAnswer(shape, SentryError, "Sentry API response did not match the expected shape."),
    );
  return { orgSlug, get };
});

/** Reads events into `table`. Returns the types that Sentry reports for the fields. */
export const collectSentryRows = Effect.fnUntraced(function* (
  organization: Organization,
  input: SentryInput,
  source: SentrySource,
  table: RowCollector,
) {
  // Resolved before the first page, so an unknown project fails without any event being read.
  const project = yield* resolveSentryProjectId(organization, input.project);
  // The source's own fields come first. If an attribute names the same column, its cell wins,
  // because `Object.fromEntries` keeps the last entry.
  const fields = [...source.fields, ...input.attributes];
  // Stays the same for the whole loop, since a page shorter than this is taken as the last.
  const pageSize = table.pageSize(source.pageSize);
  const query = {
    dataset: input.sourceKey,
    // Removes duplicates, since an extra attribute can be one of the source's own fields.
    field: [...new Set(fields.map(({ requestField }) => requestField))],
    query: input.query,
    statsPeriod: input.window,
    sort: "-timestamp",
    per_page: pageSize,
  };
  let reportedTypes: typeof TextTable.Type = {};
  // A table that is already full sends no request.
  for (let pages = 0, offset = 0; !table.full && pages < MAX_EVENT_PAGES; pages++) {
    // The offset counts the events read so far. With pages of 100, the cursors are `0:0:0`,
    // `0:100:0`, `0:200:0`. Events are sorted newest first, so one that arrives in between can
    // push an event already read onto the next page.
    const pageQuery = {
      ...query,
      cursor: `0:${offset}:0`,
      project,
      environment: input.environment,
    };
    const { data, meta } = yield* organization.get("/events/", pageQuery, EventsPage);
    // A page that reports no types leaves those of an earlier page in place.
    reportedTypes = meta?.fields ?? reportedTypes;
    for (const event of data) {
      const cells = fields.map(({ column, requestField }) => [
        column,
        valueAt(event, requestField),
      ]);
      table.add(Object.fromEntries(cells), stringOrNull(event.id) ?? undefined);
    }
    // Saves the request that would only return an empty page.
    if (data.length < pageSize) break;
    offset += data.length;
  }
  return reportedTypes;
});

/**
 * Turns a slug into the ID that the events query gets, by searching the project list page by page.
 * It reads at most 20 pages of 100, so 2,000 projects.
 */
const resolveSentryProjectId = Effect.fnUntraced(function* (
  { orgSlug, get }: Organization,
  project: string,
) {
  // `*` also matches the empty string, so a run without a project passes through with no lookup. A
  // slug made up only of digits is taken as an ID.
  if (/^\d*$/.test(project)) return project;
  let slugs: string[] = [];
  for (let page = 0; page < MAX_PROJECT_PAGES; page++) {
    // A project cursor has the form `page size:page number:0`. The 0 means that pages go forwards.
    const query = { per_page: PROJECTS_PER_PAGE, cursor: `${PROJECTS_PER_PAGE}:${page}:0` };
    const projects = yield* get("/projects/", query, Projects);
    const found = projects.find(({ slug }) => slug === project);
    // The ID can arrive as a number or a string; the query always gets a string.
    if (found) return String(found.id);
    // Collected only for the error message, which lists the projects of the pages read.
    slugs = slugs.concat(projects.map(({ slug }) => slug));
    if (projects.length < PROJECTS_PER_PAGE) break;
  }
  return yield* new SentryError({
    message: `Sentry project "${project}" not found in organization "${orgSlug}". Available projects: ${slugs.join(", ") || "none"}. You can also use a numeric project ID.`,
  });
});
