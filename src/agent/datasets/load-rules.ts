/**
 * Decides which of the datasets that the user has tagged in the chat are loaded, and which ones
 * stop the turn.
 */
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

/** The message is shown to the user. */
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

/** Separates the datasets that the user tagged from those that only came with a tagged project. */
export function selectTaggedDatasetIds(items: readonly DatasetItem[]) {
  const idsOf = (chosen: readonly DatasetItem[]) =>
    new Set(chosen.flatMap((item) => datasetIdOf(item) ?? []));
  const explicit = idsOf(items.filter((item) => !item.metadata?.expandedFromProjectId));
  return {
    explicitDatasetIds: [...explicit],
    projectExpandedDatasetIds: [...idsOf(items)].filter((id) => !explicit.has(id)),
  };
}

/**
 * Fails if the agent may not read a tagged dataset. Otherwise the agent could use an old table that
 * an earlier turn has left.
 */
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

/**
 * Does not check the kind of source, because the RPC client rejects kinds that cannot be loaded.
 */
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

/**
 * Skips the datasets over the limit. But stops the turn if the freshness of a skipped dataset must
 * be verified.
 */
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

/**
 * Returns nothing for a dataset without a freshness receipt. It is still loaded, and the model is
 * told that its freshness is not verified.
 */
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
