/** The three calls of Notion's API that the connector makes. */
import { Data, Effect, Schema } from "effect";
import { FreeRecord } from "../../contract/fields.ts";
import type { FirstPartyContext } from "../frame/connector.ts";
import { resolveToken } from "../frame/credentials.ts";
import {
  type VendorFetch,
  decodeAnswer,
  optionalMember,
  pathSegment,
  vendorFetch,
} from "../frame/requests.ts";

/**
 * Goes into the request header and also into the connector's fingerprint, so results read under
 * another version get a different one.
 */
export const API_VERSION = "2022-06-28";
const API = "https://api.notion.com/v1";
const PAGE_SIZE = 100;
/** Enough for 500,000 rows. A longer listing counts as endless, and makes the run fail. */
const MAX_REQUESTS = 5_000;
/**
 * The search reads a single page and follows no cursor, so this also bounds the choices offered.
 */
const SEARCH_SIZE = 25;
const OTHER_SHAPE = "Notion API response did not match the expected shape.";

class NotionError extends Data.TaggedError("NotionError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

const byName = <Value, Encoded>(value: Schema.Schema<Value, Encoded>) =>
  Schema.Record({ key: Schema.String, value });
/**
 * Notion splits a title into pieces of text; `titleOf` puts them together again.
 */
const title = optionalMember(Schema.Array(Schema.Struct({ plain_text: Schema.String })));

const Database = Schema.Struct({
  id: Schema.String,
  title,
  properties: byName(
    Schema.Struct({ id: Schema.String, name: optionalMember(Schema.String), type: Schema.String }),
  ),
});
export type Database = typeof Database.Type;

/**
 * Keeps the whole record and insists only on `type`, because `cellOf` needs it to find the member
 * that holds the value. One property without it makes the whole answer fail to decode.
 */
const PropertyValue = FreeRecord.pipe(
  Schema.filter(
    (value): value is FreeRecord & { readonly type: string } => typeof value.type === "string",
    { message: () => "Notion property payload must include a string type" },
  ),
);
const Page = Schema.Struct({
  id: Schema.String,
  url: optionalMember(Schema.String),
  created_time: optionalMember(Schema.String),
  last_edited_time: optionalMember(Schema.String),
  properties: byName(PropertyValue),
});
export type Page = typeof Page.Type;

const QueryAnswer = Schema.Struct({
  results: Schema.Array(Page),
  next_cursor: Schema.NullOr(Schema.String),
  has_more: Schema.Boolean,
  /** The status has the type "incomplete" if Notion ends the listing before its last row. */
  request_status: optionalMember(
    Schema.NullOr(Schema.Struct({ type: optionalMember(Schema.String) })),
  ),
});
const SearchAnswer = Schema.Struct({
  results: Schema.Array(
    Schema.Struct({
      id: Schema.String,
      object: Schema.String,
      url: optionalMember(Schema.String),
      title,
    }),
  ),
});

/**
 * Comes before all other calls, since it returns the fetcher that they take. A missing token fails
 * here, before anything is sent.
 */
export const connectToNotion = Effect.fnUntraced(function* (context: FirstPartyContext) {
  const token = yield* resolveToken(context, "notion", "notionApiKey");
  if (!token)
    return yield* new NotionError({
      message: "Notion integration is not configured for this organization.",
    });
  const headers = {
    Authorization: `Bearer ${token}`,
    "Notion-Version": API_VERSION,
    "Content-Type": "application/json",
  };
  return vendorFetch(context, { headers, secrets: [token] });
});

export function fetchDatabase(fetchJson: VendorFetch, databaseId: string) {
  return Effect.flatMap(databaseUrl(databaseId), (url) =>
    Effect.flatMap(fetchJson(url), decode(Database)),
  );
}

/**
 * Reads page after page until `limit` rows are there or Notion has no more. An infinite limit
 * reads the whole listing, and a limit of 0 sends no request. With 150, two full pages are fetched
 * and the second contributes 50 rows.
 */
export const fetchPages = Effect.fnUntraced(function* (
  fetchJson: VendorFetch,
  databaseId: string,
  filter: FreeRecord | undefined,
  limit: number,
) {
  const url = `${yield* databaseUrl(databaseId)}/query`;
  const pages: Page[] = [];
  const usedCursors = new Set<string>();
  let cursor: string | undefined;
  while (pages.length < limit) {
    // The size stays the same for all pages: 40 for a limit of 40, 100 for 150 or Infinity. An
    // undefined filter or cursor disappears when the body becomes JSON.
    const body = { page_size: Math.min(PAGE_SIZE, limit), filter, start_cursor: cursor };
    const { results, has_more, next_cursor, request_status } = yield* Effect.flatMap(
      fetchJson(url, body),
      decode(QueryAnswer),
    );
    for (const page of results.slice(0, limit - pages.length)) pages.push(page);
    // Has to precede the check for an incomplete listing, so that a run that already has its rows
    // succeeds even if Notion cut the listing short.
    if (pages.length >= limit) break;
    if (!has_more || next_cursor === null) {
      if (request_status?.type !== "incomplete") break;
      return yield* new NotionError({
        message: `Notion ended this query after ${pages.length} rows, though the database holds more. Narrow the query with a filter.`,
      });
    }
    // Without this check, repeating cursors would keep the loop going: the set would stop growing
    // and never reach the bound below.
    if (usedCursors.has(next_cursor)) return yield* new NotionError({ message: OTHER_SHAPE });
    // Each answer that promises more adds one cursor, so the size equals the number of pages read.
    // The run fails after page 5,000, before another request.
    if (usedCursors.add(next_cursor).size === MAX_REQUESTS)
      return yield* new NotionError({
        message: `Notion still reported more rows after ${MAX_REQUESTS} pages. Narrow the query with a filter.`,
      });
    cursor = next_cursor;
  }
  return pages;
});

export const searchDatabases = Effect.fnUntraced(function* (fetchJson: VendorFetch, query: string) {
  const body = { query, filter: { property: "object", value: "database" }, page_size: SEARCH_SIZE };
  const { results } = yield* Effect.flatMap(fetchJson(`${API}/search`, body), decode(SearchAnswer));
  // The body already asks for databases, but the decoded shape accepts any object type, so others
  // are dropped here.
  return results.filter(({ object }) => object === "database");
});

/**
 * An absent title gives undefined, an empty list of pieces an empty string. A caller that wants a
 * fallback for both has to test for emptiness.
 */
export function titleOf({ title: pieces }: Pick<Database, "title">): string | undefined {
  return pieces?.map(({ plain_text }) => plain_text).join("");
}

function databaseUrl(databaseId: string) {
  return Effect.map(
    pathSegment(databaseId, NotionError),
    (segment) => `${API}/databases/${segment}`,
  );
}

/**
 * Gives every answer of an unexpected shape the same message, which `fetchPages` also uses for a
 * repeated cursor.
 */
function decode<Answer, Encoded>(shape: Schema.Schema<Answer, Encoded>) {
  return decodeAnswer(shape, NotionError, OTHER_SHAPE);
}
