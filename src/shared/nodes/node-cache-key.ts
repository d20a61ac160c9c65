/**
 * Computes under which key a node's result is cached: from the node's own content, filled with its
 * parameter values, and from the versions of the data that it reads. A new run of a warehouse query
 * or another parameter value so changes the keys of the nodes that use it, and of no others.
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

/** The loaders may be asked for one node several times. */
export interface NodeCacheKeyRequest {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly parameterValues?: ParameterValues | undefined;
  readonly loadNodeSummary: NodeSummaryLoader;
  /** The data version of the node's latest stored result. */
  readonly loadDependencyVersion: DataVersionLoader;
  /** A version from here wins over the stored one. */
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
  /** The keys of the upstream nodes that were computed on the way. */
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
  // The way from the root to the node at work. Recursion would overflow the stack on a long chain.
  const path = [root];
  // The root is missing here: in a cycle through it, it is visited once more as an upstream node.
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
      // In a cycle this replaces the stored version that stood in for the key.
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
      // A parameter has no version: its value counts where it is used.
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

/** Whether the nodes below take the node's computed key for its version, not a stored one. */
function hasComputedVersion({ nodeType, spec }: NodeSummary): boolean {
  return (
    spec?.kind !== "parameter" &&
    nodeIdentityKind({ nodeType, spec }) === "cacheKey" &&
    nodeDependencyIds(spec).length > 0
  );
}

/** The text that says what a node computes. */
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
