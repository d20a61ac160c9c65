/** The Sentry connector: reads an organisation's log entries and errors of the last days. */
import { Context, Effect, Layer } from "effect";
import type { DcpFieldType } from "../../contract/vocabularies.ts";
import { derivedSchema, valueAt } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { contentLine, expiringFingerprint } from "../frame/request-identity.ts";
import { RowCollector } from "../frame/row-collector.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { collectSentryRows, connectToSentry } from "./api.ts";
import { SentryError, type SentryInput, normalizeSentryInput, sentryQueryInput } from "./input.ts";
import { type SentryField, sentrySources } from "./sources.ts";

/**
 * Used for both the manifest's cache policy and the expiring fingerprint, so that the two run on
 * the same period.
 */
const TTL_SECONDS = 900;

/**
 * A status without an entry gives undefined from `formatHttpError`, not a message.
 */
const HTTP_ERRORS: Readonly<Record<number, string>> = {
  401: "Sentry rejected the auth token. Use a user auth token (sntryu_) with org:read access.",
  403: "Sentry denied access to this organization. Use a user auth token (sntryu_) with org:read access and verify the organization scope.",
  404: "The Sentry organization or resource was not found, or the configured token cannot access it.",
};

/**
 * Maps the types in Sentry's answer to column types. The keys are unknown because they come from
 * an answer that nothing has checked. A reported type without an entry, such as "string", gives
 * undefined, and `retyped` then leaves the attribute alone.
 */
const REPORTED_TYPES = new Map<unknown, DcpFieldType>([
  ["integer", "integer"],
  ["number", "number"],
  ["duration", "number"],
  ["percentage", "number"],
  ["date", "timestamp"],
  ["boolean", "boolean"],
]);

const findSource = sourceFinder("Sentry", SentryError, sentrySources);

export const sentryConnector = firstPartyConnector<SentryInput>({
  formatHttpError: ({ status }) => HTTP_ERRORS[status],
  manifest: firstPartyManifest({
    connectorId: "sentry",
    label: "Sentry",
    description: "Query Sentry logs and error events into tables for root-cause analysis.",
    sources: Object.entries(sentrySources).map(([sourceKey, { label, description, notes }]) => ({
      sourceKey,
      label,
      description,
      inputSchemaKey: "sentryQueryInput",
      schemaStrategy: { type: "dynamic" },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: apiCapabilities({
        defaultTimeoutMs: 60_000,
        maxRowsPerExecution: MAX_ROWS,
        notes,
      }),
    })),
  }),
  inputSchemas: { sentryQueryInput },
  // The source has to be found first, because the number of its fixed fields decides how many
  // attributes the input may have. An unknown source key therefore fails before the input is read.
  normalizeInput: (input, { sourceKey }) =>
    Effect.flatMap(findSource(sourceKey), (source) =>
      normalizeSentryInput(input, sourceKey, source),
    ),
  // Shows the normalized input, so an empty project appears as "all" and typed attributes appear
  // in their bracket form.
  render: (input) =>
    contentLine(`Sentry ${input.sourceKey}`, {
      project: input.project || "all",
      window: input.window,
      query: input.query,
      environment: input.environment,
      attributes: attributeFields(input),
      maxRows: input.maxRows,
    }),
  fingerprint: (input, context) => Effect.succeed(sentryFingerprint(input, context)),
  execute: Effect.fnUntraced(function* (input, context, options) {
    const organization = yield* connectToSentry(context);
    const source = yield* findSource(input.sourceKey);
    // `collectSentryRows` fills this table in place and returns only the reported types, so
    // `table.rows` must be read after it has finished.
    const table = new RowCollector(input, options);
    const reportedTypes = yield* collectSentryRows(organization, input, source, table);
    // Fixed fields come first and keep their declared types; only the attributes take over
    // reported ones. This has to wait for the answer, which is why the manifest calls the schema
    // dynamic.
    const fields = [
      ...source.fields,
      ...input.attributes.map((field) => retyped(field, reportedTypes)),
    ];
    // The schema uses the column names, not the request names: `trace` appears as `trace_id`.
    const schema = derivedSchema(fields.map(({ column, type }) => ({ name: column, type })));
    return tableResult(table.rows, schema, sentryFingerprint(input, context));
  }),
});

export class Sentry extends Context.Tag("dcp/connectors/Sentry")<Sentry, FirstPartyConnector>() {
  static readonly layer = Layer.succeed(this, sentryConnector);
}

/**
 * Serves both the `fingerprint` hook and the result of `execute`, so the two agree for the same
 * input. An input that changes which rows or columns are fetched must be listed here, or two
 * different queries would share a fingerprint.
 */
function sentryFingerprint(input: SentryInput, context: FirstPartyContext) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": "sentry-v1",
    organization: context.orgId,
    source: input.sourceKey,
    project: input.project || "all",
    query: input.query,
    window: input.window,
    environment: input.environment,
    attributes: attributeFields(input).join(),
    "max-rows": input.maxRows,
  });
}

/**
 * The request form includes an explicit type: `fiberId:number` gives `tags[fiberId,number]` and so
 * differs from plain `fiberId` in the fingerprint.
 */
function attributeFields({ attributes }: SentryInput): string[] {
  return attributes.map(({ requestField }) => requestField);
}

/** Replaces the default type "string" of an attribute by the type that Sentry reports. */
function retyped(attribute: SentryField, reportedTypes: object): SentryField {
  const reported = REPORTED_TYPES.get(valueAt(reportedTypes, attribute.requestField));
  // A type chosen in the input wins over the reported one: `fiberId:number` stays a number.
  // `toString`, reported as "duration", turns from string into number. Writing `:string`
  // explicitly looks the same as the default here, so it is replaced too.
  return attribute.type === "string" && reported ? { ...attribute, type: reported } : attribute;
}
