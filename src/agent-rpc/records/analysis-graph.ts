/**
 * The graph that an agent builds in the cloud: nodes with their versions, visualizations bound to
 * the nodes' results, and the reports and artifacts that show them.
 */
import { Schema } from "effect";
import { AnyJson, list, mapOf, nullable, optional } from "./fields.ts";

/** The state of a version, or of a whole report, artifact or document. */
export const VersionState = Schema.Literal("draft", "published", "archived");
export type VersionState = typeof VersionState.Type;

export const NodeSummary = Schema.Struct({
  id: Schema.String,
  flowId: optional(Schema.String),
  type: Schema.Literal(
    "source",
    "sql",
    "transform",
    "parameter",
    "notion",
    "warehouse_query",
    "local_query",
    "external_source",
    "managed_dataset_source",
    "model",
  ),
  name: Schema.String,
  description: optional(Schema.String),
});
export type NodeSummary = typeof NodeSummary.Type;

/** The types of nodes that an agent may create. */
export const AgentNodeType = Schema.Literal(
  "warehouse_query",
  "local_query",
  "transform",
  "parameter",
  "external_source",
  "managed_dataset_source",
  "model",
);
export type AgentNodeType = typeof AgentNodeType.Type;

/** A version never changes; `spec` is the node's definition, whose form depends on the type. */
export const NodeVersion = Schema.Struct({
  id: Schema.String,
  nodeId: Schema.String,
  versionOrdinal: Schema.JsonNumber,
  state: VersionState,
  spec: AnyJson,
  paramSchema: optional(AnyJson),
  outputContract: optional(AnyJson),
  contentHash: Schema.String,
});
export type NodeVersion = typeof NodeVersion.Type;

export const NodeExecutionContext = Schema.Struct({
  node: NodeSummary,
  version: NodeVersion,
  upstreams: list(Schema.Struct({ node: NodeSummary, version: NodeVersion })),
  upstreamCacheKeys: optional(list(Schema.String)),
});
export type NodeExecutionContext = typeof NodeExecutionContext.Type;

export const Visualization = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  description: optional(Schema.String),
});
export type Visualization = typeof Visualization.Type;

/** The columns that a visualization needs from its data. */
export const DataRequirements = Schema.Struct({
  needsColumns: optional(
    list(Schema.Struct({ name: Schema.String, type: optional(Schema.String) })),
  ),
});
export type DataRequirements = typeof DataRequirements.Type;

/** Binds a visualization version to the output of a node, or to the output of one run. */
export const VisualizationDataBinding = Schema.Struct({
  role: Schema.Literal("data"),
  nodeId: Schema.UUID,
  nodeRunId: optional(Schema.UUID),
  requirements: optional(DataRequirements),
  paramMapping: optional(mapOf(Schema.String)),
});
export type VisualizationDataBinding = typeof VisualizationDataBinding.Type;

export const ChartDiagnostic = Schema.Struct({
  code: Schema.String,
  severity: Schema.Literal("info", "warning"),
  message: Schema.String,
  counts: Schema.Struct({ shown: Schema.JsonNumber, total: Schema.JsonNumber }),
});
export type ChartDiagnostic = typeof ChartDiagnostic.Type;

/** How a chart was rendered from its data. */
export const ChartRenderSummary = Schema.Struct({
  rowCount: Schema.JsonNumber,
  dataReduction: nullable(
    Schema.Struct({ originalRowCount: Schema.JsonNumber, renderedRowCount: Schema.JsonNumber }),
  ),
  diagnostics: list(ChartDiagnostic),
});
export type ChartRenderSummary = typeof ChartRenderSummary.Type;

export const VisualizationVersion = Schema.Struct({
  id: Schema.String,
  visualizationId: Schema.String,
  versionOrdinal: Schema.JsonNumber,
  state: VersionState,
  vizSpec: AnyJson,
  dataBindings: list(VisualizationDataBinding),
  requirements: optional(DataRequirements),
  contentHash: Schema.String,
  pngPresignedUrl: optional(Schema.String),
  renderError: optional(Schema.String),
  nodeRunId: optional(Schema.String),
  chart: optional(ChartRenderSummary),
});
export type VisualizationVersion = typeof VisualizationVersion.Type;

/** A visualization placed in a report version. */
export const ReportItem = Schema.Struct({
  id: Schema.String,
  reportVersionId: Schema.String,
  visualizationId: Schema.String,
  vizVersionId: optional(Schema.String),
  layout: optional(AnyJson),
});
export type ReportItem = typeof ReportItem.Type;

export const AgentNodeSummary = Schema.Struct({
  nodeId: Schema.String,
  nodeVersionId: Schema.String,
  type: Schema.String,
  name: Schema.String,
  description: optional(Schema.String),
  spec: optional(AnyJson),
  createdAt: Schema.String,
});
export type AgentNodeSummary = typeof AgentNodeSummary.Type;

export const AgentVisualizationSummary = Schema.Struct({
  visualizationId: Schema.String,
  visualizationVersionId: Schema.String,
  name: Schema.String,
  description: optional(Schema.String),
  type: Schema.String,
  vizSpec: optional(AnyJson),
  dataBindings: list(VisualizationDataBinding),
  createdAt: Schema.String,
  renderPresignedUrl: optional(Schema.String),
});
export type AgentVisualizationSummary = typeof AgentVisualizationSummary.Type;

/** The graph of a flow, or of an agent's work. */
export const DagSnapshot = Schema.Struct({
  nodes: list(AgentNodeSummary),
  visualizations: list(AgentVisualizationSummary),
});
export type DagSnapshot = typeof DagSnapshot.Type;

export const ReportSnapshot = Schema.Struct({
  reportId: Schema.String,
  versionId: Schema.String,
  title: Schema.String,
  description: nullable(Schema.String),
  content: Schema.String,
  role: Schema.String,
});
export type ReportSnapshot = typeof ReportSnapshot.Type;

export const ArtifactSnapshot = Schema.Struct({
  artifactId: Schema.String,
  versionId: Schema.String,
  title: Schema.String,
  description: nullable(Schema.String),
  code: Schema.String,
  parameters: optional(AnyJson),
  visualizations: list(
    Schema.Struct({ visualizationId: Schema.String, alias: nullable(Schema.String) }),
  ),
  role: Schema.String,
});
export type ArtifactSnapshot = typeof ArtifactSnapshot.Type;

/** A stored result of a node that a visualization or a document shows. */
export const SavedResult = Schema.Struct({
  nodeId: Schema.String,
  selection: Schema.Literal("pinned", "latest_saved", "snapshot"),
  status: Schema.Literal("available", "unavailable"),
  nodeRunId: optional(Schema.String),
  createdAt: optional(Schema.String),
  rowCount: optional(nullable(Schema.JsonNumber)),
});
export type SavedResult = typeof SavedResult.Type;

export const VisualizationWithSavedResults = Schema.Struct({
  ...AgentVisualizationSummary.fields,
  sourceFlowIds: list(Schema.String),
  savedResults: list(SavedResult),
});
export type VisualizationWithSavedResults = typeof VisualizationWithSavedResults.Type;
