/** The node of the cloud that stands for a managed dataset in an agent's flow, and the name of its table. */
import { createNodeWithVersion } from "../../agent-rpc/node-calls.ts";
import type { AgentRpcCredentials } from "../../agent-rpc/typed-client.ts";
import { errorMessage } from "../../base/error-cause.ts";
import { isPlainRecord, stringOrNull } from "../../base/untyped-values.ts";
import type { DagNode } from "./dag-cache.ts";
import type { LoadableDataset } from "./load-rules.ts";
import { normalizeSnapshotTableName, sanitizeIdentifierChars } from "./sql-identifiers.ts";

export type DatasetNode = DagNode & { readonly nodeVersionId: string };

/** When the cloud refuses a node for the dataset itself, one for its source takes its place. */
export async function createDatasetNode(
  credentials: AgentRpcCredentials,
  dataset: LoadableDataset,
  flowId: string | undefined,
): Promise<DatasetNode> {
  const { datasetId, datasetName: name, source, managedDataset } = dataset;
  const create = async (
    description: string,
    spec: { readonly kind: "managed_dataset_source" | "external_source" },
  ): Promise<DatasetNode> => {
    const { node, version } = await createNodeWithVersion(credentials, {
      type: spec.kind,
      name,
      description,
      ...(flowId && { flowId }),
      spec,
      state: "published",
      creationContext: [{ id: datasetId, type: "dataset", title: name }],
    });
    return {
      nodeId: node.id,
      nodeVersionId: version.id,
      type: spec.kind,
      name,
      description,
      spec: { ...spec, managedDatasetId: managedDataset.id },
      createdAt: new Date().toISOString(),
    };
  };

  try {
    return await create(`Managed dataset: ${name}`, managedDatasetNodeSpec(dataset));
  } catch (error) {
    if ([managedDataset.sourceKind, source.sourceKind].includes("internal_system")) throw error;
    console.warn(
      "[ManagedDatasetLoader] Failed to create managed_dataset_source node; falling back to external_source node built from stored dataset source spec",
      { datasetId, connectorId: source.connectorId, error: errorMessage(error) },
    );
    return create(`Managed dataset source: ${name}`, buildFallbackExternalSourceSpec(dataset));
  }
}

export function managedDatasetTableName(nodeId: string, spec: DagNode["spec"]): string {
  return normalizeSnapshotTableName(
    spec?.outputTableName || `node_${sanitizeIdentifierChars(nodeId)}`,
  );
}

const FIELD_TYPES = [
  [/\b(?:int|integer|bigint|smallint)\b/, "integer"],
  [/\b(?:num|decimal|numeric|double|float|real)\b/, "number"],
  [/\b(?:bool|boolean)\b/, "boolean"],
  [/\btimestamp|datetime\b/, "timestamp"],
  [/\bdate\b/, "date"],
  [/\b(?:json|struct|array|object|record)\b/, "json"],
  [/./s, "string"],
] as const;

export function columnTypeToDcpFieldType(typeName: string) {
  return FIELD_TYPES.find(([words]) => words.test(typeName.toLowerCase()))?.[1] ?? "unknown";
}

const managedDatasetNodeSpec = ({ managedDataset, source }: LoadableDataset) => ({
  kind: "managed_dataset_source" as const,
  engine: "managed",
  managedDatasetId: managedDataset.id,
  materializationVersion: "latest",
  ...(source.outputTableName && { outputTableName: source.outputTableName }),
});

function buildFallbackExternalSourceSpec({ source, columnSchema }: LoadableDataset) {
  const { connectorId, connectorVersion, sourceKey, input, outputTableName } = source;
  const fields = (columnSchema as readonly unknown[])
    .filter(isPlainRecord)
    .map(({ name, type, description }) => ({
      name,
      type: columnTypeToDcpFieldType(stringOrNull(type) ?? ""),
      nullable: true,
      ...(typeof description === "string" && { description }),
    }));
  return {
    kind: "external_source" as const,
    engine: "external",
    connectorId,
    connectorVersion,
    sourceKey,
    input: isPlainRecord(input) ? { ...input } : { value: input },
    ...(outputTableName && { outputTableName }),
    expectedSchema: { fields },
  };
}
