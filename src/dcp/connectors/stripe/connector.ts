/** The Stripe connector: reads an account's billing objects, for subscription analytics. */
import { Context, Effect, Layer } from "effect";
import { declaredSchemaWithId } from "../../kit/tabular-schema.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { resolveKey } from "../frame/credentials.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { requestPacer } from "../frame/request-pacer.ts";
import { vendorFetch } from "../frame/requests.ts";
import { RowCollector } from "../frame/row-collector.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { StripeError, type StripeInput, normalizeStripeInput, stripeListInput } from "./input.ts";
import { collectStripeRows } from "./lists.ts";
import { stripeSources } from "./sources.ts";

/**
 * Sent with each request and part of the fingerprint, so results read under another version count
 * as different. The column paths rely on the layout of this version.
 */
const API_VERSION = "2024-06-20";
/**
 * Shared by the cache policy and the fingerprint, which should expire on the same period.
 */
const TTL_SECONDS = 900;
/** The pacer remembers only the beginning of an API key, which is enough to tell accounts apart. */
const KEY_PREFIX_LENGTH = 16;

const HTTP_ERRORS: Readonly<Record<number, string>> = {
  401: "Stripe rejected the API key. Update the key in Settings > Connections and refresh again.",
  403: "The Stripe API key does not have permission to read this resource. Check the key restrictions in Stripe.",
};

const findSource = sourceFinder("Stripe", StripeError, stripeSources);
/**
 * Made once for the module, since a pacer created inside `execute` would not know of other runs
 * that use the same key.
 */
const paceFor = requestPacer(60);

export const stripeConnector = firstPartyConnector<StripeInput>({
  // Statuses without an entry give undefined.
  formatHttpError: ({ status }) => HTTP_ERRORS[status],
  manifest: firstPartyManifest({
    connectorId: "stripe",
    label: "Stripe",
    description:
      "Pull customers, subscriptions, invoices, and pricing from Stripe for subscription analytics.",
    sources: Object.entries(stripeSources).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      documentation: source.documentation,
      inputSchemaKey: "stripeListInput",
      schemaStrategy: { type: "declared", schema: declaredSchemaWithId(source.columns) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 120_000,
        maxRowsPerExecution: MAX_ROWS,
        notes: source.notes,
      }),
    })),
  }),
  inputSchemas: { stripeListInput },
  // Checks the input first, then the source key, and keeps the result of the first. A bad date is
  // thus reported even for an unknown source. The source itself is not needed here, because all
  // sources share the same form.
  normalizeInput: (input, { sourceKey }) =>
    Effect.zipLeft(normalizeStripeInput(input, sourceKey), findSource(sourceKey)),
  // The bounds are already converted at this point: "2024-01-01" is passed on as 1704067200, and
  // an absent bound as null.
  render: ({ sourceKey, createdGte, createdLt, maxRows }) =>
    contentLine(`Stripe ${sourceKey}`, { createdGte, createdLt, maxRows }),
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  execute: Effect.fnUntraced(function* (input, context, options) {
    const source = yield* findSource(input.sourceKey);
    // Resolved anew in each execution, so a changed key takes effect with the next run.
    const apiKey = yield* resolveKey(context, "stripe", "apiKey", "stripeApiKey");
    // Ends the run before a request is made. The `return` also tells the type checker that the key
    // is a string from here on.
    if (!apiKey)
      return yield* new StripeError({
        message:
          "Stripe is not configured for this organization. Add a restricted API key in Settings > Connectors.",
      });
    const fetchJson = vendorFetch(context, {
      headers: { Authorization: `Bearer ${apiKey}`, "Stripe-Version": API_VERSION },
      secrets: [apiKey],
      pace: paceFor(apiKey.slice(0, KEY_PREFIX_LENGTH)),
    });
    // `collectStripeRows` adds to this table in place, so the rows are complete only once it has
    // finished.
    const table = new RowCollector(input, options);
    yield* collectStripeRows(input, source, fetchJson, table);
    // Built from the same columns as the schema in the manifest, so the result matches what was
    // declared, even if no row was found.
    return tableResult(
      table.rows,
      declaredSchemaWithId(source.columns),
      fingerprintOf(input, context),
    );
  }),
});

/**
 * Lets other code ask for the connector as an Effect service. The layer only wraps the finished
 * value and needs no other service.
 */
export class Stripe extends Context.Tag("dcp/connectors/Stripe")<Stripe, FirstPartyConnector>() {
  static readonly layer = Layer.succeed(this, stripeConnector);
}

/**
 * Used by the `fingerprint` hook and by `execute`, so both give the same identity for one input.
 * An absent bound becomes "none"; `??` keeps a bound of 0, which stands for 1970-01-01, distinct
 * from it.
 */
function fingerprintOf(input: StripeInput, context: FirstPartyContext) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": API_VERSION,
    organization: context.orgId,
    source: input.sourceKey,
    "created-gte": input.createdGte ?? "none",
    "created-lt": input.createdLt ?? "none",
    "max-rows": input.maxRows,
  });
}
