/**
 * Names the tables of tagged datasets, so that no dataset overwrites the table of another. DuckDB
 * ignores letter case in names, and all chats of a repository folder share one database.
 */
import type { DatasetSourceContext } from "../../agent-rpc/records/managed-datasets.ts";
import { isNonEmptyString, recordOrEmpty, stringOrNull } from "../../base/untyped-values.ts";
import type { PreloadedCsvDataset } from "../records.ts";
import { type DagCache, type DagNode, findManagedDatasetNode } from "./dag-cache.ts";
import { isLocalCsvDataset } from "./local-csv-input.ts";
import {
  MAX_IDENTIFIER_LENGTH,
  normalizeSnapshotTableName,
  sanitizeIdentifierChars,
} from "./sql-identifiers.ts";

type TaggedDataset = Pick<
  DatasetSourceContext,
  "datasetId" | "datasetName" | "source" | "managedDataset"
>;

/**
 * Returns the table names of a chat's datasets, by dataset id. A managed dataset keeps the table of
 * its node. The others get their names in the order in which the user tagged them.
 *
 * `tagged` must have all datasets of the chat in that order, whatever their kind, and also those that
 * are not loaded. Then each dataset gets the same name again when the chat goes on in a new database,
 * such as the next day. The name is empty if the table will be named after its new node.
 */
export function datasetTableNames(
  tagged: readonly TaggedDataset[],
  cache: DagCache,
  otherChats: readonly DagCache[],
  loadedCsvDatasets: Iterable<PreloadedCsvDataset>,
): ReadonlyMap<string, string> {
  const owners = new TableOwners();
  for (const { tableName, datasetId } of loadedCsvDatasets) owners.add(tableName, datasetId);
  for (const other of [...otherChats, cache]) addTablesOfCache(owners, other);
  return new Map(
    tagged.map((dataset) => {
      const owner = ownerIdOf(dataset);
      const node = findManagedDatasetNode(cache.nodes, owner);
      const known = node && managedDatasetTableName(node.nodeId, node.spec);
      const wanted = known && owners.isFree(known, owner) ? known : wantedTableName(dataset);
      return [dataset.datasetId, wanted && owners.addUnique(wanted, owner)];
    }),
  );
}

/** Returns the name of the dataset's table if no other dataset has it. */
function wantedTableName(dataset: TaggedDataset): string {
  return isLocalCsvDataset(dataset)
    ? dataset.datasetName.toLowerCase().replace(/[^a-z0-9]+/g, "_")
    : normalizeSnapshotTableName(dataset.source.outputTableName ?? "");
}

export function managedDatasetTableName(nodeId: string, spec: DagNode["spec"]): string {
  return normalizeSnapshotTableName(
    stringOrNull(spec?.outputTableName) || `node_${sanitizeIdentifierChars(nodeId)}`,
  );
}

/**
 * Knows which dataset each table belongs to, by the id that `ownerIdOf` returns. Tables without a
 * dataset belong to the node that created them.
 */
class TableOwners {
  readonly #owners = new Map<string, string>();

  isFree(tableName: string, owner: string): boolean {
    return (this.#owners.get(tableName.toLowerCase()) ?? owner) === owner;
  }

  /** In the caches of earlier versions, two datasets can share a table. Then the first one owns it. */
  add(tableName: string, owner: string): void {
    if (this.isFree(tableName, owner)) this.#owners.set(tableName.toLowerCase(), owner);
  }

  /** Adds and returns the first free name of "orders", "orders_2", "orders_3" and so on. */
  addUnique(wanted: string, owner: string): string {
    let tableName = wanted;
    for (let number = 2; !this.isFree(tableName, owner); number++) {
      const ending = `_${number}`;
      tableName = wanted.slice(0, MAX_IDENTIFIER_LENGTH - ending.length) + ending;
    }
    this.add(tableName, owner);
    return tableName;
  }
}

function addTablesOfCache(owners: TableOwners, cache: DagCache): void {
  const { nodes, sessionTableMappings = [] } = cache;
  const ownerIds = new Map(nodes.map((node) => [node.nodeId, ownerIdOfNode(node)]));
  for (const node of nodes) {
    owners.add(managedDatasetTableName(String(node.nodeId), node.spec), ownerIdOfNode(node));
  }
  for (const { tableName, nodeId } of sessionTableMappings) {
    owners.add(String(tableName), ownerIds.get(nodeId) ?? nodeId);
  }
}

function ownerIdOf(dataset: TaggedDataset): string {
  const { datasetId, managedDataset } = dataset;
  return isLocalCsvDataset(dataset) ? datasetId : (managedDataset?.id ?? datasetId);
}

/** Returns what `ownerIdOf` returns for the dataset that the node loads, or else the node's id. */
function ownerIdOfNode({ nodeId, spec }: DagNode): string {
  const ids = [spec?.managedDatasetId, recordOrEmpty(spec?.input)["localSourceRef"]];
  return ids.find(isNonEmptyString) ?? nodeId;
}
