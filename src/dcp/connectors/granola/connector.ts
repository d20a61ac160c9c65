/** The Granola connector: reads the meeting notes, transcripts and folders of a workspace. */
import { Context, Effect, Layer, Record, Schema } from "effect";
import { canonicalJson } from "../../contract/canonical-json.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { resolveKey } from "../frame/credentials.ts";
import { MAX_ROWS } from "../frame/form-fields.ts";
import { expiringFingerprint, usableTtl } from "../frame/request-identity.ts";
import { requestPacer } from "../frame/request-pacer.ts";
import { vendorFetch } from "../frame/requests.ts";
import { RowCollector } from "../frame/row-collector.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  sourceFinder,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import {
  GranolaError,
  type GranolaInput,
  granolaQueryInput,
  normalizeGranolaInput,
} from "./input.ts";
import { fetchGranolaRows } from "./listings.ts";
import { granolaSources, schemaOf } from "./sources.ts";

/**
 * One value serves as cache lifetime, schema cache lifetime, minimum refresh interval and fallback
 * lifetime of the fingerprint, so changing it moves all four.
 */
const TTL_SECONDS = 300;

/** Granola allows five requests per second for each key. */
const paceFor = requestPacer(200);

/**
 * Fails with a `GranolaError` for an unknown source; used both when the input is normalized and
 * when it is executed.
 */
const findSource = sourceFinder("Granola", GranolaError, granolaSources);

/**
 * A run first turns the raw form into a `GranolaInput`, which `render`, `fingerprint` and
 * `execute` then share. The sources in the manifest come from `granolaSources`, so a source added
 * there is listed here without further changes, but `fetchGranolaRows` must also know how to read
 * it.
 */
export const granolaConnector = firstPartyConnector<GranolaInput>({
  manifest: firstPartyManifest({
    connectorId: "granola",
    label: "Granola",
    description: "Import Granola meeting notes, transcript segments, and folder hierarchy.",
    sources: Object.entries(granolaSources).map(([sourceKey, source]) => ({
      sourceKey,
      label: source.label,
      description: source.description,
      inputSchemaKey: "granolaQueryInput",
      schemaStrategy: { type: "declared", schema: schemaOf(source) },
      cachePolicy: ttlCachePolicy(TTL_SECONDS),
      capabilities: {
        ...apiCapabilities({
          defaultTimeoutMs: 600_000,
          maxRowsPerExecution: MAX_ROWS,
          schemaCacheSeconds: TTL_SECONDS,
          notes: source.notes,
        }),
        refresh: { unattendedPolicy: "allowed", minimumIntervalSeconds: TTL_SECONDS },
      },
    })),
  }),
  inputSchemas: { granolaQueryInput },
  normalizeInput: Effect.fnUntraced(function* (input, { sourceKey }) {
    // Field formats are checked first, then the source key, and last the combinations of fields,
    // which depend on the source.
    const form = yield* Schema.decodeUnknown(granolaQueryInput)(input);
    yield* findSource(sourceKey);
    return yield* normalizeGranolaInput(form, sourceKey);
  }),
  // Filters that are not set are empty strings after normalization; they are rendered as null.
  render: ({ sourceKey, ...fields }) =>
    `Granola ${sourceKey} ${canonicalJson(Record.map(fields, (value) => value || null))}`,
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  execute: Effect.fn("dcp.granola.execute")(function* (input, context, options) {
    // Only the source key is put on the span, not the filters or the API key.
    yield* Effect.annotateCurrentSpan("sourceKey", input.sourceKey);
    // The key is resolved before any request is prepared, so an organization without one gets a
    // clear message instead of a rejected call.
    const apiKey = yield* resolveKey(context, "granola", "apiKey", "granolaApiKey");
    if (!apiKey)
      return yield* new GranolaError({
        message: "Granola is not configured for this organization.",
      });
    const source = yield* findSource(input.sourceKey);
    // The key is passed three times: in the header, in the list of secrets, and to the pacer,
    // which spaces requests 200 ms apart.
    const fetchJson = vendorFetch(context, {
      headers: { Authorization: `Bearer ${apiKey}` },
      secrets: [apiKey],
      pace: paceFor(apiKey),
    });
    // `fetchGranolaRows` fills this collector as it goes and returns only the diagnostics, so
    // `table.rows` may be read only after it has finished.
    const table = new RowCollector(input, options);
    const diagnostics = yield* fetchGranolaRows({
      input,
      fetchJson,
      columns: source.columns,
      table,
    });
    // Uses the same `schemaOf` and `fingerprintOf` as the manifest and the `fingerprint` hook, so
    // the result agrees with what was declared for it.
    return tableResult(table.rows, schemaOf(source), fingerprintOf(input, context), diagnostics);
  }),
});

export class Granola extends Context.Tag("dcp/connectors/Granola")<Granola, FirstPartyConnector>() {
  static readonly layer = Layer.succeed(this, granolaConnector);
}

/**
 * The entire normalized input is part of the fingerprint, including `maxRows`, so a run with a
 * lower limit is not mistaken for one with a higher limit.
 */
function fingerprintOf(input: GranolaInput, context: FirstPartyContext) {
  const ttlSeconds = usableTtl(context, context.options?.cacheTtlSec) ?? TTL_SECONDS;
  return expiringFingerprint(context, ttlSeconds, {
    "api-version": "granola-public-api-v1",
    organization: context.orgId,
    source: input.sourceKey,
    query: canonicalJson(input),
  });
}
