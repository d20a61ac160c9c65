/**
 * What a user can attach to a message or have open in the window. Only the items of an open page
 * are validated. Attached items can come from very old chats, and the type guards below check only
 * `type`. So any other field can be missing or have another type.
 */
import { Schema } from "effect";
import { list, mapOf, NonEmptyText, nullable, optional } from "../../agent-rpc/records/fields.ts";
import { InvestigationReference } from "../../agent-rpc/records/investigation-evidence.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import {
  CalculationViewPresetSchema,
  METRIC_TIME_GRAINS,
} from "../../shared/metrics/metric-values.ts";

const optionalText = optional(Schema.String);
const optionalNumber = optional(Schema.Number);
const optionalFlag = optional(Schema.Boolean);
const FreeRecord = mapOf(Schema.Unknown);
const resolvingStatus = optional(Schema.Literal("resolving", "resolved", "failed"));

export const DatasetColumnRef = Schema.Struct({
  name: Schema.String,
  type: Schema.String,
  description: optionalText,
});

export const DatasetSourceRef = Schema.Struct({
  connectorId: Schema.String,
  connectorVersion: optionalText,
  sourceKey: optionalText,
  runner: optional(Schema.Literal("server", "desktop")),
  sourceKind: optional(
    Schema.Literal("warehouse_sql", "dcp_connector", "dcp_plugin", "internal_system"),
  ),
});

export const DatasetContextMetadata = Schema.Struct({
  id: Schema.String,
  tableName: Schema.String,
  fullTableName: Schema.String,
  description: optionalText,
  columns: optional(list(DatasetColumnRef)),
  rowCount: optionalNumber,
  source: optional(DatasetSourceRef),
  isDcpManaged: optionalFlag,
  neverIngested: optionalFlag,
  /** Set when the user attached the project, not the dataset itself. */
  expandedFromProjectId: optionalText,
  resolvingStatus,
});

export const MetricViewSelection = Schema.Union(
  Schema.Struct({
    calculationView: Schema.Literal("period"),
    outputGrain: Schema.Literal("source", ...METRIC_TIME_GRAINS),
  }),
  Schema.Struct({
    calculationView: CalculationViewPresetSchema,
    outputGrain: Schema.Literal("source"),
  }),
);

export const MetricContextMetadata = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  description: optionalText,
  /** A `MetricConfigV2`, possibly from an old version. */
  metricConfig: optional(Schema.Unknown),
  viewSelection: optional(MetricViewSelection),
});

export const ReportContextMetadata = Schema.Struct({
  id: Schema.String,
  title: Schema.String,
  description: optionalText,
  currentParameterValues: optional(FreeRecord),
});

export const ArtifactVisualizationRef = Schema.Struct({
  visualizationId: Schema.String,
  alias: optional(nullable(Schema.String)),
  name: optional(nullable(Schema.String)),
  nodeId: optional(nullable(Schema.String)),
});

export const ArtifactContextMetadata = Schema.Struct({
  artifactId: Schema.String,
  title: Schema.String,
  description: optionalText,
  artifactFormat: optional(Schema.Literal("react", "kapp", "legacy_kapp")),
  code: optionalText,
  parameters: optional(FreeRecord),
  currentParameterValues: optional(FreeRecord),
  visualizations: optional(list(ArtifactVisualizationRef)),
  focusedVisualizationId: optionalText,
  focusedVisualizationName: optionalText,
  focusedElementId: optionalText,
  currentVersionId: optionalText,
  currentVersionNumber: optionalNumber,
});

export const FileContextMetadata = Schema.Struct({
  id: Schema.String,
  fileId: optionalText,
  fileName: Schema.String,
  fileType: optionalText,
  fileSize: optionalNumber,
  description: optionalText,
  uploadStatus: optional(Schema.Literal("uploading", "processing", "ready", "failed", "completed")),
  uploadProgress: optionalNumber,
  processingProgress: optional(
    Schema.Struct({
      currentStep: optionalText,
      totalSteps: optionalNumber,
      completedSteps: optionalNumber,
    }),
  ),
  triggerStatus: optionalText,
  errorMessage: optional(nullable(Schema.String)),
  isDuplicate: optionalFlag,
  source: optional(Schema.Literal("upload", "local-desktop")),
  /** The handle of a file that was chosen on this desktop. */
  localHandle: optionalText,
  csvRowCount: optionalNumber,
  csvColumnSchema: optional(list(Schema.Struct({ name: Schema.String, type: Schema.String }))),
  csvChecksum: optionalText,
});

export const NotionContextMetadata = Schema.Struct({
  pageId: Schema.String,
  url: Schema.String,
  notionType: Schema.Literal("page", "database"),
  resolvingStatus,
});

export const LarkDocContextMetadata = Schema.Struct({
  /** An opaque handle of the document. */
  document: Schema.String,
  url: Schema.String,
  resourceType: Schema.Literal("docx"),
  source: optional(Schema.Literal("drive", "wiki")),
  resolvingStatus,
});

export const LinearContextMetadata = Schema.Struct({
  url: Schema.String,
  linearType: Schema.Literal("project", "issue"),
  projectId: optionalText,
  projectName: optionalText,
  issueId: optionalText,
  issueIdentifier: optionalText,
  resolvingStatus,
});

export const GoogleDriveContextMetadata = Schema.Struct({
  fileId: Schema.String,
  url: Schema.String,
  mimeType: Schema.String,
  driveType: Schema.Literal("document", "spreadsheet", "presentation", "file"),
  resolvingStatus,
});

export const ImageContextMetadata = Schema.Struct({
  fileName: Schema.String,
  mediaType: Schema.String,
  dataUrl: Schema.String,
  fileSize: optionalNumber,
  compressed: optionalFlag,
});

export const RepositoryContextMetadata = Schema.Struct({
  scanConfigId: optionalText,
  repositoryId: Schema.String,
  repositoryFullName: Schema.String,
  sourceType: optional(Schema.Literal("github", "local")),
  folderPath: optionalText,
  pathPatterns: optional(list(Schema.String)),
  status: optional(Schema.Literal("active", "inactive", "error")),
});

export const AutomationContextMetadata = Schema.Struct({
  routeId: Schema.String,
  presetId: optionalText,
  category: optional(Schema.Literal("custom", "system")),
  systemKind: optional(nullable(Schema.Literal("kelto"))),
  triggerCount: optionalNumber,
  triggerTypes: optional(list(Schema.String)),
});

export const ProjectContextMetadata = Schema.Struct({
  projectId: Schema.String,
  name: Schema.String,
  description: optionalText,
  archivedAt: optionalText,
});

export const ChatContextMetadata = Schema.Struct({
  agentId: Schema.UUID,
  url: Schema.String.pipe(Schema.filter((url) => URL.canParse(url), { identifier: "Url" })),
  resolvingStatus,
});

export const LookerContextMetadata = Schema.Union(
  Schema.Struct({ lookerType: Schema.Literal("dashboard"), dashboardId: NonEmptyText }),
  Schema.Struct({ lookerType: Schema.Literal("look"), lookId: NonEmptyText }),
  Schema.Struct({
    lookerType: Schema.Literal("explore"),
    modelName: NonEmptyText,
    exploreName: NonEmptyText,
  }),
);
export type LookerContextMetadata = typeof LookerContextMetadata.Type;

const item = <Type extends string, Metadata extends Schema.Struct.Field>(
  type: Type,
  metadata: Metadata,
) =>
  Schema.Struct({
    id: Schema.String,
    type: Schema.Literal(type),
    title: Schema.String,
    description: optionalText,
    metadata,
    /** Only used by the page. Disabled items are sent to the model too. */
    disabled: optionalFlag,
  });

export const ContextItem = Schema.Union(
  item("dataset", optional(DatasetContextMetadata)),
  item("query", optional(FreeRecord)),
  item("metric", optional(MetricContextMetadata)),
  item("report", optional(ReportContextMetadata)),
  item("artifact", optional(ArtifactContextMetadata)),
  item("file", optional(FileContextMetadata)),
  item("notion", optional(NotionContextMetadata)),
  item("lark-doc", optional(LarkDocContextMetadata)),
  item("linear", optional(LinearContextMetadata)),
  item("google-drive", optional(GoogleDriveContextMetadata)),
  item("image", optional(ImageContextMetadata)),
  item("repository", optional(RepositoryContextMetadata)),
  item("automation", optional(AutomationContextMetadata)),
  item("project", optional(ProjectContextMetadata)),
  item("chat", optional(ChatContextMetadata)),
  item("investigation", InvestigationReference),
  item("looker", optional(LookerContextMetadata)),
);
export type ContextItem = typeof ContextItem.Type;
export type ContextItemType = ContextItem["type"];
export type ContextItemOf<Type extends ContextItemType> = Extract<ContextItem, { type: Type }>;

const hasType =
  <Type extends ContextItemType>(type: Type) =>
  (value: unknown): value is ContextItemOf<Type> =>
    isPlainRecord(value) && value["type"] === type;

export const isDatasetContextItem = hasType("dataset");
export const isMetricContextItem = hasType("metric");
export const isReportContextItem = hasType("report");
export const isArtifactContextItem = hasType("artifact");
export const isFileContextItem = hasType("file");
export const isNotionContextItem = hasType("notion");
export const isLarkDocContextItem = hasType("lark-doc");
export const isLinearContextItem = hasType("linear");
export const isAutomationContextItem = hasType("automation");
export const isProjectContextItem = hasType("project");
export const isChatContextItem = hasType("chat");
export const isLookerContextItem = hasType("looker");
