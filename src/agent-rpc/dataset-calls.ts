/** Asks the cloud about datasets: which ones an agent may query, and how they are produced. */
import { Effect } from "effect";
import { runWithAgentRpcRuntime } from "./client-runtime.ts";
import type { DatasetSourceContext, ManagedSqlAddress } from "./records/managed-datasets.ts";
import { agentRpcAuthHeaders, AgentRpcClient, type AgentRpcCredentials } from "./typed-client.ts";

export interface ManagedDatasetQueryCatalogEntry {
  readonly id: string;
  readonly name: string;
  readonly sqlAddress?: ManagedSqlAddress | undefined;
}

/** The managed datasets that an agent may query. */
export function getManagedDatasetQueryCatalog(
  credentials: AgentRpcCredentials,
): Promise<readonly ManagedDatasetQueryCatalogEntry[]> {
  const call = Effect.flatMap(AgentRpcClient, (client) =>
    client.GetManagedDatasetQueryCatalog(
      { runtimeCapabilities: ["managed_sql_address_binding_v1"] },
      { headers: agentRpcAuthHeaders(credentials) },
    ),
  );
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.withSpan(call, "dataset.getManagedQueryCatalog"),
  );
}

export async function getDatasetSourceContexts(
  credentials: AgentRpcCredentials,
  datasetIds: readonly string[],
  options?: { readonly waitForFreshnessMs?: number | undefined },
): Promise<readonly DatasetSourceContext[]> {
  if (datasetIds.length === 0) return [];
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.GetDatasetSourceContext(
        {
          datasetIds,
          requestFreshness: true,
          waitForFreshnessMs: options?.waitForFreshnessMs,
        },
        { headers: agentRpcAuthHeaders(credentials) },
      ),
    ),
  );
}

/** Returns the ids of the given datasets that the caller may read. */
export async function getWarehouseDatasetTagAccess(
  credentials: AgentRpcCredentials,
  datasetIds: readonly string[],
): Promise<readonly string[]> {
  if (datasetIds.length === 0) return [];
  return runWithAgentRpcRuntime(
    credentials.serverUrl,
    Effect.flatMap(AgentRpcClient, (client) =>
      client.GetWarehouseDatasetTagAccess(
        { datasetIds },
        { headers: agentRpcAuthHeaders(credentials) },
      ),
    ),
  );
}
