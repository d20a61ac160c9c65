/**
 * Reads Stripe's lists page by page. All lists of one run, including embedded ones, share one limit
 * on the number of requests.
 */
import { Effect, Schema } from "effect";
import { stringOrNull } from "../../../base/untyped-values.ts";
import { FreeRecord } from "../../contract/fields.ts";
import { readRow } from "../frame/columns.ts";
import type { Step } from "../frame/connector.ts";
import {
  type VendorFetch,
  decodeAnswer,
  optionalMember,
  pathSegment,
  withQuery,
} from "../frame/requests.ts";
import type { RowCollector } from "../frame/row-collector.ts";
import { StripeError, type StripeInput } from "./input.ts";
import type { StripeChildren, StripeList, StripeSource } from "./sources.ts";

/**
 * Prefix for the paths in `StripeList`, which therefore start with a slash.
 */
const API = "https://api.stripe.com";
const PAGE_SIZE = 100;
/**
 * Reaching this number ends the reading without an error, and the rows gathered so far stay in the
 * table. A source without `children` can thus see at most 600 × 100 = 60,000 objects.
 */
const MAX_REQUESTS = 600;

const ListPage = Schema.Struct({ data: Schema.Array(FreeRecord), has_more: Schema.Boolean });
const EmbeddedList = Schema.Struct({
  data: Schema.Array(FreeRecord),
  has_more: optionalMember(Schema.Boolean),
});

interface Run {
  readonly source: StripeSource;
  readonly fetchJson: VendorFetch;
  readonly table: RowCollector;
  requests: number;
}

export function collectStripeRows(
  input: StripeInput,
  source: StripeSource,
  fetchJson: VendorFetch,
  table: RowCollector,
): Step<void> {
  // One mutable object is handed to each `walkList` call of the run. Copying it for a nested list
  // would give that list its own request count and lift the shared limit.
  const run = { source, fetchJson, table, requests: 0 };
  const { list, children, columns } = source;
  // The created range limits the listed objects only. For a source with `children` it selects
  // parents, and the children of a selected parent are all wanted, whatever their own dates.
  const query = { ...list.query, "created[gte]": input.createdGte, "created[lt]": input.createdLt };
  return walkList(run, { ...list, query }, null, (object) =>
    children
      ? readChildren(run, children, object)
      : Effect.sync(() => table.add(readRow(columns, object))),
  );
}

const walkList = Effect.fnUntraced(function* (
  run: Run,
  { path, query }: StripeList,
  startAfter: string | null,
  take: (object: FreeRecord) => Step<void>,
) {
  const decodePage = decodeAnswer(
    ListPage,
    StripeError,
    `Stripe API response from ${path} did not match the expected list shape.`,
  );
  let cursor = startAfter;
  while (run.requests < MAX_REQUESTS) {
    run.requests++;
    const url = withQuery(API + path, { limit: PAGE_SIZE, ...query, starting_after: cursor });
    const page = yield* Effect.flatMap(run.fetchJson(url), decodePage);
    for (const object of page.data) {
      yield* take(object);
      // Checked after each object, because one parent can add many rows and its own nested list
      // may have filled the table.
      if (run.table.full) return;
    }
    cursor = lastId(page.data);
    // Without a usable id there is no cursor, and the next request would start again at the first
    // page, so the walk ends even if `has_more` is true.
    if (!page.has_more || !cursor) return;
  }
});

const readChildren = Effect.fnUntraced(function* (
  run: Run,
  { embeddedKey, parentColumn, usesOwnParentId, overflow }: StripeChildren,
  parent: FreeRecord,
) {
  const { id } = parent;
  // A parent without a string id can neither be written into `parentColumn` nor be used to ask for
  // more children, so it adds no rows.
  if (typeof id !== "string") return;
  const message = `Stripe object ${id} did not include the expected embedded ${embeddedKey} list.`;
  const embedded = yield* decodeAnswer(EmbeddedList, StripeError, message)(parent[embeddedKey]);
  const add = (child: FreeRecord) => {
    const row = readRow(run.source.columns, child);
    row[parentColumn] = usesOwnParentId ? (row[parentColumn] ?? id) : id;
    run.table.add(row);
  };
  embedded.data.forEach(add);
  // A missing `has_more` counts as a complete list.
  if (!embedded.has_more || run.table.full) return;
  const rest = overflow({ id, segment: yield* pathSegment(id, StripeError) });
  // Continues after the last embedded child, so the first ones are not read twice. With embedded
  // ids a, b and c, the first extra request has `starting_after=c`.
  yield* walkList(run, rest, lastId(embedded.data), (child) => Effect.sync(() => add(child)));
});

/**
 * Looks from the end for the last object with a string id, so a final object without one does not
 * lose the cursor. An empty list gives null, which means starting from the beginning.
 */
function lastId(objects: readonly FreeRecord[]): string | null {
  return stringOrNull(objects.findLast(({ id }) => typeof id === "string")?.id);
}
