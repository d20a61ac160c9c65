/** Which tagged datasets are loaded, and which of them stop the turn instead. */
import { Data } from "effect";
import type {
  DatasetSourceContext,
  ManagedDatasetFreshness,
} from "../../agent-rpc/records/managed-datasets.ts";
import type { ContextItemOf } from "../context/context-items.ts";
import { textOf } from "../context/item-fields.ts";
import { taggedDatasetFailureMessages } from "./failure-messages.ts";

export class ManagedDatasetLoadError extends Data.TaggedError("ManagedDatasetLoadError")<{
  readonly message: string;
}> {}

/** Its message is meant for the user. */
export class ManagedDatasetFreshnessError extends Data.TaggedError("ManagedDatasetFreshnessError")<{
  readonly message: string;
}> {}

type DatasetItem = ContextItemOf<"dataset">;
export type SourceRunner = DatasetSourceContext["source"]["runner"];

export interface LoadableDataset extends DatasetSourceContext {
  readonly managedDataset: NonNullable<DatasetSourceContext["managedDataset"]>;
}

export interface FreshReceipt extends ManagedDatasetFreshness {
  readonly status: "fresh";
  readonly observationAt: string;
  readonly freshnessMaxAgeSeconds: number;
}

export function datasetIdOf(item: DatasetItem): string | undefined {
  return textOf(item.metadata?.id ?? item.id);
}

/** A dataset that the user has named does not count as one that came with a project. */
export function selectTaggedDatasetIds(items: readonly DatasetItem[]) {
  const idsOf = (chosen: readonly DatasetItem[]) =>
    new Set(chosen.flatMap((item) => datasetIdOf(item) ?? []));
  const explicit = idsOf(items.filter((item) => !item.metadata?.expandedFromProjectId));
  return {
    explicitDatasetIds: [...explicit],
    projectExpandedDatasetIds: [...idsOf(items)].filter((id) => !explicit.has(id)),
  };
}

/** A table of an earlier turn may still be there, and must not pass for the dataset. */
export function assertDatasetAccess(
  items: readonly DatasetItem[],
  contexts: ReadonlyMap<string, DatasetSourceContext>,
  readableInWarehouse: readonly string[],
): void {
  const refusal = (why: string) =>
    new ManagedDatasetLoadError({ message: `${why}. Refusing to continue with any cached table.` });
  for (const item of items) {
    const id = datasetIdOf(item);
    if (id === undefined) continue;
    if (!contexts.has(id) && !readableInWarehouse.includes(id)) {
      throw refusal(`Tagged dataset ${id} has no authorized source or warehouse access`);
    }
    if (item.metadata?.isDcpManaged && !contexts.get(id)?.managedDataset) {
      throw refusal(`Tagged managed dataset ${id} has no authorized saved snapshot`);
    }
  }
}

export function matchesSourceRunner(
  context: DatasetSourceContext | undefined,
  runner: SourceRunner | undefined,
): boolean {
  return runner === undefined || context?.source.runner === runner;
}

/** The client has already refused every kind of source that cannot be loaded. */
export function isLoadableManagedDataset(
  context: DatasetSourceContext | undefined,
): context is LoadableDataset {
  if (!context?.managedDataset?.id) return false;
  const { currentMaterializationId, materialization } = context.managedDataset;
  return (
    Boolean(currentMaterializationId || materialization) &&
    !isExcludedManagedConnector(context.source.connectorId)
  );
}

const isExcludedManagedConnector = (id: string) => id === "csv-file" || id === "notion";

/** Leaving out a dataset is harmless only when nobody relies on its freshness. */
export function withinProjectLimit(datasets: readonly LoadableDataset[], limit: number) {
  const skipped = datasets.slice(limit);
  if (skipped.some(({ managedDataset }) => managedDataset.freshness)) {
    throw notFresh("tooManyTaggedDatasets");
  }
  if (skipped.length > 0) {
    console.warn(
      "[ManagedDatasetLoader] Skipping project-expanded managed datasets over the per-turn limit",
      { limit, skipped: skipped.map(({ datasetId, datasetName }) => ({ datasetId, datasetName })) },
    );
  }
  return datasets.slice(0, limit);
}

/** Nothing for a dataset without a receipt: it is loaded, and the model is told so. */
export function verifyFreshness({ managedDataset }: LoadableDataset): FreshReceipt | undefined {
  const { freshness, materialization: saved } = managedDataset;
  if (freshness === undefined) return undefined;
  const { status, snapshot, observationAt, freshnessMaxAgeSeconds } = freshness;
  if (status !== "fresh") throw notFresh(status);
  if (
    !saved?.nodeRunId ||
    snapshot.id !== saved.id ||
    snapshot.version !== saved.materializationVersion
  ) {
    throw notFresh("snapshotMismatch");
  }
  if (observationAt === null || freshnessMaxAgeSeconds === null) throw notFresh("unverified");
  return { ...freshness, status, observationAt, freshnessMaxAgeSeconds };
}

const notFresh = (key: keyof typeof taggedDatasetFailureMessages) =>
  new ManagedDatasetFreshnessError({ message: taggedDatasetFailureMessages[key] });
