/** What an answer says about the quality of its data, such as sampling or missing rows. */
import { Schema } from "effect";
import { NonNegativeInteger, PositiveInteger } from "../../contract/fields.ts";
import { optionalMember } from "../frame/requests.ts";

export const Sampling = Schema.Struct({
  samplesReadCount: optionalMember(Schema.String),
  samplingSpaceSize: optionalMember(Schema.String),
});

const quota = optionalMember(
  Schema.Struct({
    consumed: optionalMember(NonNegativeInteger),
    remaining: optionalMember(NonNegativeInteger),
  }),
);
export const PropertyQuota = Schema.Struct({
  tokensPerDay: quota,
  tokensPerHour: quota,
  concurrentRequests: quota,
  serverErrorsPerProjectPerHour: quota,
  potentiallyThresholdedRequestsPerHour: quota,
  tokensPerProjectPerHour: quota,
});

export const Ga4ReportQuality = Schema.Struct({
  /** The total number of rows, as reported by each page. */
  reportedRowCounts: Schema.NonEmptyArray(NonNegativeInteger),
  retrievedRowCount: NonNegativeInteger,
  duplicateRowCount: NonNegativeInteger,
  rowLimit: PositiveInteger,
  rowCap: PositiveInteger,
  pageSize: PositiveInteger,
  samplingMetadatas: Schema.Array(Sampling),
  dataLossFromOtherRow: Schema.Boolean,
  subjectToThresholding: Schema.Boolean,
  timeZone: optionalMember(Schema.String),
  currencyCode: optionalMember(Schema.String),
  propertyQuota: optionalMember(PropertyQuota),
});
export type Ga4ReportQuality = typeof Ga4ReportQuality.Type;

/** If the total changes between pages, or a row comes twice, the data changed during reading. */
export function isComplete(quality: Ga4ReportQuality, deliveredRowCount: number): boolean {
  const { reportedRowCounts, retrievedRowCount, duplicateRowCount } = quality;
  return (
    duplicateRowCount === 0 &&
    [...reportedRowCounts, deliveredRowCount].every((count) => count === retrievedRowCount)
  );
}
