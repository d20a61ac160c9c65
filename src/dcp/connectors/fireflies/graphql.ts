/** Queries Fireflies' GraphQL endpoint. The schema of an answer also decides what is requested. */
import { Data, Effect, Schema, type SchemaAST } from "effect";
import { stringOrNull } from "../../../base/untyped-values.ts";
import { FreeRecord } from "../../contract/fields.ts";
import { valueAt } from "../frame/columns.ts";
import type { FirstPartyContext } from "../frame/connector.ts";
import { decodeAnswer, optionalMember, vendorFetch } from "../frame/requests.ts";
import { withoutSecrets } from "../frame/secrecy.ts";
import { isoTimestamp } from "../frame/time.ts";

/**
 * Tagged error shared by the whole connector: `fetchList` passes the class to `decodeAnswer`, and
 * the date checks of the input form fail with it too. An instance is itself a failing Effect, so
 * it can be yielded or returned directly.
 */
export class FirefliesError extends Data.TaggedError("FirefliesError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

const ENDPOINT = "https://api.fireflies.ai/graphql";

/** A query for one list. */
export interface ListQuery<Item> {
  /**
   * `text` and `item` have to come from the same schema, because the answer to `text` is decoded
   * with `item`. `rootField` must be the name of the list in `text`, since `fetchList` looks the
   * data up under it.
   */
  readonly text: string;
  readonly rootField: string;
  readonly item: Schema.Schema<Item>;
}

export function transcriptsQuery<Item>(
  operation: string,
  item: Schema.Schema<Item>,
): ListQuery<Item> {
  // Each variable here needs its counterpart in `filters` below, spelled the same. None of them is
  // required as a whole (`[String!]` only forbids nulls inside the list), so a caller can leave
  // out filters that are not set.
  const variables =
    "$fromDate: DateTime, $toDate: DateTime, $limit: Int, $skip: Int, $userId: String, $mine: Boolean, $organizers: [String!], $participants: [String!], $channelId: String";
  const filters =
    "fromDate: $fromDate, toDate: $toDate, limit: $limit, skip: $skip, user_id: $userId, mine: $mine, organizers: $organizers, participants: $participants, channel_id: $channelId";
  const text = `query ${operation}(${variables}) { transcripts(${filters})${selectionOf(item.ast)} }`;
  return { text, rootField: "transcripts", item };
}

export function usersQuery<Item>(item: Schema.Schema<Item>): ListQuery<Item> {
  return {
    text: `query FirefliesUsers { users${selectionOf(item.ast)} }`,
    rootField: "users",
    item,
  };
}

const GraphqlError = Schema.Struct({
  message: Schema.String,
  code: optionalMember(Schema.NullOr(Schema.String)),
  extensions: optionalMember(Schema.NullOr(FreeRecord)),
});

/** Fetches a list. Fails if the answer contains an error, even if it also contains data. */
export const fetchList = Effect.fn("Fireflies.fetchGraphql")(function* <Item>(
  context: FirstPartyContext,
  apiKey: string,
  query: ListQuery<Item>,
  variables: FreeRecord,
) {
  const headers = {
    Accept: "application/json",
    Authorization: `Bearer ${apiKey}`,
    "Content-Type": "application/json",
  };
  const fetchJson = vendorFetch(context, { headers, secrets: [apiKey] });
  // Used twice: first for the envelope, whose data stays untyped, and then for the list inside it.
  const decode = <Value>(shape: Schema.Schema<Value>) =>
    decodeAnswer(
      shape,
      FirefliesError,
      "Fireflies API response did not match the expected GraphQL envelope.",
    );
  // Checks for errors before decoding the data, which can be incomplete because of them.
  const { data, errors } = yield* Effect.flatMap(
    fetchJson(ENDPOINT, { query: query.text, variables }),
    decode(Envelope),
  );
  // An empty `errors` list passes. Otherwise only the first error is reported, and its text goes
  // through `withoutSecrets` because the wording comes from the vendor.
  if (errors?.[0]) {
    return yield* new FirefliesError({
      message: withoutSecrets(formatFirefliesGraphqlError(errors[0]), [apiKey]),
    });
  }
  if (!data)
    return yield* new FirefliesError({
      message: "Fireflies GraphQL response did not include data.",
    });
  // A null list counts as an empty one. If the root field is missing, the value is undefined,
  // which the schema does not admit, so decoding fails instead of returning no rows.
  return (yield* decode(Schema.NullOr(Schema.Array(query.item)))(data[query.rootField])) ?? [];
});

const Envelope = Schema.Struct({
  data: optionalMember(Schema.NullOr(FreeRecord)),
  errors: optionalMember(Schema.Array(GraphqlError)),
});

function formatFirefliesGraphqlError({
  message,
  code,
  extensions,
}: typeof GraphqlError.Type): string {
  // `||` rather than `??`, so that an empty `code` also falls back to the one in `extensions`.
  const name = code || stringOrNull(extensions?.code);
  const retryAfter = valueAt(extensions, "metadata", "retryAfter");
  // Becomes false unless the vendor sent a number, and the retry sentence is then left out of the
  // message.
  const retryAt = typeof retryAfter === "number" && isoTimestamp(retryAfter);
  return `Fireflies GraphQL error${name ? ` (${name})` : ""}: ${message}.${retryAt ? ` Retry after ${retryAt}.` : ""}`;
}

/**
 * Builds the selection by walking the schema. `{ id: Text, user: one({ user_id: Text }) }` yields
 * ` { id user { user_id } }`. The leading space lets callers append the result directly to a field
 * name.
 */
function selectionOf(type: SchemaAST.AST): string {
  switch (type._tag) {
    case "Union":
      // A nullable struct is a union of the struct and null. Null adds nothing, so the struct's
      // selection remains. A union of two structs would produce two selections in a row, which
      // GraphQL rejects.
      return type.types.map(selectionOf).join("");
    case "TupleType":
      return type.rest.map((element) => selectionOf(element.type)).join("");
    case "TypeLiteral":
      return ` { ${type.propertySignatures.map((field) => String(field.name) + selectionOf(field.type)).join(" ")} }`;
    default:
      // Scalars need no selection. Other wrappers, such as a transformation around a struct, also
      // end here and would lose their nested fields.
      return "";
  }
}
