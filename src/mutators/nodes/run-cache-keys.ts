/** Computes the cache key of a queued run: the identity of the data that the run will produce. */
import type { ServerTx } from "../../shared/mutator-environment.ts";
import { computeNodeCacheKey, renderNodeContent } from "../../shared/nodes/node-cache-key.ts";
import {
  dcpSourceDataIdentityWithoutFingerprint,
  nodeDataIdentity,
  nodeRunDataVersion,
} from "../../shared/nodes/node-identity.ts";
import {
  type NodeSpec,
  type NodeSummary,
  nodeDependencyIds,
} from "../../shared/nodes/node-spec.ts";
import { parameterAliasHitLogger } from "../../shared/nodes/parameter-values.ts";
import type { ParameterValues } from "../../shared/nodes/sql-parameters.ts";
import { queryByIds } from "../framework/statements.ts";

/** The stored result of a node that the run reads directly. */
export type UpstreamInput = {
  readonly nodeId: string;
  readonly versionId: string;
  readonly nodeRunId: string;
  readonly cacheKey: string;
};

export interface NodeRunCacheMetadata {
  readonly cacheKey: string;
  readonly upstreamInputs: readonly UpstreamInput[];
}

/** Returns the best cache key that can be computed without the database. */
export function provisionalNodeCacheKey(request: {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly parameterValues?: ParameterValues | undefined;
  readonly upstreamDataVersions?: readonly string[];
}): string {
  const { nodeId, spec, parameterValues = {}, upstreamDataVersions = [] } = request;
  const content = {
    nodeId,
    renderedContent: renderNodeContent(spec, parameterValues, nodeId),
    upstreamDataVersions,
  };
  return spec.kind === "external_source"
    ? dcpSourceDataIdentityWithoutFingerprint({ ...content, spec })
    : nodeDataIdentity(content);
}

/**
 * Returns the metadata by run id. The graph is read only once, because the runs of one call share
 * most of it.
 */
export async function computeNodeRunCacheMetadata(
  tx: ServerTx,
  orgId: string,
  runs: readonly { readonly runId: string; readonly nodeId: string; readonly spec: NodeSpec }[],
  parameterValues: ParameterValues | undefined,
): Promise<ReadonlyMap<string, NodeRunCacheMetadata>> {
  const specs = runs.map(({ spec }) => spec);
  const summaries = await loadTransitiveNodeSummaries(tx, orgId, specs);
  const dataVersions = await loadDependencyDataVersions(tx, orgId, [...summaries.values()]);
  const byRunId = new Map<string, NodeRunCacheMetadata>();
  for (const { runId, nodeId, spec } of runs) {
    const { cacheKey } = computeNodeCacheKey({
      nodeId,
      spec,
      parameterValues,
      loadNodeSummary: (id) => summaries.get(id),
      loadDependencyVersion: (id) => dataVersions.get(id),
      onAliasHit: parameterAliasHitLogger(),
    });
    const upstreamInputs = await latestUpstreamParquetRuns(tx, orgId, spec);
    byRunId.set(runId, { cacheKey, upstreamInputs });
  }
  return byRunId;
}

/**
 * Loads all upstream nodes, with one statement for each level of the graph. No node is read twice,
 * so cycles end.
 */
export async function loadTransitiveNodeSummaries(
  tx: ServerTx,
  orgId: string,
  specs: readonly NodeSpec[],
): Promise<ReadonlyMap<string, NodeSummary>> {
  const summaries = new Map<string, NodeSummary>();
  const asked = new Set<string>();
  for (let ids = specs.flatMap((spec) => nodeDependencyIds(spec)); ids.length > 0;) {
    ids.forEach((id) => asked.add(id));
    const level = await queryByIds<NodeSummary>(
      tx,
      `select n.id as "nodeId", coalesce(n.name, '') as "nodeName", n.type as "nodeType",
         v.id as "versionId", v.spec
       from nodes n join node_versions v on v.id = n.latest_version_id and v.organization_id = $1
       where n.organization_id = $1 and n.id = any($2::uuid[])`,
      orgId,
      ids,
    );
    level.forEach((summary) => summaries.set(summary.nodeId, summary));
    ids = level
      .flatMap((summary) => nodeDependencyIds(summary.spec))
      .filter((id) => !asked.has(id));
  }
  return summaries;
}

/** Returns the data versions by node id. Nodes without a stored result are left out. */
export async function loadDependencyDataVersions(
  tx: ServerTx,
  orgId: string,
  summaries: readonly NodeSummary[],
): Promise<ReadonlyMap<string, string>> {
  const runs = await queryByIds<{ id: string; versionId: string; cacheKey: string | null }>(
    tx,
    `select distinct on (version_id) id, version_id as "versionId", cache_key as "cacheKey"
     from node_runs
     where organization_id = $1 and version_id = any($2::uuid[])
       and format = 'parquet' and storage_uri is not null
     order by version_id, created_at desc, id desc`,
    orgId,
    summaries.map(({ versionId }) => versionId),
  );
  const runOf = new Map(runs.map((run) => [run.versionId, run]));
  return new Map(
    summaries.flatMap((summary) => {
      const version = nodeRunDataVersion({ ...summary, run: runOf.get(summary.versionId) });
      return version === undefined ? [] : [[summary.nodeId, version] as const];
    }),
  );
}

/** Returns the newest stored results of the direct upstream nodes, in the order of the node ids. */
export function latestUpstreamParquetRuns(
  tx: ServerTx,
  orgId: string,
  spec: NodeSpec,
): Promise<UpstreamInput[]> {
  return queryByIds<UpstreamInput>(
    tx,
    `select distinct on (n.id)
       n.id as "nodeId", r.version_id as "versionId", r.id as "nodeRunId", r.cache_key as "cacheKey"
     from nodes n join node_runs r on r.version_id = n.latest_version_id and r.organization_id = $1
     where n.organization_id = $1 and n.id = any($2::uuid[])
       and r.format = 'parquet' and r.storage_uri is not null and r.cache_key is not null
     order by n.id, r.created_at desc, r.id desc`,
    orgId,
    nodeDependencyIds(spec),
  );
}
