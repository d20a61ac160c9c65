/**
 * The operations that build and run the analysis graph: nodes with versions, runs and results,
 * visualizations, and the publication of model nodes.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentCallError, AgentRpcError } from "../errors.ts";
import {
  AgentNodeType,
  DataRequirements,
  NodeExecutionContext,
  NodeSummary,
  NodeVersion,
  ReportItem,
  VersionState,
  Visualization,
  VisualizationDataBinding,
  VisualizationVersion,
} from "../records/analysis-graph.ts";
import { AnyJson, list, mapOf, nullable, optional } from "../records/fields.ts";
import { NodeResultField, NodeRunStatus, NodeRunTabularSchema } from "../records/node-runs.ts";

/** A context item from which a new node version was made. */
export const NodeCreationContextItem = Schema.Struct({
  id: Schema.String,
  type: Schema.Literal("dataset", "metric", "query", "report", "file", "project"),
  title: Schema.String,
  description: optional(Schema.String),
});
/**
 * The item type accepted as `creationContext` by `CreateNodeWithVersion` and `CreateNodeVersion`.
 * `AddNodeVersionContextLinks` spells out its own, narrower item: it has no description and does
 * not accept "project". An item of type "project" therefore decodes when a version is created but
 * is rejected when it is linked afterwards, so the two lists of literals must be compared whenever
 * one of them changes.
 */
export type NodeCreationContextItem = typeof NodeCreationContextItem.Type;

/** A published version of a model node. */
export const ModelPublication = Schema.Struct({
  id: Schema.UUID,
  modelNodeId: Schema.UUID,
  modelNodeVersionId: Schema.UUID,
  analyticalDatabaseConfigId: Schema.UUID,
  compiledPlanHash: Schema.String,
  dependencyManifestHash: Schema.String,
  observedContract: Schema.Struct({
    columns: list(Schema.Struct({ name: Schema.String, type: Schema.String })),
  }),
  validationRunId: Schema.UUID,
  publishedAt: Schema.String,
  publishedBy: Schema.String,
  dependencies: list(
    Schema.Struct({
      dependencyOrdinal: Schema.JsonNumber,
      publicationId: Schema.UUID,
      modelNodeId: Schema.UUID,
      modelNodeVersionId: Schema.UUID,
    }),
  ),
});
/**
 * Publishing works with three different ids: the node, its version, and the publication itself.
 * `GetModelPublications` gives `currentPublicationId`, which the caller passes back as
 * `expectedCurrentPublicationId`, stating which publication it believes is current.
 * `PublishModelVersion` accepts null there, matching the null that the read can return;
 * `RollbackModelPublication` requires a UUID, so it cannot be called with that null. Rollback
 * names its target by publication id, not by version id. Dependencies likewise carry a
 * `publicationId` beside the node and version, so they point at a certain publication and not just
 * at a model.
 */
export type ModelPublication = typeof ModelPublication.Type;

/**
 * Pairs a node with one version, so that a caller gets both from one call. It is the result of
 * `CreateNodeWithVersion`, `ImportNode` and `GetNodeWithVersion`, and the list item of
 * `GetNodesWithVersions`. The list form takes node ids alone, so a caller that needs a particular
 * version must use the single form with `versionId`. The schema does not promise that the list has
 * the length or order of the request; match its items by the id of the node.
 */
const nodeWithVersion = Schema.Struct({ node: NodeSummary, version: NodeVersion });

/**
 * `CreateNodeRun` returns the run id as bare text, and `UpdateNodeRun` takes it back as a UUID
 * with a final status of "succeeded" or "failed". `GetNodeCacheUploadUrl` gives the address to
 * upload to, and `CommitNodeCacheUpload` then states format, size and fields. `ExecuteNode` and
 * `PreviewModelNode` answer with a status that may not be final, so read it before using
 * `rowCount`. The preview checks its bounds, both ends included: a `previewLimit` of 1 or 1000
 * passes, while 0, 1001 and 2.5 fail. `GetNodeResultUrls` differs from the rest in using
 * `AgentCallError`.
 */
export const AgentNodeRpcGroup = RpcGroup.make(
  Rpc.make("GetNodeCacheUploadUrl", {
    payload: { nodeRunId: optional(Schema.UUID) },
    success: Schema.Struct({ parquetUploadUrl: Schema.String }),
    error: AgentRpcError,
  }),
  Rpc.make("CommitNodeCacheUpload", {
    payload: {
      nodeRunId: optional(Schema.UUID),
      format: Schema.Literal("parquet"),
      rowCount: Schema.JsonNumber,
      byteSize: Schema.JsonNumber,
      fields: list(NodeResultField),
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("CreateOrUpdateNode", {
    payload: {
      type: AgentNodeType,
      name: Schema.String,
      description: optional(Schema.String),
      nodeId: optional(Schema.UUID),
      flowId: optional(Schema.String),
      sourceNodeId: optional(Schema.UUID),
      forceAdmin: optional(Schema.Boolean),
    },
    success: NodeSummary,
    error: AgentRpcError,
  }),
  Rpc.make("CreateNodeWithVersion", {
    payload: {
      type: AgentNodeType,
      name: Schema.String,
      description: optional(Schema.String),
      flowId: optional(Schema.String),
      sourceNodeId: optional(Schema.UUID),
      spec: AnyJson,
      paramSchema: optional(AnyJson),
      outputContract: optional(AnyJson),
      state: optional(VersionState),
      creationContext: optional(list(NodeCreationContextItem)),
      isEphemeral: optional(Schema.Boolean),
    },
    success: nodeWithVersion,
    error: AgentRpcError,
  }),
  Rpc.make("PromoteNode", {
    payload: {
      nodeId: Schema.UUID,
      name: optional(Schema.String),
      description: optional(Schema.String),
      flowId: optional(Schema.String),
    },
    success: NodeSummary,
    error: AgentRpcError,
  }),
  Rpc.make("ArchiveNode", {
    payload: {
      nodeId: Schema.UUID,
      cascade: optional(Schema.Boolean),
      dryRun: optional(Schema.Boolean),
    },
    success: Schema.Struct({
      nodeId: Schema.UUID,
      archived: Schema.Boolean,
      dryRun: Schema.Boolean,
      impact: Schema.Struct({
        nodeIds: list(Schema.UUID),
        visualizationIds: list(Schema.UUID),
        reportIds: list(Schema.UUID),
      }),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("ImportNode", {
    payload: {
      sourceNodeId: Schema.UUID,
      targetFlowId: Schema.String,
      name: optional(Schema.String),
      description: optional(Schema.String),
    },
    success: nodeWithVersion,
    error: AgentRpcError,
  }),
  Rpc.make("CreateNodeVersion", {
    payload: {
      nodeId: Schema.UUID,
      spec: AnyJson,
      paramSchema: optional(AnyJson),
      outputContract: optional(AnyJson),
      state: optional(VersionState),
      forceAdmin: optional(Schema.Boolean),
      creationContext: optional(list(NodeCreationContextItem)),
    },
    success: NodeVersion,
    error: AgentRpcError,
  }),
  Rpc.make("CreateOrUpdateVisualization", {
    payload: {
      name: Schema.String,
      description: optional(Schema.String),
      visualizationId: optional(Schema.UUID),
    },
    success: Visualization,
    error: AgentRpcError,
  }),
  Rpc.make("CreateVisualizationVersion", {
    payload: {
      visualizationId: Schema.UUID,
      vizSpec: AnyJson,
      dataBindings: list(VisualizationDataBinding),
      requirements: optional(DataRequirements),
      state: optional(VersionState),
      awaitRender: optional(Schema.Boolean),
    },
    success: VisualizationVersion,
    error: AgentRpcError,
  }),
  Rpc.make("LinkVisualizationToReport", {
    payload: {
      reportVersionId: Schema.UUID,
      visualizationId: Schema.UUID,
      vizVersionId: optional(Schema.String),
      layout: optional(AnyJson),
    },
    success: Schema.Struct({
      ...ReportItem.fields,
      reportId: optional(Schema.String),
      versionNumber: optional(Schema.JsonNumber),
      inserted: optional(Schema.Boolean),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("CreateNodeRun", {
    payload: {
      nodeId: Schema.UUID,
      versionId: Schema.UUID,
      signature: Schema.String,
      engine: Schema.Literal("duckdb", "warehouse", "python", "external"),
      resolvedInputs: optional(list(AnyJson)),
      parameterValues: optional(mapOf(AnyJson)),
    },
    success: Schema.String,
    error: AgentRpcError,
  }),
  Rpc.make("GetNodeResultIdentities", {
    payload: {
      nodes: list(Schema.Struct({ nodeId: Schema.UUID, versionId: Schema.UUID })),
      parameterValues: optional(mapOf(AnyJson)),
    },
    success: Schema.Struct({
      identities: list(
        Schema.Struct({
          nodeId: Schema.String,
          cacheKey: Schema.String,
          dependencyVersion: nullable(Schema.String),
        }),
      ),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("UpdateNodeRun", {
    payload: {
      nodeRunId: Schema.UUID,
      status: Schema.Literal("succeeded", "failed"),
      error: optional(Schema.String),
      rowCount: optional(Schema.JsonNumber),
      queryDurationMs: optional(Schema.JsonNumber),
      cacheKey: optional(Schema.String),
      upstreamNodeRunIds: optional(mapOf(Schema.String)),
      sourceFingerprint: optional(
        Schema.Struct({
          keyParts: list(Schema.String),
          strength: Schema.Literal("strong", "weak", "ttl", "none"),
          observedAt: Schema.String,
          expiresAt: optional(Schema.String),
          diagnostics: optional(mapOf(AnyJson)),
        }),
      ),
      dcpMetadata: optional(
        Schema.Struct({
          normalizedInput: AnyJson,
          renderedContent: Schema.String,
          schema: NodeRunTabularSchema,
        }),
      ),
      externalSourceExecution: optional(
        Schema.Struct({ executionDiagnostics: optional(mapOf(AnyJson)) }),
      ),
      sourceCoverageSourceRunId: optional(Schema.UUID),
      fields: optional(list(NodeResultField)),
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("ExecuteNode", {
    payload: {
      nodeId: Schema.UUID,
      versionId: Schema.UUID,
      parameterValues: optional(mapOf(AnyJson)),
      forceRefresh: optional(Schema.Boolean),
      waitMs: optional(Schema.JsonNumber),
    },
    success: Schema.Struct({
      nodeRunId: Schema.String,
      status: NodeRunStatus,
      error: optional(Schema.String),
      rowCount: Schema.JsonNumber,
      effectiveWaitedMs: Schema.JsonNumber,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("PreviewModelNode", {
    payload: {
      nodeId: Schema.UUID,
      versionId: Schema.UUID,
      previewLimit: optional(Schema.Int.pipe(Schema.between(1, 1_000))),
      forceRefresh: optional(Schema.Boolean),
      waitMs: optional(Schema.Int.pipe(Schema.between(0, 60_000))),
    },
    success: Schema.Struct({
      nodeId: Schema.UUID,
      versionId: Schema.UUID,
      nodeRunId: Schema.UUID,
      status: NodeRunStatus,
      error: optional(Schema.String),
      rowCount: Schema.JsonNumber,
      previewLimit: Schema.JsonNumber,
      compiledPlanHash: Schema.String,
      effectiveWaitedMs: Schema.JsonNumber,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetModelPublications", {
    payload: { nodeId: Schema.UUID, limit: optional(Schema.Int.pipe(Schema.between(1, 200))) },
    success: Schema.Struct({
      currentPublicationId: nullable(Schema.UUID),
      publications: list(ModelPublication),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("PublishModelVersion", {
    payload: {
      nodeId: Schema.UUID,
      versionId: Schema.UUID,
      validationRunId: Schema.UUID,
      expectedCurrentPublicationId: nullable(Schema.UUID),
    },
    success: Schema.Struct({
      outcome: Schema.Literal("published", "duplicate"),
      pointerAdvanced: Schema.Boolean,
      publication: ModelPublication,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("RollbackModelPublication", {
    payload: {
      nodeId: Schema.UUID,
      targetPublicationId: Schema.UUID,
      expectedCurrentPublicationId: Schema.UUID,
    },
    success: Schema.Struct({
      outcome: Schema.Literal("rolled_back", "unchanged"),
      publication: ModelPublication,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetNodeWithVersion", {
    payload: { nodeId: Schema.UUID, versionId: optional(Schema.UUID) },
    success: nodeWithVersion,
    error: AgentRpcError,
  }),
  Rpc.make("GetNodesWithVersions", {
    payload: { nodeIds: list(Schema.UUID) },
    success: list(nodeWithVersion),
    error: AgentRpcError,
  }),
  Rpc.make("GetNodeExecutionContext", {
    payload: {
      nodeId: Schema.UUID,
      versionId: optional(Schema.UUID),
      includeUpstreamCacheKeys: optional(Schema.Boolean),
    },
    success: NodeExecutionContext,
    error: AgentRpcError,
  }),
  Rpc.make("GetLatestSuccessfulNodeRun", {
    payload: { nodeId: Schema.UUID },
    success: Schema.Struct({
      id: Schema.String,
      versionId: Schema.String,
      storageUri: optional(Schema.String),
      format: optional(Schema.String),
      rowCount: optional(Schema.JsonNumber),
      createdAt: Schema.String,
    }),
    error: AgentRpcError,
  }),
  Rpc.make("AddNodeVersionContextLinks", {
    payload: {
      nodeVersionId: Schema.UUID,
      contextItems: list(
        Schema.Struct({
          id: Schema.String,
          type: Schema.Literal("dataset", "metric", "query", "report", "file"),
          title: Schema.String,
        }),
      ),
    },
    success: Schema.Boolean,
    error: AgentRpcError,
  }),
  Rpc.make("GetNodeResultUrls", {
    payload: { nodeIds: list(Schema.UUID) },
    success: Schema.Struct({
      results: list(
        Schema.Struct({
          nodeId: Schema.String,
          outputTableName: Schema.String,
          presignedUrl: Schema.String,
          rowCount: Schema.JsonNumber,
          engine: Schema.String,
        }),
      ),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetNodeRunResultUrlByRunId", {
    payload: { nodeRunId: Schema.UUID },
    success: Schema.Struct({
      nodeRunId: Schema.UUID,
      presignedUrl: Schema.String,
      rowCount: Schema.JsonNumber,
      format: nullable(Schema.String),
      storageUri: Schema.String,
      fields: optional(list(NodeResultField)),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("GetNodeRunResultUrl", {
    payload: { nodeId: Schema.UUID },
    success: Schema.Struct({
      nodeRunId: Schema.String,
      presignedUrl: Schema.String,
      rowCount: Schema.JsonNumber,
      format: nullable(Schema.String),
      createdAt: Schema.String,
      storageUri: Schema.String,
      fields: optional(list(NodeResultField)),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("CancelNodeRun", {
    payload: { nodeRunId: Schema.UUID },
    success: Schema.Struct({
      nodeRunId: Schema.String,
      status: Schema.Literal("canceling", "canceled", "succeeded", "failed", "skipped"),
      message: optional(Schema.String),
    }),
    error: AgentRpcError,
  }),
);
