/** The Amplitude connector. The host runs the reports, and the connector converts their rows. */
import { Context, Data, Effect, Layer, Record, Schema } from "effect";
import { canonicalJson } from "../../contract/canonical-json.ts";
import { FreeRecord } from "../../contract/fields.ts";
import { inferTabularSchema } from "../../kit/tabular-schema.ts";
import { columnNamer } from "../frame/columns.ts";
import {
  type FirstPartyConnector,
  type FirstPartyContext,
  firstPartyConnector,
  tableResult,
} from "../frame/connector.ts";
import { expiringFingerprint, usableTtl } from "../frame/request-identity.ts";
import { decodeAnswer } from "../frame/requests.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { chartRows } from "./chart-rows.ts";

/**
 * Used for the schema cache, for the cache policy and as the fallback in `fingerprintOf`, so a
 * change affects all three.
 */
const TTL_SECONDS = 3_600;

class AmplitudeConnectorError extends Data.TaggedError("AmplitudeConnectorError")<{
  readonly message: string;
}> {}

/**
 * Only a segmentation restricts `groupBy`: `["a"]` is refused there, but passes in a funnel. The
 * filter returns true, or the text of the error.
 */
const reportInput = Schema.Struct({
  queryType: Schema.Literal("segmentation", "funnel", "retention", "chart"),
  parameters: FreeRecord,
})
  .annotations({ identifier: "reportInput" })
  .pipe(
    Schema.filter(
      ({ queryType, parameters: { groupBy } }) =>
        queryType !== "segmentation" ||
        groupBy === undefined ||
        typeof groupBy === "string" ||
        "Amplitude segmentation groupBy must be a string property name",
    ),
  )
  .annotations({
    identifier: "reportInput",
    description:
      "Amplitude Dashboard REST API contract: https://amplitude.com/docs/apis/analytics/dashboard-rest",
  });
type ReportInput = typeof reportInput.Type;

const capabilities = apiCapabilities({
  schemaCacheSeconds: TTL_SECONDS,
  notes:
    "Amplitude report connector runs segmentation, funnel, retention, and chart queries against the Amplitude Analytics API.",
});

/**
 * `fingerprint` and `execute` both use `fingerprintOf`, so the same input and context give the
 * same key parts before and after a run. Keep it that way when a key part is added.
 */
export const amplitudeConnector = firstPartyConnector<ReportInput>({
  manifest: firstPartyManifest({
    connectorId: "amplitude",
    label: "Amplitude",
    description: "Run Amplitude report queries through the Kelto integrations proxy.",
    sources: [
      {
        sourceKey: "report",
        label: "Report",
        inputSchemaKey: "reportInput",
        schemaStrategy: { type: "inferred" },
        cachePolicy: ttlCachePolicy(TTL_SECONDS),
        capabilities: {
          ...capabilities,
          parameterization: {
            ...capabilities.parameterization,
            supported: true,
            supportsLimitPushdown: false,
          },
        },
      },
    ],
  }),
  inputSchemas: { reportInput },
  normalizeInput: (input) => Schema.decodeUnknown(reportInput)(input),
  // Canonical JSON sorts the members, so `{ b: 1, a: 2 }` and `{ a: 2, b: 1 }` give the same text.
  render: ({ queryType, parameters }) => `Amplitude ${queryType} ${canonicalJson(parameters)}`,
  fingerprint: (input, context) => Effect.succeed(fingerprintOf(input, context)),
  execute: Effect.fn("dcp.amplitude.execute")(function* (input, context) {
    const { queryType, parameters } = input;
    yield* Effect.annotateCurrentSpan("queryType", queryType);
    // The capability is optional in the context, so its absence is an ordinary failure with a
    // message of its own.
    const runReport = context.capabilities?.runAmplitudeReport;
    if (!runReport)
      return yield* new AmplitudeConnectorError({
        message:
          "Amplitude execution is not available in this runtime (no runAmplitudeReport capability).",
      });
    // `decodeReport` is defined further down in the module. That works because this body runs only
    // after the module has been loaded.
    const report = yield* Effect.flatMap(
      runReport({ orgId: context.orgId, queryType, parameters }),
      decodeReport,
    );
    const isChart = queryType === "chart";
    // The order matters: `chartRows` recognizes the chart by the members that the host returned,
    // and the schema must be inferred from the final column names.
    const rows = withNamedColumns(isChart ? chartRows(report) : report);
    // The first value of `conversion_pct` is always 100 or 0, so its type would wrongly be inferred
    // as integer.
    const fields = inferTabularSchema(rows).fields.map((field) =>
      isChart && field.name === "conversion_pct" ? { ...field, type: "number" as const } : field,
    );
    return tableResult(rows, { fields }, fingerprintOf(input, context));
  }),
});

export class Amplitude extends Context.Tag("dcp/connectors/Amplitude")<
  Amplitude,
  FirstPartyConnector
>() {
  /**
   * The connector is a finished value, so the layer needs no other service.
   */
  static readonly layer = Layer.succeed(this, amplitudeConnector);
}

const decodeReport = decodeAnswer(
  Schema.Array(FreeRecord),
  AmplitudeConnectorError,
  "Amplitude report did not match the expected shape.",
);

/** Replaces an empty column name, which schemas do not allow. Other columns keep their names. */
function withNamedColumns(rows: readonly FreeRecord[]): readonly FreeRecord[] {
  // Without an empty name the rows are returned as they are, and no schema is inferred for them
  // here.
  if (!rows.some((row) => Object.hasOwn(row, ""))) return rows;
  const names = inferTabularSchema(rows).fields.map(({ name }) => name);
  const freeName = columnNamer();
  // The existing names are claimed first, so that the substitute has to avoid them. With the
  // columns `""` and `column_1`, the position gives `column_1`, which is taken, and the result is
  // `column_1_2`.
  for (const name of names.filter(Boolean)) freeName(name);
  const substitute = freeName(`column_${names.indexOf("") + 1}`);
  // Each row gets the same substitute, so the values stay in one column.
  return rows.map((row) => Record.mapKeys(row, (name) => name || substitute));
}

/**
 * The organization is a key part, so equal queries of two organizations get different
 * fingerprints. The order of the parameters makes no difference, because they are in canonical
 * form.
 */
function fingerprintOf({ queryType, parameters }: ReportInput, context: FirstPartyContext) {
  // A time to live that cannot be used, such as -1 or 1e15 seconds, gives way to the default of
  // 3,600.
  const ttlSeconds = usableTtl(context, context.options?.cacheTtlSec) ?? TTL_SECONDS;
  return expiringFingerprint(context, ttlSeconds, {
    "api-version": "amplitude-v1",
    organization: context.orgId,
    "query-type": queryType,
    parameters: canonicalJson(parameters),
  });
}
