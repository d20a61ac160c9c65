/** The input forms of Google Analytics: for a custom report, and for a predefined report. */
import { Schema } from "effect";
import { PositiveInteger } from "../../contract/fields.ts";
import { requiredField } from "../frame/form-fields.ts";

const Names = Schema.Array(Schema.NonEmptyString);

export const googleAnalyticsReportInput = Schema.Struct({
  propertyId: requiredField(Schema.String.pipe(Schema.pattern(/^\d+$/)), {
    title: "GA4 property ID",
    description: 'Numeric GA4 property ID, for example 123456789. Do not include "properties/".',
    widget: "text",
    placeholder: "123456789",
    order: 0,
  }),
  dimensions: requiredField(Names, {
    title: "Dimensions",
    description: "GA4 Data API dimension names, such as date or sessionSource.",
    widget: "json",
    order: 1,
  }),
  metrics: requiredField(
    Names.pipe(Schema.minItems(1, { message: () => "At least one GA4 metric is required." })),
    {
      title: "Metrics",
      description: "GA4 Data API metric names, such as sessions or activeUsers.",
      widget: "json",
      order: 2,
    },
  ),
  startDate: requiredField(Schema.NonEmptyString, {
    title: "Start date",
    description: "GA4 date expression, for example 28daysAgo or 2026-01-01.",
    widget: "text",
    placeholder: "28daysAgo",
    order: 3,
  }),
  endDate: requiredField(Schema.NonEmptyString, {
    title: "End date",
    description: "GA4 date expression, for example yesterday or 2026-01-31.",
    widget: "text",
    placeholder: "yesterday",
    order: 4,
  }),
  limit: Schema.optionalWith(PositiveInteger, { exact: true }),
}).annotations({ identifier: "googleAnalyticsReportInput" });
export type ReportInput = typeof googleAnalyticsReportInput.Type;

export const googleAnalyticsPackReportInput = Schema.Struct({
  propertyId: Schema.String,
  reportId: Schema.String,
  packRevision: PositiveInteger,
}).annotations({ identifier: "googleAnalyticsPackReportInput" });
export type PackReportInput = typeof googleAnalyticsPackReportInput.Type;
