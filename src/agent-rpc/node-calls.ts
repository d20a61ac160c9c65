/** Creates and runs nodes in the cloud, and gets the URL of a run's result. */
import { Data, Effect, Schema } from "effect";
import { runWithAgentRpcRuntime } from "./client-runtime.ts";
import { optional } from "./records/fields.ts";
import {
  agentRpcAuthHeaders,
  AgentRpcClient,
  type AgentRpcCredentials,
  resolveAgentApiToken,
} from "./typed-client.ts";

type Payload<Operation extends "CreateNodeWithVersion" | "ExecuteNode"> = Parameters<
  AgentRpcClient["Type"][Operation]
>[0];

interface CallOptions {
  readonly signal?: AbortSignal | undefined;
}

/** The version is a draft unless `node` has a state. */
export function createNodeWithVersion(
  credentials: AgentRpcCredentials,
  node: Omit<Payload<"CreateNodeWithVersion">, "paramSchema" | "outputContract">,
) {
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.CreateNodeWithVersion(
        { ...node, state: node.state ?? "draft" },
        { headers: agentRpcAuthHeaders(credentials) },
      ),
    ),
  );
}

export async function executeNodeViaAgentRpc(
  credentials: AgentRpcCredentials,
  { nodeId, versionId, parameterValues, forceRefresh, waitMs }: Payload<"ExecuteNode">,
  options?: CallOptions,
) {
  const apiToken = await resolveAgentApiToken(credentials);
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.ExecuteNode(
        { nodeId, versionId, parameterValues, forceRefresh, waitMs },
        { headers: agentRpcAuthHeaders({ ...credentials, apiToken }) },
      ),
    ),
    options,
  );
}

/** The `presignedUrl` of the result points to object storage or to the local cache. */
export function getNodeRunResultUrlViaAgentRpc(
  credentials: AgentRpcCredentials,
  nodeRunId: string,
  options?: CallOptions,
) {
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.GetNodeRunResultUrlByRunId(
        { nodeRunId },
        { headers: agentRpcAuthHeaders(credentials) },
      ),
    ),
    options,
  );
}

// The following records belong to the same API, but the desktop does not use them.

/** The option of an agent's tool that stores the tool's result as a node. */
export const NodeCreationOption = optional(
  Schema.Union(
    Schema.Struct({
      existingNodeId: Schema.String.annotations({
        description: "ID of an existing node to update with a new version",
      }),
      name: optional(Schema.String.annotations({ description: "Optional new name for the node" })),
    }),
    Schema.Struct({
      existingNodeId: optional(Schema.Never),
      name: Schema.String.annotations({ description: "Name for the new node" }),
    }),
    Schema.Record({ key: Schema.String, value: Schema.Never }),
  ).annotations({
    description:
      "Optional node creation config. Provide existingNodeId to update, or name to create.",
  }),
);

export class NodeCacheUploadConfigError extends Data.TaggedError("NodeCacheUploadConfigError")<{
  readonly message: string;
}> {}

export class NodeCacheUploadUriError extends Data.TaggedError("NodeCacheUploadUriError")<{
  readonly message: string;
  readonly uri: string;
}> {}

export class NodeCacheUploadError extends Data.TaggedError("NodeCacheUploadError")<{
  readonly message: string;
  readonly status: number;
}> {}

export class PreviewNodeRunStatusError extends Data.TaggedError("PreviewNodeRunStatusError")<{
  readonly message: string;
  readonly nodeRunId: string;
  readonly status: "failed" | "canceled" | "skipped";
}> {}

export class PreviewNodeRunNonTerminalError extends Data.TaggedError(
  "PreviewNodeRunNonTerminalError",
)<{
  readonly message: string;
  readonly nodeRunId: string;
  readonly status: "queued" | "running" | "canceling";
}> {}

export class NodeExecuteSpanError extends Data.TaggedError("NodeExecuteSpanError")<{
  readonly message: string;
}> {}
