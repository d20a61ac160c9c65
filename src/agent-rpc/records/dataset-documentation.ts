/**
 * The documentation that agents write for datasets, as single claims. Each claim is checked before
 * it is applied.
 */
import { Schema } from "effect";
import { AgentRpcError } from "../errors.ts";
import { boundedText, list, optional } from "./fields.ts";

/**
 * `claimIndex` tells which claim the error belongs to, but the schema does not check that it is
 * whole or within the list of claims. `code` is an open string, so a reader must cope with codes
 * it does not know.
 */
export const DocumentationClaimError = Schema.Struct({
  code: Schema.String,
  detail: optional(Schema.String),
  claimIndex: Schema.JsonNumber,
});
export type DocumentationClaimError = typeof DocumentationClaimError.Type;

/**
 * Shared by the rejected dimensions, measures and joins, so a change here alters all three.
 * Columns are reported separately because they are identified by name instead of by an entity id.
 */
const rejectedEntities = list(
  Schema.Struct({ entityId: Schema.String, errors: list(DocumentationClaimError) }),
);

/**
 * One result can mix success and rejection: `appliedColumns` may be 3 while `rejectedColumns` has
 * one entry, so look at the rejections even after a success. In `judgeVerdicts`, `overallVerdict`
 * may be missing whatever the `outcome`. "mixed" exists only as an overall verdict and
 * "unsupported" only for a single claim.
 */
export const DocumentationApplyResult = Schema.Struct({
  snapshotId: optional(Schema.String),
  datasetName: Schema.String,
  appliedColumns: Schema.JsonNumber,
  tableDescriptionStatus: optional(Schema.Literal("applied", "rejected", "not_requested")),
  rejectedColumns: list(
    Schema.Struct({ columnName: Schema.String, errors: list(DocumentationClaimError) }),
  ),
  tableDescriptionRejection: optional(Schema.Struct({ errors: list(DocumentationClaimError) })),
  rejectedDimensions: rejectedEntities,
  rejectedMeasures: rejectedEntities,
  rejectedJoins: rejectedEntities,
  judgeVerdicts: optional(
    list(
      Schema.Struct({
        columnName: Schema.String,
        outcome: Schema.Literal("success", "timeout", "judge_error", "skipped_no_claims"),
        overallVerdict: optional(Schema.Literal("agree", "disagree", "mixed")),
        perClaimVerdicts: optional(
          list(
            Schema.Struct({
              claimIndex: Schema.JsonNumber,
              verdict: Schema.Literal("agree", "disagree", "unsupported"),
              reasoning: Schema.String,
              evidenceQuote: Schema.String,
              confidence: Schema.JsonNumber,
            }),
          ),
        ),
      }),
    ),
  ),
});
export type DocumentationApplyResult = typeof DocumentationApplyResult.Type;

export const DocumentationOperationId = boundedText(1, 128);
export type DocumentationOperationId = typeof DocumentationOperationId.Type;

/**
 * `status` decides what is present: `result` only after "succeeded", `error` only after "failed".
 * A succeeded operation may still contain rejected claims in its result, and its `feedbackStatus`
 * may still be "pending".
 */
export const DocumentationApplyOperation = Schema.Union(
  Schema.Struct({ status: Schema.Literal("pending"), operationId: Schema.String }),
  Schema.Struct({
    status: Schema.Literal("succeeded"),
    operationId: Schema.String,
    feedbackStatus: optional(Schema.Literal("pending", "complete")),
    result: DocumentationApplyResult,
  }),
  Schema.Struct({
    status: Schema.Literal("failed"),
    operationId: Schema.String,
    error: AgentRpcError,
  }),
);
export type DocumentationApplyOperation = typeof DocumentationApplyOperation.Type;
