/**
 * Computes the key under which a node's result is cached: from the node's own content, filled with
 * its parameter values, and from the versions of the data that it reads. So a new run of a
 * warehouse query, or a changed parameter value, changes the keys of exactly the nodes that depend
 * on it.
 */
import { stableJsonStringify } from "../../base/hashing.ts";
import { templatedSourceInput } from "./input-templates.ts";
import {
  type NodeResultIdentity,
  computeNodeResultIdentity,
  nodeIdentityKind,
} from "./node-identity.ts";
import {
  type NodeSpec,
  type NodeSummary,
  type NodeSummaryLoader,
  nodeDependencyIds,
} from "./node-spec.ts";
import { type OnParameterAliasHit, resolveNodeParameterValues } from "./parameter-values.ts";
import { type ParameterValues, substituteSqlParameters } from "./sql-parameters.ts";

type DataVersionLoader = (nodeId: string) => string | null | undefined;

/** The loaders may be called several times for the same node. */
export interface NodeCacheKeyRequest {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly parameterValues?: ParameterValues | undefined;
  readonly loadNodeSummary: NodeSummaryLoader;
  /** Returns the data version of the node's latest stored result. */
  readonly loadDependencyVersion: DataVersionLoader;
  /** A version from this loader replaces the node's computed or stored version. */
  readonly loadDependencyVersionOverride?: DataVersionLoader | undefined;
  readonly rootIdentityOverrides?:
    | {
        readonly renderedContent?: string | undefined;
        readonly additionalUpstreamDataVersions?: readonly string[] | undefined;
      }
    | undefined;
  readonly onAliasHit?: OnParameterAliasHit | undefined;
}

export interface NodeCacheKeyResult {
  readonly cacheKey: NodeResultIdentity;
  readonly resolvedParameterValues: Readonly<Record<string, unknown>>;
  readonly upstreamDataVersions: readonly string[];
  /** The keys of upstream nodes that were computed on the way. */
  readonly nodeResultCacheKeys: Readonly<Record<string, NodeResultIdentity>>;
}

export function computeNodeCacheKey(request: NodeCacheKeyRequest): NodeCacheKeyResult {
  const { loadNodeSummary, loadDependencyVersion, onAliasHit, rootIdentityOverrides } = request;
  const nodeResultCacheKeys = new Map<string, NodeResultIdentity>();
  const dependencyVersions = new Map<string, string | undefined>();

  const visitNode = (
    nodeId: string,
    spec: NodeSpec,
    parameterValues: ParameterValues | undefined,
    givenContent?: string,
  ): NodeVisit => {
    const values = resolveNodeParameterValues({
      spec,
      parameterValues,
      loadNodeSummary,
      onAliasHit,
    });
    const renderedContent = givenContent ?? renderNodeContent(spec, values, nodeId);
    const upstreamIds = nodeDependencyIds(spec).values();
    return { nodeId, spec, values, renderedContent, upstreamIds, upstreamDataVersions: [] };
  };

  const root = visitNode(
    request.nodeId,
    request.spec,
    request.parameterValues,
    rootIdentityOverrides?.renderedContent,
  );
  // The nodes from the root to the one being computed. Recursion would overflow the stack on a long
  // chain of nodes.
  const path = [root];
  // Does not contain the root: in a cycle, the root is visited once more as an upstream node.
  const idsOnPath = new Set<string>();

  for (let visit = root; ; visit = path.at(-1)!) {
    const { done, value: id } = visit.upstreamIds.next();
    if (done && visit === root) {
      break;
    }
    if (done) {
      const key = computeNodeResultIdentity(visit);
      path.pop();
      idsOnPath.delete(visit.nodeId);
      nodeResultCacheKeys.set(visit.nodeId, key);
      // In a cycle, the node's stored version was used so far. From now on, its key is used.
      dependencyVersions.set(visit.nodeId, key);
      path.at(-1)!.upstreamDataVersions.push(key);
      continue;
    }
    if (!dependencyVersions.has(id)) {
      const override = request.loadDependencyVersionOverride?.(id) ?? undefined;
      const summary = override === undefined ? loadNodeSummary(id) : undefined;
      if (summary?.spec && hasComputedVersion(summary) && !idsOnPath.has(id)) {
        path.push(visitNode(id, summary.spec, visit.values));
        idsOnPath.add(id);
        continue;
      }
      // Parameters have no version: their values are part of the content of the nodes that use
      // them.
      const hasStoredVersion = summary?.spec && summary.spec.kind !== "parameter";
      const stored = hasStoredVersion ? (loadDependencyVersion(id) ?? undefined) : undefined;
      dependencyVersions.set(id, override ?? stored);
    }
    const version = dependencyVersions.get(id);
    if (version !== undefined) {
      visit.upstreamDataVersions.push(version);
    }
  }

  root.upstreamDataVersions.push(...(rootIdentityOverrides?.additionalUpstreamDataVersions ?? []));
  return {
    cacheKey: computeNodeResultIdentity(root),
    resolvedParameterValues: root.values,
    upstreamDataVersions: root.upstreamDataVersions.sort(),
    nodeResultCacheKeys: Object.fromEntries(nodeResultCacheKeys),
  };
}

/** A node whose upstream versions are being gathered. */
interface NodeVisit {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly values: ParameterValues;
  readonly renderedContent: string;
  readonly upstreamIds: Iterator<string, undefined>;
  readonly upstreamDataVersions: string[];
}

/** Whether downstream nodes use this node's computed key as its version, not a stored version. */
function hasComputedVersion({ nodeType, spec }: NodeSummary): boolean {
  return (
    spec?.kind !== "parameter" &&
    nodeIdentityKind({ nodeType, spec }) === "cacheKey" &&
    nodeDependencyIds(spec).length > 0
  );
}

/** Returns the text that defines what a node computes, filled with its parameter values. */
export function renderNodeContent(
  spec: NodeSpec,
  resolvedParameterValues: ParameterValues,
  nodeId?: string,
): string {
  switch (spec.kind) {
    case "warehouse_query":
    case "local_query":
    case "transform":
      return substituteSqlParameters(
        typeof spec.code === "string" ? spec.code : "",
        resolvedParameterValues,
      );
    case "prebakedTransform":
      return stableJsonStringify(spec.transformation ?? {}) ?? "{}";
    case "external_source":
      return (
        stableJsonStringify({
          connectorId: spec["connectorId"],
          connectorVersion: spec["connectorVersion"],
          sourceKey: spec["sourceKey"],
          connectionId: spec["connectionId"],
          input: templatedSourceInput(spec, resolvedParameterValues),
        }) ?? "{}"
      );
    case "parameter": {
      const value =
        nodeId !== undefined && Object.hasOwn(resolvedParameterValues, nodeId)
          ? resolvedParameterValues[nodeId]
          : undefined;
      return stableJsonStringify(value === undefined ? spec.defaultValue : value) ?? "null";
    }
    default:
      return stableJsonStringify(spec) ?? "{}";
  }
}
