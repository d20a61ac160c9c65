/** Reads a report from the Data API page by page, and collects information on its quality. */
import { Effect, Schema } from "effect";
import { NonNegativeInteger } from "../../contract/fields.ts";
import type { FirstPartyContext } from "../frame/connector.ts";
import { optionalMember, pathSegment, vendorFetch } from "../frame/requests.ts";
import { withSecretSpan } from "../frame/secrecy.ts";
import { GoogleAnalyticsError, formatHttpError, issuePathsOf } from "./errors.ts";
import type { ReportInput } from "./input.ts";
import { type Ga4ReportQuality, PropertyQuota, Sampling } from "./quality.ts";

export const ROW_CAP = 100_000;
const PAGE_SIZE = 25_000;
const MAX_PAGES = Math.ceil(ROW_CAP / PAGE_SIZE);
const API = "https://analyticsdata.googleapis.com/v1beta";

const values = optionalMember(Schema.Array(Schema.Struct({ value: Schema.String })));
const ReportRow = Schema.Struct({ dimensionValues: values, metricValues: values });
const ReportPage = Schema.Struct({
  dimensionHeaders: optionalMember(Schema.Array(Schema.Struct({ name: Schema.String }))),
  metricHeaders: optionalMember(
    Schema.Array(Schema.Struct({ name: Schema.String, type: optionalMember(Schema.String) })),
  ),
  rows: optionalMember(Schema.Array(ReportRow)),
  rowCount: optionalMember(NonNegativeInteger),
  metadata: optionalMember(
    Schema.Struct({
      dataLossFromOtherRow: optionalMember(Schema.Boolean),
      samplingMetadatas: optionalMember(Schema.Array(Sampling)),
      subjectToThresholding: optionalMember(Schema.Boolean),
      currencyCode: optionalMember(Schema.String),
      timeZone: optionalMember(Schema.String),
    }),
  ),
  propertyQuota: optionalMember(PropertyQuota),
});
type ReportPage = typeof ReportPage.Type;

export const fetchReportPages = Effect.fn("GoogleAnalytics.fetchReportPages")(function* (
  input: ReportInput,
  context: FirstPartyContext,
  token: string,
  rowLimit: number,
) {
  const headers = { Authorization: `Bearer ${token}`, "Content-Type": "application/json" };
  const fetchJson = vendorFetch(context, {
    headers,
    secrets: [token],
    formatError: formatHttpError,
  });
  const url = `${API}/properties/${yield* pathSegment(input.propertyId, GoogleAnalyticsError)}:runReport`;
  const pages: ReportPage[] = [];
  let offset = 0;
  while (pages.length < MAX_PAGES && offset < rowLimit) {
    const limit = Math.min(PAGE_SIZE, rowLimit - offset);
    const attributes = {
      "ga4.page.index": pages.length,
      "ga4.page.offset": offset,
      "ga4.page.limit": limit,
    };
    const page = yield* fetchJson(url, requestBody(input, limit, offset)).pipe(
      withSecretSpan("GoogleAnalytics.fetchReportPage", { attributes }),
      Effect.flatMap(decodeResponse),
    );
    pages.push(page);
    const received = page.rows?.length ?? 0;
    offset += received;
    if (received < limit || offset >= (page.rowCount ?? 0)) break;
  }
  const rows = pages.flatMap((page) => page.rows ?? []);
  yield* Effect.annotateCurrentSpan({
    "ga4.fetch.page_count": pages.length,
    "ga4.fetch.row_count": rows.length,
    "ga4.fetch.row_limit": rowLimit,
  });
  const { dimensionHeaders = [], metricHeaders = [] } = pages[0] ?? {};
  return {
    dimensionHeaders,
    metricHeaders,
    rows,
    pagesFetched: pages.length,
    quality: qualityOf(pages, rows, rowLimit),
  };
});

function requestBody(
  { startDate, endDate, dimensions, metrics }: ReportInput,
  limit: number,
  offset: number,
) {
  return {
    dateRanges: [{ startDate, endDate }],
    dimensions: dimensions.map((name) => ({ name })),
    metrics: metrics.map((name) => ({ name })),
    limit: String(limit),
    ...(offset > 0 && { offset: String(offset) }),
    returnPropertyQuota: true,
  };
}

function decodeResponse(answer: unknown) {
  return Schema.decodeUnknown(ReportPage)(answer, { errors: "all" }).pipe(
    Effect.mapError((error) => {
      const issuePaths = issuePathsOf(error);
      const message = `Google Analytics Data API response did not match the properties.runReport response shape (${issuePaths.join(", ")}).`;
      return new GoogleAnalyticsError({ message, issuePaths });
    }),
    Effect.withSpan("GoogleAnalytics.decodeResponse"),
  );
}

function qualityOf(
  pages: readonly ReportPage[],
  rows: ReadonlyArray<typeof ReportRow.Type>,
  rowLimit: number,
): Ga4ReportQuality {
  const [firstCount = 0, ...laterCounts] = pages.map(({ rowCount }) => rowCount ?? 0);
  const keys = rows.map(({ dimensionValues = [] }) =>
    dimensionValues.map(({ value }) => `${value.length}:${value}`).join("|"),
  );
  const notes = pages.map(({ metadata }) => metadata ?? {});
  const { timeZone, currencyCode } = notes.at(-1) ?? {};
  const propertyQuota = pages.at(-1)?.propertyQuota;
  return {
    reportedRowCounts: [firstCount, ...laterCounts],
    retrievedRowCount: rows.length,
    duplicateRowCount: rows.length - new Set(keys).size,
    rowLimit,
    rowCap: ROW_CAP,
    pageSize: PAGE_SIZE,
    samplingMetadatas:
      notes.find((note) => note.samplingMetadatas?.length)?.samplingMetadatas ?? [],
    dataLossFromOtherRow: notes.some((note) => note.dataLossFromOtherRow),
    subjectToThresholding: notes.some((note) => note.subjectToThresholding),
    ...(timeZone && { timeZone }),
    ...(currencyCode && { currencyCode }),
    ...(propertyQuota && { propertyQuota }),
  };
}
