/** The Notion connector: reads a database as a table, with a column for each property. */
import { Context, Effect, Layer, Schema } from "effect";
import { canonicalJson } from "../../contract/canonical-json.ts";
import { FreeRecord } from "../../contract/fields.ts";
import type { DcpFingerprint } from "../../contract/fingerprint.ts";
import { toSnakeCase } from "../../kit/tabular-schema.ts";
import { columnNamer, derivedSchema } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { optionalField, requiredField } from "../frame/form-fields.ts";
import { keyParts } from "../frame/request-identity.ts";
import { apiCapabilities, firstPartyManifest } from "../frame/source-definitions.ts";
import {
  API_VERSION,
  type Database,
  type Page,
  connectToNotion,
  fetchDatabase,
  fetchPages,
  searchDatabases,
  titleOf,
} from "./api.ts";
import { cellOf, columnTypeOf } from "./properties.ts";

/**
 * Used for both 403 and 404, so the user gets the same advice for either status.
 */
const NOT_SHARED =
  "Notion could not access this page or database. Make sure it is shared with the Kelto integration, then refresh again.";
const HTTP_ERRORS: Readonly<Record<number, string>> = {
  401: "Notion authentication failed. Reconnect Notion in Settings > Connections.",
  403: NOT_SHARED,
  404: NOT_SHARED,
};

const notionDatabaseInput = Schema.Struct({
  databaseId: requiredField(Schema.NonEmptyString, {
    title: "Database ID",
    description: "Notion database ID to query.",
    widget: "lookup",
    acceptsFreeText: true,
    placeholder: "Search databases, or paste a Notion URL",
    order: 0,
  }),
  filter: optionalField(FreeRecord, {
    title: "Filter",
    description: "Optional Notion database query filter JSON.",
    widget: "json",
    order: 1,
    advanced: true,
  }),
}).annotations({ identifier: "notionDatabaseInput" });
type NotionInput = typeof notionDatabaseInput.Type;

/**
 * `inferSchema` and `execute` both read the database and pass it to `layoutOf`, so the same
 * properties in the same order give the same column names in the preview and in the run.
 */
export const notionConnector = firstPartyConnector<NotionInput>({
  formatHttpError: ({ status }) => HTTP_ERRORS[status],
  manifest: firstPartyManifest({
    connectorId: "notion",
    label: "Notion",
    description: "Read Notion database rows through the Notion API.",
    sources: [
      {
        sourceKey: "database",
        label: "Database",
        inputSchemaKey: "notionDatabaseInput",
        schemaStrategy: { type: "dynamic" },
        cachePolicy: { cacheable: true, defaultStrength: "weak" },
        capabilities: apiCapabilities({
          schemaCacheSeconds: 3_600,
          notes:
            "Notion database connector fetches all rows via paginated API. Filtering is supported via Notion query filter JSON.",
        }),
      },
    ],
  }),
  inputSchemas: { notionDatabaseInput },
  normalizeInput: (input) => Schema.decodeUnknown(notionDatabaseInput)(input),
  render: ({ databaseId, filter }) =>
    `Notion database ${databaseId}${filter ? ` filter ${canonicalJson(filter)}` : ""}`,
  // Made from the input alone, without a request. The fingerprint in the result of `execute` has
  // the time of the latest edit in addition.
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  inferSchema: Effect.fnUntraced(function* ({ databaseId }, context) {
    return layoutOf(yield* fetchDatabase(yield* connectToNotion(context), databaseId)).schema;
  }),
  browseOptions: Effect.fn("dcp.notion.browseOptions")(function* ({ field, query }, context) {
    // Only the database field has a lookup; for other fields nothing is sent.
    if (field !== "databaseId") return [];
    const databases = yield* searchDatabases(yield* connectToNotion(context), query);
    // `||` after trimming also replaces a title that is empty or consists of spaces.
    return databases.map((database) => ({
      value: database.id,
      label: titleOf(database)?.trim() || "Untitled database",
      ...(database.url && { description: database.url }),
    }));
  }),
  execute: Effect.fn("dcp.notion.execute")(function* (input, context, options) {
    const { databaseId, filter } = input;
    yield* Effect.annotateCurrentSpan("databaseId", databaseId);
    const fetchJson = yield* connectToNotion(context);
    // Read before the rows, because its properties settle the columns and get their names first.
    const database = yield* fetchDatabase(fetchJson, databaseId);
    // Without a limit, the whole listing is read.
    const pages = yield* fetchPages(fetchJson, databaseId, filter, options?.limit ?? Infinity);
    const { schema, rowOf } = layoutOf(database);
    // The schema is finished before the first row is converted. A property that appears only in
    // the pages therefore gets a cell but no field in the schema.
    return tableResult(pages.map(rowOf), schema, {
      ...fingerprintOf(input, context, { "latest-edited-time": latestEdit(pages) ?? "none" }),
      diagnostics: { databaseTitle: titleOf(database) ?? "Untitled", rowCount: pages.length },
    });
  }),
});

export class Notion extends Context.Tag("dcp/connectors/Notion")<Notion, FirstPartyConnector>() {
  static readonly layer = Layer.succeed(this, notionConnector);
}

/**
 * Callers that have read rows pass a `watermark`; without one, the fingerprint covers just the
 * version, the database and the filter.
 */
function fingerprintOf(
  { databaseId, filter }: NotionInput,
  { now }: FirstPartyContext,
  watermark: Readonly<Record<string, string>> = {},
): DcpFingerprint {
  // An absent filter is written as null, so the part is there either way. The watermark is spread
  // last and therefore ends up as the last key part, where the test looks for it.
  const parts = {
    "api-version": API_VERSION,
    database: databaseId,
    filter: canonicalJson(filter ?? null),
    ...watermark,
  };
  return { keyParts: keyParts(parts), strength: "weak", observedAt: now.toISOString() };
}

/** A property added during the run gets an unused name too, so it cannot overwrite a column. */
function layoutOf(database: Database) {
  // The namer and the map live as long as one layout, and `rowOf` keeps using them. A layout
  // shared by two databases would mix up their names.
  const freeName = columnNamer();
  const names = new Map<string, string>();
  const nameOf = (property: string) => {
    // The map is asked first because the namer gives out a new name on each call. Without it, "Due
    // Date" would be `due_date` in the schema and `due_date_2` in the first row.
    const name = names.get(property) ?? freeName(toSnakeCase(property));
    names.set(property, name);
    return name;
  };
  // Naming happens here in the order of the database's properties, so names that clash get their
  // suffixes in that order: "Due Date" becomes `due_date`, then "due_date" becomes `due_date_2`.
  const columns = Object.entries(database.properties).map(([property, { type }]) => ({
    name: nameOf(property),
    type: columnTypeOf(type),
  }));
  return {
    schema: derivedSchema(columns),
    rowOf: ({ properties }: Page) =>
      Object.fromEntries(
        Object.entries(properties).map(([property, value]) => [nameOf(property), cellOf(value)]),
      ),
  };
}

/**
 * Compares points in time but returns the text as Notion sent it. No pages, or none with a
 * readable time, give undefined, which `execute` records as "none".
 */
function latestEdit(pages: readonly Page[]): string | undefined {
  let latest: string | undefined;
  for (const { last_edited_time: time = "" } of pages) {
    // A missing or unreadable time parses to NaN, and any comparison with NaN is false, so such a
    // page is passed over. The first readable time wins against -Infinity.
    if (Date.parse(time) > (latest === undefined ? -Infinity : Date.parse(latest))) latest = time;
  }
  return latest;
}
