/** The Google Analytics 4 connector: custom reports, and the predefined ones of the report pack. */
import { Context, Effect, Layer, Schema } from "effect";
import { type FirstPartyConnector, firstPartyConnector } from "../frame/connector.ts";
import {
  apiCapabilities,
  firstPartyManifest,
  ttlCachePolicy,
} from "../frame/source-definitions.ts";
import { ROW_CAP } from "./data-api.ts";
import { explainRefusal, formatHttpError } from "./errors.ts";
import {
  type PackReportInput,
  type ReportInput,
  googleAnalyticsPackReportInput,
  googleAnalyticsReportInput,
} from "./input.ts";
import { packReportFingerprint, registeredPackReport } from "./pack-run.ts";
import { CONNECTOR_ID, TTL_SECONDS, executeReport, reportFingerprint } from "./report.ts";

const isPackInput = Schema.is(googleAnalyticsPackReportInput);

export const googleAnalyticsConnector = firstPartyConnector<ReportInput | PackReportInput>({
  formatHttpError,
  manifest: firstPartyManifest({
    connectorId: CONNECTOR_ID,
    label: "Google Analytics 4",
    description: "Read GA4 reports through the Google Analytics Data API.",
    sources: [
      {
        sourceKey: "report",
        label: "GA4 report",
        inputSchemaKey: "googleAnalyticsReportInput",
        schemaStrategy: { type: "dynamic" },
        cachePolicy: ttlCachePolicy(TTL_SECONDS),
        capabilities: apiCapabilities({
          maxRowsPerExecution: ROW_CAP,
          schemaCacheSeconds: TTL_SECONDS,
          notes:
            "Runs Google Analytics Data API properties.runReport queries. The property service account needs GA4 Viewer access; no user browser session or service-account key is used.",
        }),
      },
      {
        sourceKey: "pack-report",
        label: "GA4 report pack",
        description:
          "One core report. Dates are resolved from the saved property time zone when the dataset runs.",
        inputSchemaKey: "googleAnalyticsPackReportInput",
        schemaStrategy: { type: "dynamic" },
        cachePolicy: ttlCachePolicy(TTL_SECONDS),
        capabilities: {
          outputType: "tabular",
          queryModel: "api",
          defaultTimeoutMs: 120_000,
          refresh: { unattendedPolicy: "allowed", minimumIntervalSeconds: 21_600 },
          supportsIncrementalLoad: false,
          maxRowsPerExecution: ROW_CAP,
          notes:
            "Executes one GA4 core report. The stored input names the property, report, and pack revision; every response must pass the publication integrity gate.",
        },
      },
    ],
  }),
  inputSchemas: { googleAnalyticsReportInput, googleAnalyticsPackReportInput },
  normalizeInput: Effect.fn("GoogleAnalytics.normalizeInput")(function* (input, { sourceKey }) {
    return sourceKey === "pack-report"
      ? yield* Schema.decodeUnknown(googleAnalyticsPackReportInput)(input)
      : yield* Schema.decodeUnknown(googleAnalyticsReportInput)(input);
  }),
  render: (input) =>
    isPackInput(input)
      ? `GA4 report pack ${input.reportId} for property ${input.propertyId}`
      : `GA4 property ${input.propertyId}: ${input.metrics.join(", ")} by ${input.dimensions.join(", ") || "total"}`,
  fingerprintPhase: "execute",
  fingerprint: (input, context) =>
    isPackInput(input)
      ? Effect.mapError(packReportFingerprint(input, context), explainRefusal)
      : Effect.succeed(reportFingerprint(input, context)),
  execute: (input, context, options) => {
    const run = isPackInput(input)
      ? registeredPackReport(input, context)
      : executeReport(input, context, options);
    return run.pipe(Effect.mapError(explainRefusal), Effect.withSpan("GoogleAnalytics.execute"));
  },
});

export class GoogleAnalytics extends Context.Tag("dcp/connectors/GoogleAnalytics")<
  GoogleAnalytics,
  FirstPartyConnector
>() {
  static readonly layer = Layer.succeed(this, googleAnalyticsConnector);
}
