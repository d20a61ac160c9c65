/** Checks a report before publication. It passes only if its rows are surely complete and exact. */
import { Data, Effect, Schema } from "effect";
import type { DcpExecutionResult } from "../../contract/execution.ts";
import { issuePathsOf } from "./errors.ts";
import { Ga4ReportQuality, isComplete } from "./quality.ts";

const REASON_CODES = {
  Sampled: "sampled",
  OtherRowCollapsed: "other_row",
  Thresholded: "thresholded",
  Truncated: "truncated",
};

type Violation =
  | ({ readonly _tag: "Sampled" } & Pick<Ga4ReportQuality, "samplingMetadatas">)
  | { readonly _tag: "OtherRowCollapsed" | "Thresholded" }
  | ({ readonly _tag: "Truncated"; readonly deliveredRowCount: number } & Pick<
      Ga4ReportQuality,
      "reportedRowCounts" | "retrievedRowCount" | "duplicateRowCount" | "rowLimit" | "rowCap"
    >);

class Ga4ReportIntegrityError extends Data.TaggedError("Ga4ReportIntegrityError")<{
  readonly violations: readonly Violation[];
}> {
  override readonly message = `GA4 report cannot be published: ${this.violations.map(({ _tag }) => _tag).join(", ")}.`;
}

class Ga4ReportQualityUnavailableError extends Data.TaggedError(
  "Ga4ReportQualityUnavailableError",
)<{ readonly issuePaths: readonly string[] }> {
  override readonly message =
    "GA4 report quality evidence is missing or invalid, so the report cannot be proven complete.";
}

export const requireGa4ReportIntegrity = Effect.fn("Ga4ReportIntegrity.requirePublishable")(
  function* ({ rows, metadata }: DcpExecutionResult) {
    yield* Effect.annotateCurrentSpan("ga4.integrity.delivered_row_count", rows.length);
    const quality = yield* Schema.decodeUnknown(Ga4ReportQuality)(
      metadata?.diagnostics?.ga4ReportQuality,
      { errors: "all" },
    ).pipe(
      Effect.tapError(() => noteOutcome("unavailable", "quality_unavailable")),
      Effect.mapError(
        (error) => new Ga4ReportQualityUnavailableError({ issuePaths: issuePathsOf(error) }),
      ),
    );
    yield* Effect.annotateCurrentSpan({
      "ga4.integrity.page_count": quality.reportedRowCounts.length,
      "ga4.integrity.reported_row_count": quality.reportedRowCounts[0],
      "ga4.integrity.retrieved_row_count": quality.retrievedRowCount,
      "ga4.integrity.duplicate_row_count": quality.duplicateRowCount,
    });
    const violations = yield* Effect.sync(() => violationsOf(quality, rows.length)).pipe(
      Effect.withSpan("Ga4ReportIntegrity.assessQuality"),
    );
    if (violations.length > 0) {
      yield* noteOutcome(
        "rejected",
        violations
          .map(({ _tag }) => REASON_CODES[_tag])
          .toSorted()
          .join(),
      );
      return yield* new Ga4ReportIntegrityError({ violations });
    }
    yield* noteOutcome("accepted", rows.length === 0 ? "empty" : "none");
    return { rows, quality };
  },
);

function violationsOf(quality: Ga4ReportQuality, deliveredRowCount: number): Violation[] {
  const {
    samplingMetadatas,
    reportedRowCounts,
    retrievedRowCount,
    duplicateRowCount,
    rowLimit,
    rowCap,
  } = quality;
  const found: Array<Violation | false> = [
    samplingMetadatas.length > 0 && { _tag: "Sampled", samplingMetadatas },
    quality.dataLossFromOtherRow && { _tag: "OtherRowCollapsed" },
    quality.subjectToThresholding && { _tag: "Thresholded" },
    !isComplete(quality, deliveredRowCount) && {
      _tag: "Truncated",
      reportedRowCounts,
      retrievedRowCount,
      deliveredRowCount,
      duplicateRowCount,
      rowLimit,
      rowCap,
    },
  ];
  return found.filter((violation) => violation !== false);
}

function noteOutcome(outcome: string, reasons: string) {
  return Effect.annotateCurrentSpan({
    "ga4.integrity.outcome": outcome,
    "ga4.integrity.reasons": reasons,
  });
}
