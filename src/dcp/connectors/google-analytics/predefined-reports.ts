/**
 * The predefined reports, which form the report pack. Most are requested separately for each date
 * range, since distinct counts and rates cannot be summed over days.
 */
import { type DateStrategy, WINDOW_KINDS } from "./date-windows.ts";

export interface GaReportDefinition {
  readonly id: string;
  readonly datasetName: string;
  readonly family: string;
  readonly label: string;
  readonly description: string;
  readonly dimensionIds: readonly string[];
  readonly metricIds: readonly string[];
  readonly dateStrategy: DateStrategy;
  readonly rowLimit: number;
  readonly rowLimitRationale: string;
  readonly freshness: typeof FRESHNESS;
}

const BACKFILL_DAYS = 400;
const FRESHNESS = {
  refreshCadence: "daily",
  excludesCurrentDay: true,
  restatementWindowDays: 2,
  note: "Google may take 24 to 48 hours to process data, and reports can change in that time. Materialize complete days only, read the restatement window again on each daily refresh, and label its days provisional.",
  referenceUrl: "https://support.google.com/analytics/answer/11198161",
};

const geography = ["totalUsers", "activeUsers", "newUsers", "sessions"];
const overview = [...geography, "screenPageViews"];
const acquisition = ["sessions", "engagedSessions", "totalUsers", "newUsers", "keyEvents"];
const engagement = [
  "sessions",
  "engagedSessions",
  "engagementRate",
  "bounceRate",
  "averageSessionDuration",
  "eventCount",
  "eventsPerSession",
  "keyEvents",
  "sessionKeyEventRate",
];
const commerce = [
  "purchaseRevenue",
  "totalRevenue",
  "transactions",
  "ecommercePurchases",
  "addToCarts",
  "checkouts",
];

const byDay = {
  dimensionIds: ["date"],
  dateStrategy: { grain: "daily", backfillDays: BACKFILL_DAYS },
  rowLimit: 500,
  rowLimitRationale: "One row per day for a 400-day backfill.",
} as const;
const byWindow = (dimensionIds: readonly string[], rowLimit: number, rowLimitRationale: string) =>
  ({
    dimensionIds,
    dateStrategy: { grain: "period", backfillDays: BACKFILL_DAYS, windows: WINDOW_KINDS },
    rowLimit,
    rowLimitRationale,
  }) as const;
const totals = byWindow([], 10, "No dimensions: GA returns one total row per request window.");
const ranking = (...dimensionIds: string[]) =>
  byWindow(
    dimensionIds,
    10_000,
    "High-cardinality dimension. A response whose rowCount exceeds the returned rows is truncated and must not be materialized as a complete ranking.",
  );

const reports: ReadonlyArray<Omit<GaReportDefinition, "datasetName" | "freshness">> = [
  {
    id: "ga-overview-daily",
    family: "ga-overview",
    label: "Overview by day",
    description:
      "Site-wide users, sessions, and views per day. Sum only additive metrics across days.",
    metricIds: overview,
    ...byDay,
  },
  {
    id: "ga-overview-period",
    family: "ga-overview",
    label: "Overview by canonical window",
    description:
      "Site-wide users, sessions, and views for each canonical window, read as whole-window totals.",
    metricIds: overview,
    ...totals,
  },
  {
    id: "ga-geography-country-period",
    family: "ga-overview",
    label: "Users by country",
    description: "Users and sessions by country for each canonical window.",
    metricIds: geography,
    ...byWindow(["country"], 500, "Google documents fewer than 300 possible country values."),
  },
  {
    id: "ga-geography-city-period",
    family: "ga-overview",
    label: "Users by country and city",
    description: "Users and sessions by country and city for each canonical window.",
    metricIds: geography,
    ...ranking("country", "city"),
  },
  {
    id: "ga-acquisition-channel-period",
    family: "ga-acquisition",
    label: "Acquisition by channel group",
    description:
      "Sessions, users, and key events by session default channel group for each canonical window.",
    metricIds: acquisition,
    ...byWindow(
      ["sessionDefaultChannelGroup"],
      100,
      "The default channel group is a Google-defined enumeration of a few dozen values at most.",
    ),
  },
  {
    id: "ga-acquisition-source-medium-period",
    family: "ga-acquisition",
    label: "Acquisition by source / medium",
    description:
      "Sessions, users, and key events by session source and medium for each canonical window.",
    metricIds: acquisition,
    ...ranking("sessionSource", "sessionMedium"),
  },
  {
    id: "ga-acquisition-device-period",
    family: "ga-acquisition",
    label: "Sessions by device category",
    description: "Sessions, users, and key events by device category for each canonical window.",
    metricIds: acquisition,
    ...byWindow(
      ["deviceCategory"],
      20,
      "Device category is a small Google-defined enumeration (desktop, mobile, tablet, and similar).",
    ),
  },
  {
    id: "ga-content-daily",
    family: "ga-content",
    label: "Views by day",
    description: "Site-wide views per day.",
    metricIds: ["screenPageViews"],
    ...byDay,
  },
  {
    id: "ga-content-period",
    family: "ga-content",
    label: "Views by canonical window",
    description: "Site-wide views for each canonical window.",
    metricIds: ["screenPageViews"],
    ...totals,
  },
  {
    id: "ga-content-page-period",
    family: "ga-content",
    label: "Views by page path and title",
    description: "Views and active users by page path and page title for each canonical window.",
    metricIds: ["screenPageViews", "activeUsers"],
    ...ranking("pagePath", "pageTitle"),
  },
  {
    id: "ga-content-landing-page-period",
    family: "ga-content",
    label: "Sessions by landing page",
    description:
      "Sessions, engaged sessions, users, and key events by landing page for each canonical window.",
    metricIds: ["sessions", "engagedSessions", "totalUsers", "keyEvents"],
    ...ranking("landingPage"),
  },
  {
    id: "ga-engagement-daily",
    family: "ga-engagement",
    label: "Engagement by day",
    description:
      "Sessions, engagement, and event metrics per day. Rates and averages are exact only for single-day windows.",
    metricIds: engagement,
    ...byDay,
  },
  {
    id: "ga-engagement-period",
    family: "ga-engagement",
    label: "Engagement by canonical window",
    description:
      "Sessions, engagement, and event metrics for each canonical window, read as whole-window values.",
    metricIds: engagement,
    ...totals,
  },
  {
    id: "ga-engagement-event-period",
    family: "ga-engagement",
    label: "Event counts by event name",
    description: "Event count, key events, and users by event name for each canonical window.",
    metricIds: ["eventCount", "keyEvents", "totalUsers"],
    ...byWindow(
      ["eventName"],
      1_000,
      "Event names are bounded by the property collection configuration; a truncated response is rejected rather than ranked.",
    ),
  },
  {
    id: "ga-commerce-daily",
    family: "ga-commerce",
    label: "Commerce by day",
    description: "Revenue and ecommerce event counts per day.",
    metricIds: commerce,
    ...byDay,
  },
  {
    id: "ga-commerce-period",
    family: "ga-commerce",
    label: "Commerce by canonical window",
    description: "Revenue and ecommerce event counts for each canonical window.",
    metricIds: commerce,
    ...totals,
  },
];

export const gaPackReports: readonly GaReportDefinition[] = reports.map((report) => ({
  ...report,
  datasetName: report.id.replace(/^ga-/, "ga4_").replaceAll("-", "_"),
  freshness: FRESHNESS,
}));
