/**
 * The operations about the organisation's connections (MCP servers, connectors, REST APIs), its
 * repositories, and what the cloud fetches from the web for an agent.
 */
import { Rpc, RpcGroup } from "@effect/rpc";
import { Schema } from "effect";
import { RestApiConnectionConfig, RestApiRequestSpec } from "../../shared/external-http-source.ts";
import { AgentCallError, AgentRpcError } from "../errors.ts";
import {
  AgentId,
  AnyJson,
  boundedText,
  list,
  mapOf,
  NonEmptyText,
  nullable,
  optional,
} from "../records/fields.ts";

export const McpOperationRequest = Schema.Union(
  Schema.TaggedStruct("ListTools", { connectionId: NonEmptyText }),
  Schema.TaggedStruct("CallTool", {
    connectionId: NonEmptyText,
    name: NonEmptyText,
    arguments: mapOf(AnyJson),
  }),
);
export type McpOperationRequest = typeof McpOperationRequest.Type;

export const RestApiConnectionSummary = Schema.Struct({
  ...RestApiConnectionConfig.pick("name", "baseUrl", "auth", "enabled", "revision").fields,
  disconnected: Schema.Boolean,
  credentialPresent: Schema.Boolean,
});
export type RestApiConnectionSummary = typeof RestApiConnectionSummary.Type;

export const RestApiRequestDraft = Schema.Struct({
  name: boundedText(1, 200),
  connectionId: optional(NonEmptyText),
  request: RestApiRequestSpec,
});
export type RestApiRequestDraft = typeof RestApiRequestDraft.Type;

/** A user must review the draft at `reviewLink`. */
export const RestApiRequestPrepared = Schema.Struct({
  draftId: Schema.UUID,
  name: Schema.String,
  organizationId: Schema.String,
  reviewLink: Schema.String,
  connectionRequired: Schema.Boolean,
  nextAction: Schema.String,
});
export type RestApiRequestPrepared = typeof RestApiRequestPrepared.Type;

export const RestApiRequestOutcome = Schema.Struct({
  draftId: Schema.UUID,
  status: Schema.Literal("awaiting_review", "dataset_created"),
  datasetLink: optional(Schema.String),
});
export type RestApiRequestOutcome = typeof RestApiRequestOutcome.Type;

export const DcpExternalSourceConnector = Schema.Struct({
  connectorId: Schema.String,
  connectorVersion: Schema.String,
  label: Schema.String,
  description: optional(Schema.String),
  agentSkillIds: optional(list(Schema.String)),
  auth: AnyJson,
  sources: list(
    Schema.Struct({
      sourceKey: Schema.String,
      label: Schema.String,
      description: optional(Schema.String),
      inputSchemaKey: Schema.String,
      schemaStrategy: AnyJson,
      cachePolicy: AnyJson,
      capabilities: optional(AnyJson),
      inputFormSchema: AnyJson,
      inputFormSchemaSupported: Schema.Boolean,
    }),
  ),
});
export type DcpExternalSourceConnector = typeof DcpExternalSourceConnector.Type;

export const RestApiConnectionListing = Schema.Struct({
  connectionId: Schema.String,
  name: Schema.String,
  baseUrl: Schema.String,
  enabled: Schema.Boolean,
  credentialPresent: Schema.Boolean,
});
export type RestApiConnectionListing = typeof RestApiConnectionListing.Type;

/** Long arrays are cut in the excerpt; `responseExcerptCutArrays` says where. */
export const RestApiPreview = Schema.Struct({
  responseExcerpt: AnyJson,
  responseExcerptCutArrays: optional(
    list(
      Schema.Struct({
        path: list(Schema.Union(Schema.String, Schema.JsonNumber)),
        shown: Schema.JsonNumber,
        total: Schema.JsonNumber,
      }),
    ),
  ),
  apiCacheNote: optional(Schema.String),
  rows: list(mapOf(AnyJson)),
  columns: list(
    Schema.Struct({
      name: Schema.String,
      path: list(Schema.String),
      type: Schema.String,
      nullable: Schema.Boolean,
    }),
  ),
  truncated: Schema.Boolean,
  mappingError: nullable(Schema.String),
  rowPaths: list(list(Schema.String)),
});
export type RestApiPreview = typeof RestApiPreview.Type;

export const WebSearchResult = Schema.Struct({
  answer: Schema.String,
  sources: list(Schema.Struct({ url: Schema.String })),
  searches: Schema.JsonNumber,
  untrustedExternalContext: Schema.Literal(true),
});
export type WebSearchResult = typeof WebSearchResult.Type;

export const WebFetchResult = Schema.Struct({
  url: Schema.String,
  content: Schema.String,
  truncated: Schema.Boolean,
  untrustedExternalContext: Schema.Literal(true),
});
export type WebFetchResult = typeof WebFetchResult.Type;

/** How to fetch a repository; `auth` holds the credentials for cloning. */
export const RepositoryDownload = Schema.Struct({
  providerCloneUrl: optional(Schema.String),
  transport: optional(Schema.Literal("repository-proxy-v1")),
  archiveUrl: nullable(Schema.String),
  archiveProvidesGitHistory: Schema.Boolean,
  cloneUrl: nullable(Schema.String),
  auth: nullable(
    Schema.Struct({ machine: Schema.String, username: Schema.String, password: Schema.String }),
  ),
  providerRepositoryId: nullable(Schema.String),
  repositoryFullName: Schema.String,
  branch: nullable(Schema.String),
  commitSha: nullable(Schema.String),
  historyMode: Schema.Literal("blobless", "shallow", "full", "archive"),
  expiresAt: Schema.String,
  sourceType: Schema.Literal("github", "gitlab", "local"),
});
export type RepositoryDownload = typeof RepositoryDownload.Type;

export const RepositoryListing = Schema.Struct({
  id: Schema.String,
  name: Schema.String,
  fullName: Schema.String,
  sourceType: Schema.Literal("github", "gitlab", "local"),
  scanConfigId: nullable(Schema.String),
  scanConfigs: list(
    Schema.Struct({
      id: Schema.String,
      databaseConfigId: Schema.String,
      databaseName: Schema.String,
      databaseType: Schema.String,
      pathPatterns: list(Schema.String),
    }),
  ),
});
export type RepositoryListing = typeof RepositoryListing.Type;

export const AgentConnectionRpcGroup = RpcGroup.make(
  Rpc.make("ListDcpConnections", {
    payload: {},
    success: Schema.Struct({
      connections: list(
        Schema.Struct({
          connectionId: Schema.String,
          provider: Schema.String,
          restApi: optional(RestApiConnectionSummary),
        }),
      ),
    }),
    error: AgentRpcError,
  }),
  Rpc.make("PrepareRestApiRequest", {
    payload: RestApiRequestDraft,
    success: RestApiRequestPrepared,
    error: AgentRpcError,
  }),
  Rpc.make("GetRestApiRequestOutcome", {
    payload: { draftId: Schema.UUID },
    success: RestApiRequestOutcome,
    error: AgentRpcError,
  }),
  Rpc.make("ExecuteAgentMcpOperation", {
    payload: McpOperationRequest,
    success: AnyJson,
    error: AgentRpcError,
  }),
  Rpc.make("GetRepoDownloadUrl", {
    payload: {
      agentId: AgentId,
      repoId: Schema.String,
      transport: optional(Schema.Literal("repository-proxy-v1")),
      historyMode: optional(Schema.Literal("blobless", "shallow", "full", "archive")),
    },
    success: RepositoryDownload,
    error: AgentCallError,
  }),
  Rpc.make("ListDcpExternalSourceConnectors", {
    payload: {},
    success: Schema.Struct({ connectors: list(DcpExternalSourceConnector) }),
    error: AgentRpcError,
  }),
  Rpc.make("ListRestApiConnections", {
    payload: {},
    success: Schema.Struct({ connections: list(RestApiConnectionListing) }),
    error: AgentRpcError,
  }),
  Rpc.make("PreviewRestApiRequest", {
    payload: { connectionId: Schema.String, request: AnyJson },
    success: RestApiPreview,
    error: AgentRpcError,
  }),
  Rpc.make("WebSearch", {
    payload: { question: NonEmptyText, domains: list(Schema.String) },
    success: WebSearchResult,
    error: AgentRpcError,
  }),
  Rpc.make("WebFetch", {
    payload: { url: NonEmptyText },
    success: WebFetchResult,
    error: AgentRpcError,
  }),
  Rpc.make("ListRepositories", {
    payload: {},
    success: list(RepositoryListing),
    error: AgentRpcError,
  }),
);
