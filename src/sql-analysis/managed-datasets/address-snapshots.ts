/** Pins the managed datasets that a query reads to their current snapshots. */
import { Effect } from "effect";
import { runWithAgentRpcRuntime } from "../../agent-rpc/client-runtime.ts";
import {
  makeManagedDatasetSnapshot,
  ManagedDatasetSnapshotError,
} from "../../agent-rpc/managed-snapshots.ts";
import type { ManagedDatasetLookup } from "../../agent-rpc/records/managed-datasets.ts";
import {
  agentRpcAuthHeaders,
  AgentRpcClient,
  type AgentRpcCredentials,
} from "../../agent-rpc/typed-client.ts";

const WAIT_FOR_FRESHNESS_MS = 1_000;

/**
 * Returns the current snapshot of each dataset that the cloud finds. Fails if one of the snapshots
 * is too large.
 */
export const resolveManagedAddressSnapshots = Effect.fn("managedDataset.resolveAddressSnapshots")(
  function* (config: AgentRpcCredentials, lookups: readonly ManagedDatasetLookup[]) {
    if (lookups.length === 0) return [];
    const bindings = yield* Effect.tryPromise({
      try: () => resolveManagedSqlBindings(config, lookups),
      catch: (cause) =>
        new ManagedDatasetSnapshotError({
          message: "Could not authorize managed dataset SQL bindings.",
          cause,
        }),
    });
    return yield* Effect.forEach(bindings, ({ snapshot, address, columnSchema, ...dataset }) =>
      makeManagedDatasetSnapshot({
        ...dataset,
        ...snapshot,
        config,
        materializationId: snapshot.id,
        materializationVersion: snapshot.version,
        columns: columnSchema,
      }).pipe(
        Effect.map((pinned) => ({ ...pinned, address })),
        Effect.withSpan("managedDataset.pinAddressSnapshot"),
      ),
    );
  },
);

export function resolveManagedSqlBindings(
  config: AgentRpcCredentials,
  lookups: Iterable<ManagedDatasetLookup>,
  options?: {
    readonly requestFreshness?: boolean | undefined;
    readonly waitForFreshnessMs?: number | undefined;
  },
) {
  const call = Effect.flatMap(AgentRpcClient, (client) =>
    client.ResolveManagedDatasetSqlBindings(
      {
        runtimeCapability: "managed_sql_address_binding_v1",
        lookups: [...lookups],
        requestFreshness: options?.requestFreshness ?? true,
        waitForFreshnessMs: options?.waitForFreshnessMs ?? WAIT_FOR_FRESHNESS_MS,
      },
      { headers: agentRpcAuthHeaders(config) },
    ),
  );
  return runWithAgentRpcRuntime(
    config.serverUrl,
    Effect.withSpan(call, "dataset.resolveManagedSqlBindings"),
  );
}
