/**
 * The source of an exploration: the node run whose result is explored, the semantic model that
 * describes the result, and the reference by which the product identifies the source. Sources that
 * were stored without a reference get one when they are decoded.
 */
import { Schema } from "effect";
import { WarehouseDialect } from "./dataset-catalog.ts";
import { allDistinct, UniqueFieldIds } from "./exploration-model.ts";
import { list, NonEmptyText, optional } from "./fields.ts";

export const ExplorationSourceRevision = Schema.Union(
  Schema.TaggedStruct("NodeVersion", { nodeVersionId: NonEmptyText }),
  Schema.TaggedStruct("DatasetSnapshot", {
    datasetId: NonEmptyText,
    documentationSnapshotId: NonEmptyText,
  }),
);
export type ExplorationSourceRevision = typeof ExplorationSourceRevision.Type;

export const ExplorationSemanticModel = Schema.Union(
  Schema.TaggedStruct("Metric", {
    metricId: NonEmptyText,
    metricVersionId: NonEmptyText,
    sourceRevision: ExplorationSourceRevision,
  }),
  Schema.TaggedStruct("WarehouseQuery", {
    queryNodeId: NonEmptyText,
    queryNodeVersionId: NonEmptyText,
    analyticalDatabaseConfigId: NonEmptyText,
    dialect: WarehouseDialect,
    catalogSnapshotIds: list(NonEmptyText).pipe(
      Schema.minItems(1),
      Schema.filter((ids) => allDistinct(ids), {
        message: () => "query exploration catalog snapshots must be unique",
      }),
    ),
    sourceRevision: ExplorationSourceRevision,
  }),
);
export type ExplorationSemanticModel = typeof ExplorationSemanticModel.Type;

/** The warehouse query that produced the result: the query of a metric, or another query node. */
export const ExplorationWarehouseSource = Schema.Union(
  Schema.TaggedStruct("MetricWarehouseQuery", { sourceNodeVersionId: NonEmptyText }),
  Schema.TaggedStruct("NativeWarehouseQuery", { sourceNodeVersionId: NonEmptyText }),
);
export type ExplorationWarehouseSource = typeof ExplorationWarehouseSource.Type;

export const ExplorationSourceReference = Schema.Union(
  Schema.TaggedStruct("Visualization", {
    visualizationId: NonEmptyText,
    nodeRunId: optional(NonEmptyText),
  }),
  Schema.TaggedStruct("Metric", {
    metricId: NonEmptyText,
    metricVersionId: NonEmptyText,
    previewNodeId: NonEmptyText,
    previewNodeVersionId: NonEmptyText,
    previewNodeRunId: NonEmptyText,
  }),
  Schema.TaggedStruct("Dataset", { datasetId: NonEmptyText, datasetRevisionId: NonEmptyText }),
  Schema.TaggedStruct("WarehouseQuery", {
    nodeVersionId: NonEmptyText,
    nodeRunId: optional(NonEmptyText),
  }),
);
export type ExplorationSourceReference = typeof ExplorationSourceReference.Type;

export const ExplorationResultState = Schema.Union(
  Schema.TaggedStruct("Unavailable", {}),
  Schema.TaggedStruct("Complete", {
    nodeRunId: NonEmptyText,
    rowCount: Schema.NonNegativeInt,
    byteSize: Schema.NonNegativeInt,
    /** The fields that the stored result holds. */
    materializedFieldIds: optional(UniqueFieldIds),
  }),
  Schema.TaggedStruct("Partial", {
    nodeRunId: NonEmptyText,
    loadedRowCount: Schema.NonNegativeInt,
  }),
);
export type ExplorationResultState = typeof ExplorationResultState.Type;

const CanonicalSource = Schema.Struct({
  organizationId: NonEmptyText,
  nodeId: NonEmptyText,
  nodeVersionId: NonEmptyText,
  semanticModel: optional(ExplorationSemanticModel),
  warehouseSource: optional(ExplorationWarehouseSource),
  result: ExplorationResultState,
  sourceReference: ExplorationSourceReference,
  visualizationId: optional(NonEmptyText),
}).pipe(
  Schema.filter(
    ({ result, ...source }) => {
      if (result._tag !== "Unavailable") {
        return sourceReferenceMatches({ ...source, nodeRunId: result.nodeRunId });
      }
      const { sourceReference, visualizationId } = source;
      return (
        sourceReference._tag === "Visualization" &&
        sourceReference.nodeRunId === undefined &&
        isAbsentOr(visualizationId, sourceReference.visualizationId)
      );
    },
    {
      message: () =>
        "the canonical exploration source reference must match its semantic and execution evidence",
    },
  ),
  Schema.filter(
    ({ result, semanticModel }) =>
      result._tag !== "Complete" ||
      semanticModel?._tag !== "WarehouseQuery" ||
      result.materializedFieldIds !== undefined,
    {
      message: () =>
        "a complete warehouse-query source must declare its materialized-field boundary",
    },
  ),
);

/** A stored source, with or without a reference. */
const EitherForm: Schema.Schema<typeof CanonicalSource.Encoded> = Schema.Any;

export const ExplorationSource = Schema.transform(EitherForm, CanonicalSource, {
  strict: true,
  decode: withSourceReference,
  encode: (source) => source,
});
export type ExplorationSource = typeof ExplorationSource.Type;

/** Whether a source's reference agrees with the rest of the source. */
export function sourceReferenceMatches(input: {
  readonly sourceReference: ExplorationSourceReference;
  readonly visualizationId?: string | undefined;
  readonly nodeId: string;
  readonly nodeVersionId: string;
  readonly nodeRunId: string;
  readonly semanticModel?: ExplorationSemanticModel | undefined;
  readonly allowDataset?: boolean | undefined;
}): boolean {
  const { sourceReference: reference, semanticModel: model } = input;
  switch (reference._tag) {
    case "Visualization":
      return (
        isAbsentOr(input.visualizationId, reference.visualizationId) &&
        isAbsentOr(reference.nodeRunId, input.nodeRunId)
      );
    case "Metric":
      return (
        model?._tag === "Metric" &&
        model.metricId === reference.metricId &&
        model.metricVersionId === reference.metricVersionId &&
        reference.previewNodeId === input.nodeId &&
        reference.previewNodeVersionId === input.nodeVersionId &&
        reference.previewNodeRunId === input.nodeRunId
      );
    case "Dataset":
      return input.allowDataset === true && model === undefined;
    case "WarehouseQuery":
      return (
        model?._tag === "WarehouseQuery" &&
        reference.nodeVersionId === input.nodeVersionId &&
        isAbsentOr(reference.nodeRunId, input.nodeRunId)
      );
  }
}

/** Builds the reference of a source that was stored without one. */
export function explorationSourceReferenceFor(input: {
  readonly visualizationId: string;
  readonly nodeId: string;
  readonly nodeVersionId: string;
  readonly nodeRunId: string;
  readonly semanticModel?: ExplorationSemanticModel | undefined;
}): ExplorationSourceReference {
  const { visualizationId, nodeId, nodeVersionId, nodeRunId, semanticModel } = input;
  // An exploration that has a run but no visualization is stored with this visualization id.
  const isExecution = visualizationId === `execution:${nodeRunId}`;
  if (isExecution && semanticModel?._tag === "Metric") {
    return {
      _tag: "Metric",
      metricId: semanticModel.metricId,
      metricVersionId: semanticModel.metricVersionId,
      previewNodeId: nodeId,
      previewNodeVersionId: nodeVersionId,
      previewNodeRunId: nodeRunId,
    };
  }
  return isExecution && semanticModel?._tag === "WarehouseQuery"
    ? { _tag: "WarehouseQuery", nodeVersionId, nodeRunId }
    : { _tag: "Visualization", visualizationId, nodeRunId };
}

/**
 * Adds the reference to a source that was stored without one. Runs before validation, so the value
 * may be invalid. If it lacks the fields that are needed here, it is returned unchanged, and the
 * schema then reports what is wrong.
 */
function withSourceReference(
  stored: typeof CanonicalSource.Encoded,
): typeof CanonicalSource.Encoded {
  const { sourceReference, visualizationId, result } = (stored ?? {}) as Partial<typeof stored>;
  if (sourceReference !== undefined || visualizationId === undefined || !result) return stored;
  return {
    ...stored,
    sourceReference:
      result._tag === "Unavailable"
        ? ({ _tag: "Visualization", visualizationId } as const)
        : explorationSourceReferenceFor({
            ...stored,
            visualizationId,
            nodeRunId: result.nodeRunId,
          }),
  };
}

function isAbsentOr(value: string | undefined, expected: string): boolean {
  return value === undefined || value === expected;
}
