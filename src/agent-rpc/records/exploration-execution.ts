/**
 * The ways to answer a changed exploration query: from the stored result, in the local engine, in
 * the warehouse, or in both, one after the other.
 */
import { Schema } from "effect";
import {
  ColumnLimit,
  ExplorationFieldId,
  ExplorationFilters,
  ExplorationQuery,
  ExplorationSorts,
  RowLimit,
  TimeGrainSelection,
  UniqueFieldIds,
} from "./exploration-model.ts";
import { ExplorationSemanticModel, ExplorationWarehouseSource } from "./exploration-source.ts";
import { list, NonEmptyText, optional } from "./fields.ts";

/** An operation that the warehouse executes. */
export const PushedOperation = Schema.Literal(
  "Project",
  "Aggregate",
  "Filter",
  "Sort",
  "Pivot",
  "Limit",
);
export type PushedOperation = typeof PushedOperation.Type;

/**
 * Sum is the one operation that decodes, so a plan that asks for another rollup is refused before
 * it reaches an engine.
 */
export const RollupSpec = Schema.Struct({
  fieldId: ExplorationFieldId,
  operation: Schema.Literal("Sum"),
});
export type RollupSpec = typeof RollupSpec.Type;

/**
 * Its fields are spread into four of the plan variants, so a field that is added here becomes
 * required in each of them.
 */
export const ExecutionIdentity = Schema.Struct({
  organizationId: NonEmptyText,
  nodeId: NonEmptyText,
  nodeVersionId: NonEmptyText,
  nodeRunId: NonEmptyText,
});
export type ExecutionIdentity = typeof ExecutionIdentity.Type;

/**
 * The marker value has to be the number 0 or 1; a boolean or the text "1" does not decode.
 */
export const GroupingSetSpec = Schema.Struct({
  totalMarker: Schema.Struct({
    column: Schema.NonEmptyTrimmedString,
    value: Schema.Literal(0, 1),
  }),
  nonNullFieldIds: UniqueFieldIds,
  nullFieldIds: UniqueFieldIds,
});
export type GroupingSetSpec = typeof GroupingSetSpec.Type;

/** Why a query runs in the warehouse and not locally. */
export const LocalRoutingReason = Schema.Literal(
  "LocalBudgetExceeded",
  "SemanticPushdownRequired",
  "DuckDbRuntimeFailed",
);
export type LocalRoutingReason = typeof LocalRoutingReason.Type;

/**
 * The semantic model is optional here, while the three plans that run work require one.
 */
const MaterializedResult = Schema.TaggedStruct("MaterializedResult", {
  ...ExecutionIdentity.fields,
  semanticModel: optional(ExplorationSemanticModel),
});

/**
 * Plans without `filters` or `sorts` still decode and get empty lists, which encoding then writes
 * out. The dimensions may be empty, but at least one rollup must be present.
 */
const DuckDb = Schema.TaggedStruct("DuckDb", {
  ...ExecutionIdentity.fields,
  semanticModel: ExplorationSemanticModel,
  dimensionFieldIds: UniqueFieldIds,
  groupingSet: optional(GroupingSetSpec),
  timeGrainSelections: optional(list(TimeGrainSelection)),
  filters: Schema.optionalWith(ExplorationFilters, { default: () => [] }),
  sorts: Schema.optionalWith(ExplorationSorts, { default: () => [] }),
  rollups: list(RollupSpec).pipe(Schema.minItems(1)),
  rowLimit: RowLimit,
  columnLimit: optional(ColumnLimit),
  estimatedInputRows: Schema.NonNegativeInt,
  estimatedInputBytes: Schema.NonNegativeInt,
});

/**
 * A plain object of field schemas and not a struct, so that both warehouse variants can spread it
 * next to their own fields.
 */
const warehouseWork = {
  ...ExecutionIdentity.fields,
  semanticModel: ExplorationSemanticModel,
  warehouseSource: ExplorationWarehouseSource,
  query: ExplorationQuery,
  queryIdentity: NonEmptyText,
  planIdentity: NonEmptyText,
  routingReason: LocalRoutingReason,
};
/**
 * The list of pushed operations may be empty here, unlike in `Hybrid`.
 */
const Warehouse = Schema.TaggedStruct("Warehouse", {
  ...warehouseWork,
  pushedOperations: list(PushedOperation),
});
/**
 * Carries two run ids: `nodeRunId` from the shared identity and `localNodeRunId` for the local
 * step, whose input the two estimates describe. At least one operation must be pushed.
 */
const Hybrid = Schema.TaggedStruct("Hybrid", {
  ...warehouseWork,
  pushedOperations: list(PushedOperation).pipe(Schema.minItems(1)),
  localNodeRunId: NonEmptyText,
  estimatedLocalRows: Schema.NonNegativeInt,
  estimatedLocalBytes: Schema.NonNegativeInt,
});

export const ExplorationUnavailableReason = Schema.Literal(
  "MissingSemanticMetadata",
  "IncompleteResult",
  "SourceRevisionMismatch",
  "NodeRunMismatch",
  "OrganizationMismatch",
  "AmbiguousSource",
  "MaterializedFieldMissing",
  "UnsafeFanout",
  "UnsupportedAggregation",
  "UnsupportedFilter",
  "MissingFilterInput",
  "UnsupportedOperation",
  "DuckDbExecutionFailed",
  "ResourceLimitExceeded",
);
export type ExplorationUnavailableReason = typeof ExplorationUnavailableReason.Type;

/**
 * `_tag` selects the variant. `Unavailable` has a reason but no execution identity, so check the
 * tag before reading fields such as `organizationId`.
 */
export const ExplorationExecutionPlan = Schema.Union(
  MaterializedResult,
  DuckDb,
  Warehouse,
  Hybrid,
  Schema.TaggedStruct("Unavailable", { reason: ExplorationUnavailableReason }),
);
export type ExplorationExecutionPlan = typeof ExplorationExecutionPlan.Type;

/**
 * Reuses the same two schemas as the full plan, so a value of this type is also a valid
 * `ExplorationExecutionPlan`.
 */
export const WarehouseExecutionPlan = Schema.Union(Warehouse, Hybrid);
export type WarehouseExecutionPlan = typeof WarehouseExecutionPlan.Type;

export const ExplorationExecutionFailure = Schema.Literal(
  "ExecutionFailed",
  "ExecutionTimedOut",
  "ExecutionCanceledBySystem",
);
export type ExplorationExecutionFailure = typeof ExplorationExecutionFailure.Type;
