/**
 * Computes under which key a node's result is cached: from the node's own content, filled with its
 * parameter values, and from the versions of the data that it reads. A new run of a warehouse query
 * or another parameter value so changes the keys of the nodes that use it, and of no others.
 */
import { stableJsonStringify } from "../hashing.ts";
import { templatedSourceInput } from "./input-templates.ts";
import {
  type NodeResultIdentity,
  computeNodeResultIdentity,
  nodeIdentityKind,
} from "./node-identity.ts";
import { type NodeSpec, type NodeSummaryLoader, nodeDependencyIds } from "./node-spec.ts";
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
  const { nodeId, spec, loadNodeSummary, loadDependencyVersion, onAliasHit } = request;
  const computedKeys = new Map<string, NodeResultIdentity>();
  const dependencyVersions = new Map<string, string | undefined>();
  const keysBeingComputed = new Set<string>();

  const resolveValues = (of: NodeSpec, parameterValues: ParameterValues | undefined) =>
    resolveNodeParameterValues({ spec: of, parameterValues, loadNodeSummary, onAliasHit });

  const upstreamVersions = (of: NodeSpec, values: ParameterValues): string[] =>
    nodeDependencyIds(of)
      .map((id) => dependencyVersion(id, values))
      .filter((version) => typeof version === "string");

  function dependencyVersion(id: string, values: ParameterValues): string | undefined {
    if (!dependencyVersions.has(id)) {
      const version = request.loadDependencyVersionOverride?.(id) ?? ownVersion(id, values);
      // In a cycle the inner visit has entered the stored version, which this one replaces.
      dependencyVersions.set(id, version);
    }
    return dependencyVersions.get(id);
  }

  function ownVersion(id: string, values: ParameterValues): string | undefined {
    const summary = loadNodeSummary(id);
    if (!summary?.spec || summary.spec.kind === "parameter") {
      return undefined; // A parameter's value counts where it is used.
    }
    return nodeIdentityKind({ nodeType: summary.nodeType, spec: summary.spec }) ===
      "resultIdentity" || nodeDependencyIds(summary.spec).length === 0
      ? (loadDependencyVersion(id) ?? undefined)
      : computedKey(id, summary.spec, values);
  }

  function computedKey(id: string, of: NodeSpec, values: ParameterValues): string | undefined {
    if (computedKeys.has(id)) {
      return computedKeys.get(id);
    }
    if (keysBeingComputed.has(id)) {
      return loadDependencyVersion(id) ?? undefined;
    }
    keysBeingComputed.add(id);
    const ownValues = resolveValues(of, values);
    const key = computeNodeResultIdentity({
      nodeId: id,
      spec: of,
      renderedContent: renderNodeContent(of, ownValues, id),
      upstreamDataVersions: upstreamVersions(of, ownValues).toSorted(),
    });
    keysBeingComputed.delete(id);
    computedKeys.set(id, key);
    return key;
  }

  const overrides = request.rootIdentityOverrides;
  const resolvedParameterValues = resolveValues(spec, request.parameterValues);
  const renderedContent =
    overrides?.renderedContent ?? renderNodeContent(spec, resolvedParameterValues, nodeId);
  const upstreamDataVersions = [
    ...upstreamVersions(spec, resolvedParameterValues),
    ...(overrides?.additionalUpstreamDataVersions ?? []),
  ].sort();
  return {
    cacheKey: computeNodeResultIdentity({ nodeId, spec, renderedContent, upstreamDataVersions }),
    resolvedParameterValues,
    upstreamDataVersions,
    nodeResultCacheKeys: Object.fromEntries(computedKeys),
  };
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
