/**
 * The operations on datasets and metrics: managed datasets with their refreshes and SQL bindings,
 * and the metadata and documentation of all datasets.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentRpcError } from "../errors.ts";
import { SqlValidationMetadata, SqlValidationMetadataRequest } from "../records/dataset-catalog.ts";
import {
  DocumentationApplyOperation,
  DocumentationApplyResult,
  DocumentationOperationId,
} from "../records/dataset-documentation.ts";
import {
  AgentId,
  AnyJson,
  boundedText,
  list,
  mapOf,
  NonEmptyText,
  nullable,
  optional,
  PositiveInt,
} from "../records/fields.ts";
import {
  DatasetSourceContext,
  ManagedDatasetFreshness,
  ManagedDatasetLookup,
  ManagedSqlAddress,
  ManagedSqlRuntimeCapability,
} from "../records/managed-datasets.ts";
import { ColumnValueType } from "../records/node-runs.ts";

export const DatasetPageCursor = boundedText(1, 512).pipe(Schema.pattern(/^[A-Za-z0-9_-]*$/));
export type DatasetPageCursor = typeof DatasetPageCursor.Type;

/** The fields of a request for one page. Each operation adds the field that names the database. */
export const DatasetPageRequest = Schema.Struct({
  nameContains: optional(boundedText(1, 200)),
  cursor: optional(DatasetPageCursor),
  pageSize: optional(Schema.Int.pipe(Schema.between(1, 100))),
});
export type DatasetPageRequest = typeof DatasetPageRequest.Type;

export const DatasetSummaryPage = Schema.Struct({
  items: list(
    Schema.Struct({
      id: Schema.UUID,
      name: Schema.String,
      databaseId: Schema.UUID,
      description: Schema.String,
    }),
  ),
  nextCursor: nullable(DatasetPageCursor),
});
export type DatasetSummaryPage = typeof DatasetSummaryPage.Type;

export const DatasetDocumentationSummaryPage = Schema.Struct({
  items: list(
    Schema.Struct({
      id: Schema.UUID,
      name: Schema.String,
      description: Schema.String,
      columnCount: Schema.NonNegativeInt,
    }),
  ),
  nextCursor: nullable(DatasetPageCursor),
});
export type DatasetDocumentationSummaryPage = typeof DatasetDocumentationSummaryPage.Type;

export const DatasetIdentifier = Schema.Struct({ id: Schema.UUID, name: Schema.String });
export type DatasetIdentifier = typeof DatasetIdentifier.Type;

export const McpToolColumn = Schema.Struct({
  name: NonEmptyText,
  path: NonEmptyText,
  type: optional(ColumnValueType),
});
export type McpToolColumn = typeof McpToolColumn.Type;

export const MetricSource = Schema.Struct({
  type: Schema.Literal("query_node"),
  nodeId: Schema.String,
});
export type MetricSource = typeof MetricSource.Type;

const definedDataset = Schema.Struct({
  managedDatasetId: Schema.String,
  datasetId: Schema.String,
  definitionNodeId: Schema.String,
  definitionNodeVersionId: Schema.String,
  status: Schema.Literal("draft", "active", "paused", "failed"),
});
const datasetName = boundedText(1, 500);
const freshnessWaitMs = optional(Schema.Int.pipe(Schema.between(0, 1_000)));

export const AgentDatasetRpcGroup = RpcGroup.make(
  Rpc.make("PromoteNodeToManagedDataset", {
    payload: {
      nodeId: Schema.UUID,
      name: optional(Schema.String),
      description: optional(Schema.String),
    },
    success: Schema.Struct({
      managedDatasetId: Schema.String,
      datasetId: Schema.String,
      materializationId: Schema.String,
      materializationVersion: Schema.JsonNumber,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("CreateMcpToolManagedDataset", {
    payload: {
      connectionId: Schema.String,
      toolName: Schema.String,
      arguments: mapOf(AnyJson),
      columns: optional(list(McpToolColumn)),
      name: optional(Schema.String),
      description: optional(Schema.String),
    },
    success: definedDataset,
    error: AgentRpcError,
  }),
  Rpc.make("DefineWarehouseSqlManagedDataset", {
    payload: {
      sql: Schema.String,
      analyticalDatabaseConfigId: Schema.UUID,
      name: Schema.String,
      description: optional(Schema.String),
      refresh: optional(Schema.Boolean),
    },
    success: definedDataset,
    error: AgentRpcError,
  }),
  Rpc.make("ListDatasetSummaries", {
    payload: { analyticalDatabaseConfigId: Schema.UUID, ...DatasetPageRequest.fields },
    success: DatasetSummaryPage,
    error: AgentRpcError,
  }),
  Rpc.make("ListDatasetDocumentationSummaries", {
    payload: { analyticalDatabaseConfigId: Schema.UUID, ...DatasetPageRequest.fields },
    success: DatasetDocumentationSummaryPage,
    error: AgentRpcError,
  }),
  Rpc.make("ResolveDatasetIdentifier", {
    payload: { analyticalDatabaseConfigId: Schema.UUID, identifier: datasetName },
    success: nullable(DatasetIdentifier),
    error: AgentRpcError,
  }),
  Rpc.make("GetDatasetDocumentation", {
    payload: { analyticalDatabaseConfigId: Schema.UUID, identifier: datasetName },
    success: AnyJson,
    error: AgentRpcError,
  }),
  Rpc.make("GetSqlValidationMetadata", {
    payload: SqlValidationMetadataRequest,
    success: SqlValidationMetadata,
    error: AgentRpcError,
  }),
  Rpc.make("GetDatasetMetadata", {
    payload: {
      analyticalDatabaseConfigId: Schema.UUID,
      identifiers: list(datasetName).pipe(Schema.maxItems(100)),
    },
    success: mapOf(
      Schema.Struct({
        id: Schema.String,
        name: Schema.String,
        databaseId: Schema.String,
        description: optional(Schema.String),
        columnSchema: list(
          Schema.Struct({
            name: Schema.String,
            type: Schema.String,
            description: optional(Schema.String),
          }),
        ),
      }),
    ),
    error: AgentRpcError,
  }),
  Rpc.make("GetManagedDatasetQueryCatalog", {
    payload: { runtimeCapabilities: optional(list(ManagedSqlRuntimeCapability)) },
    success: list(
      Schema.Struct({
        id: Schema.UUID,
        name: Schema.String,
        sqlAddress: optional(ManagedSqlAddress),
      }),
    ),
    error: AgentRpcError,
  }),
  Rpc.make("ResolveManagedDatasetSqlBindings", {
    payload: {
      runtimeCapability: ManagedSqlRuntimeCapability,
      lookups: list(ManagedDatasetLookup).pipe(Schema.maxItems(100)),
      requestFreshness: optional(Schema.Boolean),
      waitForFreshnessMs: freshnessWaitMs,
    },
    success: list(
      Schema.Struct({
        datasetId: Schema.UUID,
        datasetName: Schema.String,
        columnSchema: list(Schema.Struct({ name: Schema.String, type: Schema.String })),
        managedDatasetId: Schema.UUID,
        address: ManagedSqlAddress,
        snapshot: Schema.Struct({
          id: Schema.UUID,
          version: PositiveInt,
          nodeRunId: Schema.UUID,
          rowCount: Schema.NonNegativeInt,
          byteSize: optional(Schema.NonNegativeInt),
          schemaHash: optional(Schema.String),
        }),
        freshness: optional(ManagedDatasetFreshness),
      }),
    ),
    error: AgentRpcError,
  }),
  Rpc.make("RequestManagedDatasetRefresh", {
    payload: { lookup: ManagedDatasetLookup },
    success: ManagedDatasetFreshness,
    error: AgentRpcError,
  }),
  Rpc.make("GetWarehouseDatasetTagAccess", {
    payload: { datasetIds: list(Schema.UUID) },
    success: list(Schema.UUID),
    error: AgentRpcError,
  }),
  Rpc.make("GetDatasetSqlDefinition", {
    payload: { datasetId: Schema.UUID, materialized: optional(Schema.Boolean) },
    success: nullable(
      Schema.Struct({
        definitionNodeVersionId: Schema.UUID,
        sql: Schema.String,
        sqlHash: Schema.String,
        materializationId: optional(Schema.UUID),
        nodeRunId: optional(Schema.UUID),
        materializedAt: optional(Schema.String),
      }),
    ),
    error: AgentRpcError,
  }),
  Rpc.make("GetDatasetSourceContext", {
    payload: {
      datasetIds: list(Schema.String),
      requestFreshness: optional(Schema.Boolean),
      waitForFreshnessMs: freshnessWaitMs,
      filter: optional(
        Schema.Struct({ connectorId: Schema.String, runner: Schema.Literal("server", "desktop") }),
      ),
    },
    success: list(DatasetSourceContext),
    error: AgentRpcError,
  }),
  Rpc.make("ApplyDatasetDocumentation", {
    payload: {
      operationId: optional(DocumentationOperationId),
      datasetId: Schema.String,
      datasetName: optional(Schema.String),
      databaseConfigId: optional(Schema.String),
      changes: AnyJson,
      explanation: Schema.String,
      agentId: optional(AgentId),
    },
    success: DocumentationApplyResult,
    error: AgentRpcError,
  }),
  Rpc.make("GetDocumentationApplyOperation", {
    payload: { operationId: DocumentationOperationId },
    success: nullable(DocumentationApplyOperation),
    error: AgentRpcError,
  }),
  Rpc.make("CreateMetricV2FromNode", {
    payload: {
      name: Schema.String,
      description: optional(Schema.String),
      source: MetricSource,
      entityColumn: nullable(Schema.String),
      timeColumn: Schema.String,
      valueColumn: nullable(Schema.String),
      denominatorColumn: optional(nullable(Schema.String)),
      denominatorAggregation: optional(Schema.String),
      aggregation: Schema.String,
      dimensions: list(Schema.String),
      yAxisFormat: optional(Schema.String),
    },
    success: Schema.Struct({ metricId: Schema.String, versionId: Schema.String, config: AnyJson }),
    error: AgentRpcError,
  }),
  Rpc.make("CreateMetricV2FromDataset", {
    payload: {
      name: Schema.String,
      description: optional(Schema.String),
      config: AnyJson,
      expectedAnalyticalDatabaseConfigId: Schema.String,
      flowId: optional(Schema.String),
    },
    success: Schema.Struct({
      status: Schema.Literal("executing"),
      nodeRunId: Schema.String,
      previewNodeId: Schema.String,
      previewNodeVersionId: Schema.String,
      intermediateState: mapOf(AnyJson),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("UpdateMetricV2", {
    payload: {
      metricId: Schema.String,
      name: optional(Schema.String),
      description: optional(Schema.String),
      config: optional(AnyJson),
      targetNodeId: optional(Schema.String),
      targetTimeColumn: optional(Schema.String),
      targetValueColumn: optional(Schema.String),
      yAxisFormat: optional(Schema.String),
    },
    success: Schema.Struct({ metricId: Schema.String, versionId: Schema.String, config: AnyJson }),
    error: AgentRpcError,
  }),
  Rpc.make("CreateMetricProposalReview", {
    payload: {
      metricId: Schema.String,
      expectedAnalyticalDatabaseConfigId: Schema.String,
      previewNodeId: Schema.String,
      previewNodeVersionId: Schema.String,
      currentSql: Schema.String,
      proposedSql: Schema.String,
      confidence: Schema.JsonNumber.pipe(Schema.between(0, 1)),
      rationale: Schema.String,
      failureError: Schema.String,
      dueAt: optional(nullable(Schema.String)),
    },
    success: Schema.Struct({ workItemId: Schema.String, assigneeUserId: nullable(Schema.String) }),
    error: AgentRpcError,
  }),
  Rpc.make("GetMetricV2", {
    payload: { metricId: Schema.String },
    success: Schema.Struct({
      id: Schema.String,
      name: Schema.String,
      description: optional(Schema.String),
      config: AnyJson,
      versionId: Schema.String,
      createdAt: Schema.String,
      updatedAt: Schema.String,
    }),
    error: AgentRpcError,
  }),
);
