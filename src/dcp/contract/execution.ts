/** The request to run a source, and the result. */
import { Schema } from "effect";
import { FreeRecord, NonNegativeInteger, PositiveInteger, TextTable, optional } from "./fields.ts";
import { DcpFingerprint } from "./fingerprint.ts";
import { DcpTabularSchema } from "./source-definition.ts";
import { DcpFingerprintStrength } from "./vocabularies.ts";

const TimeZone = Schema.String.pipe(
  Schema.filter((name) => isTimeZone(name) || "Expected a valid IANA timezone"),
);

export const DcpSourceCoveragePolicy = Schema.Union(
  Schema.Struct({ type: Schema.Literal("organization_default") }),
  Schema.Struct({ type: Schema.Literal("disabled") }),
  Schema.Struct({
    type: Schema.Literal("daily"),
    readyByLocalTime: Schema.String.pipe(Schema.pattern(/^(?:[01]\d|2[0-3]):[0-5]\d$/)),
    timeZone: optional(TimeZone),
    correctionWindowDays: optional(Schema.Int.pipe(Schema.between(0, 365))),
  }),
).annotations({ identifier: "DcpSourceCoveragePolicy" });
export type DcpSourceCoveragePolicy = typeof DcpSourceCoveragePolicy.Type;

export const DcpExternalSourceSpec = Schema.Struct({
  kind: Schema.Literal("external_source"),
  engine: Schema.Literal("external"),
  connectorId: Schema.NonEmptyString,
  connectorVersion: Schema.NonEmptyString,
  sourceKey: Schema.NonEmptyString,
  connectionId: optional(Schema.String),
  /** The raw input of the source, before the connector's own checks. */
  input: FreeRecord,
  inputs: optional(
    Schema.Array(
      Schema.Struct({
        role: optional(Schema.Literal("data")),
        nodeId: Schema.NonEmptyString,
        paramMapping: optional(TextTable),
      }),
    ),
  ),
  /** A result is reported as schema drift if the JSON text of its schema differs from this one. */
  expectedSchema: optional(DcpTabularSchema),
  outputTableName: optional(Schema.NonEmptyString),
  sourceCoveragePolicy: optional(DcpSourceCoveragePolicy),
  options: optional(
    Schema.Struct({
      timeoutMs: optional(PositiveInteger),
      cacheTtlSec: optional(PositiveInteger),
      fingerprintStrength: optional(DcpFingerprintStrength),
    }),
  ),
}).annotations({ identifier: "DcpExternalSourceSpec" });
export type DcpExternalSourceSpec = typeof DcpExternalSourceSpec.Type;

export const DcpExecutionResult = Schema.Struct({
  rows: Schema.Array(FreeRecord),
  schema: DcpTabularSchema,
  fingerprint: DcpFingerprint,
  metadata: optional(
    Schema.Struct({
      renderedContentHash: optional(Schema.NonEmptyString),
      rowCount: optional(NonNegativeInteger),
      schema: optional(DcpTabularSchema),
      diagnostics: optional(FreeRecord),
    }),
  ),
}).annotations({ identifier: "DcpExecutionResult" });
export type DcpExecutionResult = typeof DcpExecutionResult.Type;

export const DcpPageProgress = Schema.Struct({
  pagesReceived: NonNegativeInteger,
  rowsReceived: NonNegativeInteger,
}).annotations({ identifier: "DcpPageProgress" });
export type DcpPageProgress = typeof DcpPageProgress.Type;

export const DcpQueryPushdown = Schema.Struct({
  filters: optional(
    Schema.Array(
      Schema.Struct({
        column: Schema.NonEmptyString,
        operator: Schema.Literal(
          "eq",
          "neq",
          "lt",
          "lte",
          "gt",
          "gte",
          "in",
          "is_null",
          "is_not_null",
        ),
        value: optional(Schema.Unknown),
      }),
    ),
  ),
  limit: optional(PositiveInteger),
  projection: optional(Schema.Array(Schema.NonEmptyString)),
}).annotations({ identifier: "DcpQueryPushdown" });
export type DcpQueryPushdown = typeof DcpQueryPushdown.Type;

function isTimeZone(name: string): boolean {
  // `Intl` also accepts offsets such as "+02:00", which are not time zone names.
  if (!/^[A-Za-z]/.test(name)) return false;
  try {
    new Intl.DateTimeFormat("en", { timeZone: name });
    return true;
  } catch {
    return false;
  }
}
