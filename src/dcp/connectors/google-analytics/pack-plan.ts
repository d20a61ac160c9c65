/**
 * Checks that a predefined report can run for the organisation's property, and decides which dates
 * it covers today, in the property's time zone.
 */
import { Data, Effect } from "effect";
import type { FirstPartyContext } from "../frame/connector.ts";
import { connectionSettings } from "../frame/credentials.ts";
import { expiringFingerprint } from "../frame/request-identity.ts";
import { withSecretSpan } from "../frame/secrecy.ts";
import { isoDate, isRepresentableDate, zoneOffset } from "../frame/time.ts";
import { dateWindows } from "./date-windows.ts";
import { GoogleAnalyticsError } from "./errors.ts";
import type { PackReportInput } from "./input.ts";
import { gaReportPack } from "./report-pack.ts";
import { API_VERSION, CONNECTOR_ID, TTL_SECONDS } from "./report.ts";

class GaPackReportSourceError extends Data.TaggedError("GaPackReportSourceError")<{
  readonly reason:
    | "UnknownReport"
    | "PropertyRequired"
    | "PropertyMismatch"
    | "TimeZoneRequired"
    | "InvalidReferenceDate";
  readonly message: string;
}> {}

export type PropertySettings = Effect.Effect.Success<ReturnType<typeof requirePropertySettings>>;

export const requirePropertySettings = Effect.fnUntraced(function* (context: FirstPartyContext) {
  const {
    propertyId,
    timeZone,
    currencyCode = null,
  } = yield* connectionSettings(context, CONNECTOR_ID);
  if (propertyId && timeZone) return { propertyId, timeZone, currencyCode };
  return yield* new GoogleAnalyticsError({
    message:
      "Choose and verify a GA4 property, including its reporting time zone, before running a report-pack dataset.",
  });
});

export const resolveExecution = Effect.fn("gaPackReport.resolveExecution")(function* (
  { propertyId, reportId, packRevision }: PackReportInput,
  context: FirstPartyContext,
  settings: PropertySettings,
) {
  const { version, reports } = gaReportPack;
  const definition = reports.find(({ id }) => id === reportId);
  if (!definition || packRevision !== version) {
    return yield* refusal(
      "UnknownReport",
      `GA4 report pack v${version} has no report ${reportId} at revision ${packRevision}.`,
    );
  }
  const configured = yield* connectionSettings(context, CONNECTOR_ID).pipe(
    withSecretSpan("gaPackReport.configuredProperty"),
  );
  if (!configured.propertyId)
    return yield* refusal(
      "PropertyRequired",
      "Choose and verify a GA4 property for this workspace before materializing the report pack.",
    );
  if (configured.propertyId !== propertyId) {
    return yield* refusal(
      "PropertyMismatch",
      `This workspace is configured for GA4 property ${configured.propertyId}; report ${reportId} cannot read property ${propertyId}.`,
    );
  }
  const offsetAt = zoneOffset(settings.timeZone);
  if (!offsetAt) {
    return yield* refusal(
      "TimeZoneRequired",
      `GA4 property ${propertyId} has no stored reporting time zone, so its report windows cannot be resolved.`,
    );
  }
  if (settings.propertyId !== propertyId) {
    return yield* refusal(
      "PropertyMismatch",
      `Saved GA4 property ${settings.propertyId} does not match report input ${propertyId}.`,
    );
  }
  const now = context.now.getTime();
  const referenceDate = isRepresentableDate(now) && isoDate(now + offsetAt(now));
  if (!referenceDate)
    return yield* refusal(
      "InvalidReferenceDate",
      `Could not resolve today in ${settings.timeZone}.`,
    );
  return {
    definition,
    referenceDate,
    windows: dateWindows(definition.dateStrategy, referenceDate),
  };
});

export function packFingerprint(
  input: PackReportInput,
  context: FirstPartyContext,
  referenceDate: string,
) {
  return expiringFingerprint(context, TTL_SECONDS, {
    "api-version": API_VERSION,
    organization: context.orgId,
    property: input.propertyId,
    report: input.reportId,
    pack: input.packRevision,
    reference: referenceDate,
  });
}

function refusal(reason: GaPackReportSourceError["reason"], message: string) {
  return new GaPackReportSourceError({ reason, message });
}
