/**
 * The identity of a node's result. Equal records give equal identities on every machine and in
 * every run, and stored results are found by them: a change to a payload here loses them all.
 */
import { sha256Hex, stableJsonStringify } from "../../base/hashing.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import type { NodeSpec } from "./node-spec.ts";

/** `node-data:` and 16 hexadecimal digits. */
export type NodeResultIdentity = `node-data:${string}`;

/** The part of a plugin source's fingerprint that says which data it stands for. */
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

/** The form that cache keys use: a fingerprint is known only once the source has run. */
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
 * A fingerprint with a time to live stands for the same data as long as it lives, so its times do
 * not count; one of strength `none` makes every execution distinct.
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

/** Whether results are known by the run that made them or by a key computed from their content. */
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

/** What the nodes below take as the version of a stored run's data. */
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
