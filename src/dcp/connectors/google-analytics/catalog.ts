/**
 * The metrics and dimensions of the predefined reports, with what readers must know to interpret
 * them.
 */
import { toSnakeCase } from "../../kit/tabular-schema.ts";

interface FieldTexts {
  /** The name in the Data API. */
  readonly id: string;
  readonly label: string;
  readonly column: string;
  readonly googleDescription: string;
  readonly referenceUrl: string;
  readonly caveats: readonly string[];
}

interface GaMetric extends FieldTexts {
  readonly role: "metric";
  readonly unit: "count" | "currency" | "ratio" | "seconds" | "decimal";
  readonly additivity: "additive" | "distinct_count" | "ratio" | "average";
  /** Why daily values can or cannot be summed. */
  readonly additivityNote: string;
  readonly confusableWith: readonly string[];
}

interface GaDimension extends FieldTexts {
  readonly role: "dimension";
  readonly valueFormat: "text" | "yyyymmdd";
  readonly cardinality: "bounded" | "high";
}

export type GaField = GaMetric | GaDimension;
type MetricKind = Pick<GaMetric, "unit" | "additivity" | "additivityNote"> & Partial<GaMetric>;

const REFERENCE_URL =
  "https://developers.google.com/analytics/devguides/reporting/data/v1/api-schema";
const ESTIMATED = [
  "Google estimates this distinct count with HLL++, so the API returns an approximation.",
];

const users: MetricKind = {
  unit: "count",
  additivity: "distinct_count",
  additivityNote:
    "A distinct user count: a user active on several days appears in each day, so daily values cannot be summed into a window.",
};
const sessions: MetricKind = {
  unit: "count",
  additivity: "distinct_count",
  additivityNote:
    "A session count that Google estimates with HLL++; summing daily estimates does not reproduce the whole-window value, so windows come from whole-window rows.",
};
const events: MetricKind = {
  unit: "count",
  additivity: "additive",
  additivityNote: "Each event falls on one day, so daily values sum into a window.",
};
const revenue: MetricKind = {
  ...events,
  unit: "currency",
  caveats: ["Reported in the property currency; the currency code is a report-pack prerequisite."],
};
const rate: MetricKind = {
  unit: "ratio",
  additivity: "ratio",
  additivityNote:
    "A share of sessions: daily rates can be neither summed nor averaged into a window.",
};
const perSession = {
  additivity: "average",
  additivityNote: "An average over sessions: daily averages do not give that of a window.",
} as const;

const highCardinality: Partial<GaDimension> = {
  cardinality: "high",
  caveats: [
    'High-cardinality dimension: GA4 can roll rows into "(other)". requireGa4ReportIntegrity rejects a response whose metadata.dataLossFromOtherRow is true or whose rows do not match GA rowCount.',
  ],
};

export const gaCatalog: readonly GaField[] = [
  metric("totalUsers", "Total users", "Users who logged any event.", {
    ...users,
    caveats: ESTIMATED,
    confusableWith: ["activeUsers"],
  }),
  metric("activeUsers", "Active users", "Users who engaged with the site or app.", {
    ...users,
    caveats: ESTIMATED,
    confusableWith: ["totalUsers"],
  }),
  metric("newUsers", "New users", "Users on their first visit or launch.", {
    ...users,
    additivityNote: "A distinct user count, so windows come from whole-window rows.",
  }),
  metric("sessions", "Sessions", "Sessions that began.", {
    ...sessions,
    caveats: ESTIMATED,
    confusableWith: ["engagedSessions"],
  }),
  metric(
    "engagedSessions",
    "Engaged sessions",
    "Sessions of over ten seconds, with a key event, or with two or more views.",
    { ...sessions, confusableWith: ["sessions"] },
  ),
  metric("screenPageViews", "Views", "Pages and screens viewed, repeats included.", events),
  metric("eventCount", "Event count", "Events logged.", {
    ...events,
    confusableWith: ["keyEvents"],
  }),
  metric("keyEvents", "Key events", "Events that are marked as key events.", {
    ...events,
    caveats: [
      "Key-event marking is not retroactive; windows before an event was marked undercount it.",
    ],
    confusableWith: ["eventCount"],
  }),
  metric("bounceRate", "Bounce rate", "Share of sessions that were not engaged.", rate),
  metric("engagementRate", "Engagement rate", "Share of sessions that were engaged.", rate),
  metric(
    "sessionKeyEventRate",
    "Session key event rate",
    "Share of sessions with a key event.",
    rate,
  ),
  metric("averageSessionDuration", "Average session duration", "Mean length of a session.", {
    ...perSession,
    unit: "seconds",
  }),
  metric("eventsPerSession", "Events per session", "Mean number of events in a session.", {
    ...perSession,
    unit: "decimal",
  }),
  metric("purchaseRevenue", "Purchase revenue", "Revenue from purchases, less refunds.", {
    ...revenue,
    confusableWith: ["totalRevenue"],
  }),
  metric(
    "totalRevenue",
    "Total revenue",
    "Revenue from purchases, subscriptions and advertising, less refunds.",
    { ...revenue, confusableWith: ["purchaseRevenue"] },
  ),
  metric("transactions", "Transactions", "Transaction events with purchase revenue.", {
    ...events,
    confusableWith: ["ecommercePurchases"],
  }),
  metric("ecommercePurchases", "Ecommerce purchases", "Purchases completed.", {
    ...events,
    confusableWith: ["transactions"],
  }),
  metric("addToCarts", "Add to carts", "Times that items were put in a cart.", events),
  metric("checkouts", "Checkouts", "Times that a checkout was begun.", events),
  dimension("date", "Date", "Day of the event.", {
    valueFormat: "yyyymmdd",
    caveats: ["Dates are in the property reporting time zone."],
  }),
  dimension(
    "sessionDefaultChannelGroup",
    "Session default channel group",
    "Channel that began the session.",
  ),
  dimension("sessionSource", "Session source", "Source that began the session.", highCardinality),
  dimension("sessionMedium", "Session medium", "Medium that began the session."),
  dimension("deviceCategory", "Device category", "Kind of device, such as desktop or mobile."),
  dimension("pagePath", "Page path", "Path of the page, without host and query.", highCardinality),
  dimension("pageTitle", "Page title", "Title of the page.", highCardinality),
  dimension("landingPage", "Landing page", "Path of a session's first page.", highCardinality),
  dimension("eventName", "Event name", "Name of the event."),
  dimension("country", "Country", "Country that the activity came from."),
  dimension("city", "City", "City that the activity came from.", highCardinality),
];

function metric(id: string, label: string, description: string, kind: MetricKind): GaMetric {
  return { role: "metric", ...fieldTexts(id, label, description), confusableWith: [], ...kind };
}

function dimension(
  id: string,
  label: string,
  description: string,
  kind?: Partial<GaDimension>,
): GaDimension {
  return {
    role: "dimension",
    ...fieldTexts(id, label, description),
    valueFormat: "text",
    cardinality: "bounded",
    ...kind,
  };
}

function fieldTexts(id: string, label: string, googleDescription: string): FieldTexts {
  return {
    id,
    label,
    column: toSnakeCase(id),
    googleDescription,
    referenceUrl: REFERENCE_URL,
    caveats: [],
  };
}
