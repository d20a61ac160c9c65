/**
 * Computes the identity of a node's result: a hash of everything that determines the result. Stored
 * results are found by their identity, so a change to a hashed record here would lose them all.
 */
import { sha256Hex, stableJsonStringify } from "../../base/hashing.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import type { NodeSpec } from "./node-spec.ts";

/** `node-data:` and 16 hexadecimal digits. */
export type NodeResultIdentity = `node-data:${string}`;

/** The fields of a plugin source's fingerprint that identify its data. */
export interface SourceFingerprint {
  readonly keyParts: readonly string[];
  readonly strength: "strong" | "weak" | "ttl" | "none";
  readonly observedAt: string;
  readonly expiresAt?: string | null | undefined;
}

export interface PushdownHints {
  readonly filters?: unknown;
  readonly limit?: unknown;
  readonly projection?: unknown;
}

export interface DcpSourceIdentityRequest {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly renderedContent: string;
  readonly upstreamDataVersions?: readonly string[] | undefined;
  readonly normalizedInput?: unknown;
  readonly pushdownHints?: PushdownHints | null | undefined;
  readonly sourceFingerprint?: SourceFingerprint | null | undefined;
  readonly executionNonce?: string | undefined;
}

export function computeNodeResultIdentity(request: {
  readonly nodeId: string;
  readonly spec: NodeSpec;
  readonly renderedContent: string;
  readonly upstreamDataVersions?: readonly string[] | undefined;
}): NodeResultIdentity {
  const { spec, upstreamDataVersions = [] } = request;
  switch (spec.kind) {
    case "managed_dataset_source": {
      const { managedDatasetId, materializationVersion } = spec;
      return managedDatasetDataIdentity({
        managedDatasetId: typeof managedDatasetId === "string" ? managedDatasetId : "",
        materializationVersion:
          typeof materializationVersion === "number" ? materializationVersion : "latest",
      });
    }
    case "external_source":
      return dcpSourceDataIdentityWithoutFingerprint(request);
    default:
      return nodeDataIdentity({ ...request, upstreamDataVersions });
  }
}

export function nodeDataIdentity(request: {
  readonly nodeId: string;
  readonly renderedContent: string;
  readonly upstreamDataVersions: readonly string[];
}): NodeResultIdentity {
  const { nodeId, renderedContent, upstreamDataVersions } = request;
  return identityOf({
    nodeId,
    renderedContent,
    upstreamDataVersions: upstreamDataVersions.toSorted(),
  });
}

export function managedDatasetDataIdentity(request: {
  readonly managedDatasetId: string;
  readonly materializationVersion?: number | "latest" | undefined;
}): NodeResultIdentity {
  return identityOf({
    protocolVersion: "managed-dataset-v1",
    managedDatasetId: request.managedDatasetId,
    materializationVersion: request.materializationVersion ?? "latest",
  });
}

export function dcpSourceDataIdentity(request: DcpSourceIdentityRequest): NodeResultIdentity {
  return identityOf(buildDcpSourceIdentityPayload(request));
}

/** Used for cache keys, because a source's fingerprint is known only after the source has run. */
export function dcpSourceDataIdentityWithoutFingerprint(
  request: DcpSourceIdentityRequest,
): NodeResultIdentity {
  return dcpSourceDataIdentity({ ...request, sourceFingerprint: null });
}

export function buildDcpSourceIdentityPayload(request: DcpSourceIdentityRequest) {
  const { spec, sourceFingerprint, pushdownHints } = request;
  return {
    protocolVersion: "dcp-source-v1",
    nodeId: request.nodeId,
    connectorId: spec["connectorId"],
    connectorVersion: spec["connectorVersion"],
    sourceKey: spec["sourceKey"],
    connectionId: spec["connectionId"] ?? null,
    normalizedInput: request.normalizedInput ?? spec.input,
    renderedContent: request.renderedContent,
    options: spec["options"] ?? null,
    pushdownHints: pushdownHints ? pushdownHintsIdentity(pushdownHints) : null,
    upstreamDataVersions: (request.upstreamDataVersions ?? []).toSorted(),
    sourceFingerprint: sourceFingerprint
      ? sourceFingerprintIdentityParts(sourceFingerprint, request.executionNonce)
      : null,
  };
}

export function pushdownHintsIdentity({ filters, limit, projection }: PushdownHints) {
  return { filters: filters ?? null, limit: limit ?? null, projection: projection ?? null };
}

/**
 * Leaves out the times of a fingerprint of strength `ttl`, because the data counts as unchanged
 * until the fingerprint expires. A fingerprint of strength `none` gives every execution its own
 * identity.
 */
export function sourceFingerprintIdentityParts(
  { keyParts, strength, expiresAt, observedAt }: SourceFingerprint,
  executionNonce?: string,
) {
  return {
    keyParts: strength === "ttl" ? keyParts.filter((part) => !TIME_PART.test(part)) : keyParts,
    strength,
    expiresAt: strength === "ttl" ? null : (expiresAt ?? null),
    noneExecutionNonce: strength === "none" ? (executionNonce ?? observedAt) : null,
  };
}

const TIME_PART = /^(?:(?:ttl-)?expires|observed)(?:-?at)?:/i;

/** Whether a node's results are identified by the id of their run, or by a computed cache key. */
export type NodeIdentityKind = "resultIdentity" | "cacheKey";

const IDENTITY_KINDS: Readonly<Record<string, NodeIdentityKind>> = {
  warehouse_query: "resultIdentity",
  external_source: "resultIdentity",
  managed_dataset_source: "resultIdentity",
  local_query: "cacheKey",
  transform: "cacheKey",
  prebakedTransform: "cacheKey",
  parameter: "cacheKey",
};

interface TypedNode {
  readonly nodeType: string | null | undefined;
  readonly spec?: unknown;
}

export function nodeIdentityKind({ nodeType, spec }: TypedNode): NodeIdentityKind {
  const kind = isPlainRecord(spec) ? spec["kind"] : undefined;
  return identityKindOf(kind) ?? identityKindOf(nodeType) ?? "cacheKey";
}

function identityKindOf(name: unknown): NodeIdentityKind | undefined {
  return typeof name === "string" && Object.hasOwn(IDENTITY_KINDS, name)
    ? IDENTITY_KINDS[name]
    : undefined;
}

/** Returns what downstream nodes use as the version of a stored run's data. */
export function nodeRunDataVersion(
  node: TypedNode & {
    readonly run:
      | { readonly id: string; readonly cacheKey?: string | null | undefined }
      | null
      | undefined;
  },
): string | undefined {
  return nodeIdentityKind(node) === "resultIdentity"
    ? node.run?.id
    : (node.run?.cacheKey ?? undefined);
}

function identityOf(payload: object): NodeResultIdentity {
  return `node-data:${sha256Hex(stableJsonStringify(payload) ?? "{}").slice(0, 16)}`;
}
