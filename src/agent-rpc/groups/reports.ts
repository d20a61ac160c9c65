/** The operations about reports and artifacts, the graphs behind them, and flows. */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { AgentCallError, AgentRpcError } from "../errors.ts";
import {
  ArtifactSnapshot,
  DagSnapshot,
  NodeSummary,
  NodeVersion,
  ReportItem,
  ReportSnapshot,
  VersionState,
  Visualization,
  VisualizationDataBinding,
  VisualizationVersion,
  VisualizationWithSavedResults,
} from "../records/analysis-graph.ts";
import { AgentId, AnyJson, list, mapOf, nullable, optional } from "../records/fields.ts";

/** Whether an artifact shows the data it was saved with or the latest. */
const DataMode = Schema.Literal("snapshot", "latest");

/**
 * The short answer of `CreateDraftReport` and `ReviewReport`: which version resulted and in what
 * state. `UpdateReportVersion` does not use it; its answer has a version number and no status. The
 * ids are plain strings here but `Schema.UUID` in requests such as `GetReportContent`, so text
 * that is not a UUID would decode in this result and then fail when sent back.
 */
export const ReportVersionRef = Schema.Struct({
  reportId: Schema.String,
  versionId: Schema.String,
  status: VersionState,
  title: optional(Schema.String),
});
/**
 * Taken from the schema, so code that uses this type follows the struct without a separate edit.
 */
export type ReportVersionRef = typeof ReportVersionRef.Type;

/**
 * The counterpart for `CreateDraftArtifact` and `UpdateDraftArtifact`. It differs from the report
 * form in the name of its id field, which keeps the two from being swapped by mistake: a value
 * with `reportId` does not decode as this one.
 */
export const ArtifactVersionRef = Schema.Struct({
  artifactId: Schema.String,
  versionId: Schema.String,
  status: VersionState,
  title: optional(Schema.String),
});
export type ArtifactVersionRef = typeof ArtifactVersionRef.Type;

/**
 * One row of `ListArtifacts`. `currentVersion` can be null, so check it before reading its items.
 * The items give the visualization id and alias but no node or name; `GetArtifactById` adds those.
 * `createdByUserId` may be missing as well as null, so test for both.
 */
export const ArtifactListItem = Schema.Struct({
  id: Schema.String,
  title: Schema.String,
  status: VersionState,
  description: nullable(Schema.String),
  createdByUserId: optional(nullable(Schema.String)),
  updatedAt: Schema.String,
  currentVersion: nullable(
    Schema.Struct({
      id: Schema.String,
      versionNumber: Schema.JsonNumber,
      createdAt: Schema.String,
      artifactItems: list(
        Schema.Struct({
          id: Schema.String,
          visualizationId: Schema.String,
          alias: nullable(Schema.String),
        }),
      ),
    }),
  ),
});
/**
 * Lighter than `ArtifactDetail`: it carries no code, so code that needs the source of an artifact
 * cannot work from a list row.
 */
export type ArtifactListItem = typeof ArtifactListItem.Type;

/**
 * The full record returned by `GetArtifactById`. Null can occur at several depths: the current
 * version, its `reactConfig`, and the node or visualization of an item. `currentVersionId` and
 * `currentVersion` are separate nullable fields, and the schema does not force them to agree, so a
 * handler has to fill them together. `defaultDataMode` is optional inside `reactConfig`, so a
 * reader must cope with its absence.
 */
export const ArtifactDetail = Schema.Struct({
  id: Schema.String,
  title: Schema.String,
  description: nullable(Schema.String),
  status: VersionState,
  createdAt: Schema.String,
  updatedAt: Schema.String,
  currentVersionId: nullable(Schema.String),
  createdByUser: nullable(Schema.Struct({ id: Schema.String, email: Schema.String })),
  currentVersion: nullable(
    Schema.Struct({
      id: Schema.String,
      versionNumber: Schema.JsonNumber,
      createdAt: Schema.String,
      reactConfig: nullable(
        Schema.Struct({
          code: Schema.String,
          description: optional(Schema.String),
          parameters: optional(mapOf(AnyJson)),
          defaultDataMode: optional(DataMode),
        }),
      ),
      artifactItems: list(
        Schema.Struct({
          id: Schema.String,
          visualizationId: Schema.String,
          alias: nullable(Schema.String),
          nodeId: nullable(Schema.String),
          visualization: nullable(Schema.Struct({ id: Schema.String, name: Schema.String })),
        }),
      ),
    }),
  ),
});
/**
 * Code that starts from this type has to pass two null checks, the version and then `reactConfig`,
 * before it reaches `code`. `ArtifactRuntime` offers the same text without them.
 */
export type ArtifactDetail = typeof ArtifactDetail.Type;

/** The data that is needed to run an artifact. */
export const ArtifactRuntime = Schema.Struct({
  artifactId: Schema.String,
  title: Schema.String,
  description: nullable(Schema.String),
  code: Schema.String,
  parameters: mapOf(AnyJson),
  defaultDataMode: DataMode,
  visualizations: list(
    Schema.Struct({
      visualizationId: Schema.String,
      alias: nullable(Schema.String),
      name: nullable(Schema.String),
      nodeId: nullable(Schema.String),
    }),
  ),
});
/**
 * A flattened form for `GetArtifactRuntime`: `code`, `parameters` and `defaultDataMode` are
 * required here, though the detail record can lack each of them. Whoever builds this value must
 * therefore settle the missing cases first, for instance by sending an empty map when there are no
 * parameters; leaving the key out would make the result fail its schema. The visualizations are
 * listed with a nullable alias, so `visualizationId` is the key that is present in each item.
 */
export type ArtifactRuntime = typeof ArtifactRuntime.Type;

/**
 * Names one exact version of a visualization for `ReviewReport`. Both ids are needed because the
 * first alone would leave open which version is meant. The nodes of that call are given in the
 * same paired way, with `nodeId` and `nodeVersionId`.
 */
export const VisualizationVersionRef = Schema.Struct({
  visualizationId: Schema.UUID,
  visualizationVersionId: Schema.UUID,
});
/**
 * Both fields are checked as UUIDs at run time, but in this type they are ordinary strings, so the
 * compiler does not notice if the two ids are exchanged.
 */
export type VisualizationVersionRef = typeof VisualizationVersionRef.Type;

/**
 * One run as shown in the three run lists of `ReportInspection`. Details that a run may lack are
 * null and not left out, so the keys are present for a queued run too. "canceling" is a state of
 * its own beside "canceled"; code that waits for an end must not treat it as final. `rowCount` may
 * be null, which means no count is given and is not the same as 0.
 */
export const NodeRunSummary = Schema.Struct({
  nodeId: Schema.String,
  nodeRunId: Schema.String,
  versionId: nullable(Schema.String),
  status: Schema.Literal(
    "queued",
    "running",
    "canceling",
    "succeeded",
    "failed",
    "skipped",
    "canceled",
  ),
  error: nullable(Schema.String),
  rowCount: nullable(Schema.JsonNumber),
  format: nullable(Schema.String),
  storageUri: nullable(Schema.String),
  createdAt: Schema.String,
  finishedAt: nullable(Schema.String),
});
/**
 * The status is a closed union here, so a `switch` over it can be checked for completeness by the
 * compiler, and a status added to the schema shows up as an unhandled case there.
 */
export type NodeRunSummary = typeof NodeRunSummary.Type;

/**
 * One finding about a report. `code` is meant for programs and `message` is free text, so branch
 * on the code. Both `code` and `severity` are closed sets: a side that still has the old list
 * fails to decode a newly added code, and with it the whole inspection. The three ids are optional
 * because findings concern different things; "missing_visualization", for example, need not name a
 * run. Check that an id is there before looking it up.
 */
export const ReportIssue = Schema.Struct({
  code: Schema.Literal(
    "missing_visualization",
    "missing_visualization_version",
    "stale_visualization_version_pin",
    "missing_data_binding",
    "missing_node",
    "no_node_run",
    "no_successful_node_run",
    "active_node_run",
    "latest_node_run_failed",
  ),
  severity: Schema.Literal("info", "warning", "error"),
  message: Schema.String,
  visualizationId: optional(Schema.String),
  nodeId: optional(Schema.String),
  nodeRunId: optional(Schema.String),
});
/**
 * Severity is not tied to the code in this type, so the same code may arrive with different
 * severities; read both fields and do not derive one from the other.
 */
export type ReportIssue = typeof ReportIssue.Type;

/**
 * The result of `InspectReport`. The graph comes as flat lists that a reader joins by id, with the
 * same five lists that `GetReportDag` returns. `runs` and its three lists are required even though
 * `includeRuns` is optional in the request, so a handler that skips the runs still has to send
 * empty lists. Empty lists thus do not prove that nothing ever ran. The run lists may overlap: if
 * a node's newest run succeeded, that run fits both `latest` and `latestSuccessful`, so adding up
 * their lengths would count it twice.
 */
export const ReportInspection = Schema.Struct({
  report: Schema.Struct({
    reportId: Schema.String,
    currentVersionId: Schema.String,
    title: Schema.String,
    description: nullable(Schema.String),
    status: VersionState,
  }),
  reportItems: list(ReportItem),
  visualizations: list(Visualization),
  visualizationVersions: list(VisualizationVersion),
  nodes: list(NodeSummary),
  nodeVersions: list(NodeVersion),
  runs: Schema.Struct({
    latest: list(NodeRunSummary),
    latestSuccessful: list(NodeRunSummary),
    latestFailed: list(NodeRunSummary),
  }),
  issues: list(ReportIssue),
  /** Commands that the agent can run next. */
  next: list(Schema.Struct({ label: Schema.String, command: Schema.String })),
});
export type ReportInspection = typeof ReportInspection.Type;

/**
 * The graph of a report as returned by `GetDagCache`. Unlike `GetReportDag`, it folds the version
 * into the node or visualization instead of listing versions apart. `spec`, `vizSpec` and
 * `versionId` are therefore optional, and an entry without them is still valid. `dataBindings` is
 * required, so a visualization that has none needs an empty list. The node types are a closed set
 * written out here, so a new type must be added to this list too, or one such node makes the whole
 * result fail.
 */
export const ReportDagCache = Schema.Struct({
  nodes: list(
    Schema.Struct({
      id: Schema.String,
      name: Schema.String,
      description: optional(Schema.String),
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
      ),
      spec: optional(AnyJson),
      createdAt: Schema.String,
      versionId: optional(Schema.String),
    }),
  ),
  visualizations: list(
    Schema.Struct({
      id: Schema.String,
      name: Schema.String,
      description: optional(Schema.String),
      vizSpec: optional(AnyJson),
      dataBindings: list(VisualizationDataBinding),
      type: Schema.String,
      createdAt: Schema.String,
      versionId: optional(Schema.String),
    }),
  ),
});
/**
 * `GetFlowDagCache` returns `DagSnapshot` and not this type, despite the similar name of the call,
 * so the two results should not be passed to the same code unchecked.
 */
export type ReportDagCache = typeof ReportDagCache.Type;

/**
 * Shared by the two draft artifact calls so that both accept the same items. It is required on
 * creation and optional on update, which makes an absent list and an empty one two different
 * requests in `UpdateDraftArtifact`; a handler must not merge them by testing the length alone.
 */
const artifactVisualizations = list(
  Schema.Struct({ visualizationId: Schema.UUID, alias: optional(Schema.String) }),
);

/**
 * Take care which id a call wants: `GetReportDag` needs a report version, such as the
 * `currentVersionId` from `GetReportMetadata` or the `versionId` from `UpdateReportVersion`, while
 * the other report reads take the report id. Both are UUIDs, so a mix-up passes the schema.
 * `UpdateDraftArtifact` requires just the agent and artifact ids; its other fields may be left
 * out. `ListArtifacts`, `GetReportDag` and `CreateFlow` fail with `AgentRpcError` and the rest
 * with `AgentCallError`, so one error handler for the whole group has to cover both.
 */
export const AgentReportRpcGroup = RpcGroup.make(
  Rpc.make("GetReportContext", {
    payload: { reportId: Schema.UUID },
    success: Schema.Struct({
      id: Schema.String,
      title: Schema.String,
      description: nullable(Schema.String),
      content: nullable(Schema.String),
      nodes: list(
        Schema.Struct({
          name: Schema.String,
          engine: Schema.String,
          description: nullable(Schema.String),
          code: nullable(Schema.String),
        }),
      ),
      visualizations: list(
        Schema.Struct({ name: Schema.String, description: nullable(Schema.String) }),
      ),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetDagCache", {
    payload: { reportId: Schema.UUID },
    success: ReportDagCache,
    error: AgentCallError,
  }),
  Rpc.make("CreateDraftReport", {
    payload: {
      agentId: AgentId,
      title: Schema.String,
      description: optional(Schema.String),
      content: Schema.String,
    },
    success: ReportVersionRef,
    error: AgentCallError,
  }),
  Rpc.make("CreateDraftArtifact", {
    payload: {
      agentId: AgentId,
      title: Schema.String,
      description: optional(Schema.String),
      code: Schema.String,
      visualizations: artifactVisualizations,
      parameters: optional(AnyJson),
      defaultDataMode: optional(DataMode),
    },
    success: ArtifactVersionRef,
    error: AgentCallError,
  }),
  Rpc.make("UpdateDraftArtifact", {
    payload: {
      agentId: AgentId,
      artifactId: Schema.UUID,
      title: optional(Schema.String),
      description: optional(Schema.String),
      code: optional(Schema.String),
      visualizations: optional(artifactVisualizations),
      parameters: optional(AnyJson),
      defaultDataMode: optional(DataMode),
      changeDescription: optional(Schema.String),
    },
    success: ArtifactVersionRef,
    error: AgentCallError,
  }),
  Rpc.make("ListArtifacts", {
    payload: { search: optional(Schema.String), limit: optional(Schema.JsonNumber) },
    success: list(ArtifactListItem),
    error: AgentRpcError,
  }),
  Rpc.make("GetArtifactById", {
    payload: { artifactId: Schema.UUID },
    success: ArtifactDetail,
    error: AgentCallError,
  }),
  Rpc.make("GetArtifactRuntime", {
    payload: { artifactId: Schema.UUID },
    success: ArtifactRuntime,
    error: AgentCallError,
  }),
  Rpc.make("ReviewReport", {
    payload: {
      reportId: Schema.UUID,
      nodes: optional(list(Schema.Struct({ nodeId: Schema.UUID, nodeVersionId: Schema.UUID }))),
      visualizations: optional(list(VisualizationVersionRef)),
    },
    success: ReportVersionRef,
    error: AgentCallError,
  }),
  Rpc.make("UpdateReportVersion", {
    payload: {
      reportId: Schema.UUID,
      content: Schema.String,
      changeDescription: optional(Schema.String),
    },
    success: Schema.Struct({
      reportId: Schema.String,
      versionId: Schema.String,
      versionNumber: Schema.JsonNumber,
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetReportContent", {
    payload: { reportId: Schema.UUID },
    success: Schema.Struct({ reportId: Schema.String, content: Schema.String }),
    error: AgentCallError,
  }),
  Rpc.make("GetReportDag", {
    payload: { reportVersionId: Schema.UUID },
    success: Schema.Struct({
      nodes: list(NodeSummary),
      nodeVersions: list(NodeVersion),
      visualizations: list(Visualization),
      visualizationVersions: list(VisualizationVersion),
      reportItems: list(ReportItem),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("InspectReport", {
    payload: { reportId: Schema.UUID, includeRuns: optional(Schema.Boolean) },
    success: ReportInspection,
    error: AgentCallError,
  }),
  Rpc.make("GetReportMetadata", {
    payload: { reportId: Schema.UUID },
    success: Schema.Struct({
      reportId: Schema.String,
      currentVersionId: Schema.String,
      title: Schema.String,
      description: optional(Schema.String),
      ownerUserId: optional(nullable(Schema.String)),
    }),
    error: AgentCallError,
  }),
  Rpc.make("GetVisualization", {
    payload: { visualizationId: Schema.UUID, flowId: optional(Schema.String) },
    success: VisualizationWithSavedResults,
    error: AgentCallError,
  }),
  Rpc.make("GetFlowDagCache", {
    payload: { flowId: Schema.String },
    success: DagSnapshot,
    error: AgentCallError,
  }),
  Rpc.make("GetAgentReports", {
    payload: { agentId: AgentId },
    success: Schema.Struct({ reports: list(ReportSnapshot) }),
    error: AgentCallError,
  }),
  Rpc.make("GetAgentArtifacts", {
    payload: { agentId: AgentId },
    success: Schema.Struct({ artifacts: list(ArtifactSnapshot) }),
    error: AgentCallError,
  }),
  Rpc.make("CreateFlow", {
    payload: {
      name: Schema.String,
      description: optional(Schema.String),
      isEphemeral: optional(Schema.Boolean),
    },
    success: Schema.Struct({ id: Schema.String, name: Schema.String }),
    error: AgentRpcError,
  }),
);
