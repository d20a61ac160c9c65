/**
 * Finds or creates the node of a managed dataset. An agent's data flow consists of nodes, which the
 * cloud stores and runs.
 */
import { createNodeWithVersion } from "../../agent-rpc/node-calls.ts";
import type { AgentRpcCredentials } from "../../agent-rpc/typed-client.ts";
import { errorMessage } from "../../base/error-cause.ts";
import { isPlainRecord, stringOrNull } from "../../base/untyped-values.ts";
import { type DagCache, type DagNode, findManagedDatasetNode } from "./dag-cache.ts";
import type { LoadableDataset } from "./load-rules.ts";
import { managedDatasetTableName } from "./table-names.ts";

export type DatasetNode = DagNode & { readonly nodeVersionId: string };

interface FlowAccess extends AgentRpcCredentials {
  readonly flowId?: string | undefined;
}

/** Returns the dataset's node of an earlier turn, or creates one if none has this table name. */
export async function datasetNodeFor(
  load: FlowAccess,
  dataset: LoadableDataset,
  cache: DagCache,
  outputTableName: string | undefined,
): Promise<DatasetNode> {
  const known = findManagedDatasetNode(cache.nodes, dataset.managedDataset.id);
  if (known && managedDatasetTableName(known.nodeId, known.spec) === outputTableName) return known;
  const source = { ...dataset.source, outputTableName };
  return createDatasetNode(load, { ...dataset, source });
}

/**
 * Creates a node for the dataset itself or, if the cloud refuses that, for the dataset's source.
 */
async function createDatasetNode(load: FlowAccess, dataset: LoadableDataset): Promise<DatasetNode> {
  const { datasetId, datasetName: name, source, managedDataset } = dataset;
  const create = async (
    description: string,
    spec: { readonly kind: "managed_dataset_source" | "external_source" },
  ): Promise<DatasetNode> => {
    const { node, version } = await createNodeWithVersion(load, {
      type: spec.kind,
      name,
      description,
      ...(load.flowId && { flowId: load.flowId }),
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

const FIELD_TYPES = [
  [/\b(?:int|integer|bigint|smallint)\b/, "integer"],
  [/\b(?:num|decimal|numeric|double|float|real)\b/, "number"],
  [/\b(?:bool|boolean)\b/, "boolean"],
  [/\btimestamp|datetime\b/, "timestamp"],
  [/\bdate\b/, "date"],
  [/\b(?:json|struct|array|object|record)\b/, "json"],
  [/./s, "string"],
] as const;

/** Returns what connector plugins (DCP) call this SQL column type. */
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
