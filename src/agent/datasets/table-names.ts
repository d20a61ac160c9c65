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

interface NamedTable {
  readonly tableName: string;
  /**
   * The id of the dataset in the table or, if there is none, of the node that created the table.
   */
  readonly content: string;
}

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
  const ofCsvFiles = Array.from(loadedCsvDatasets, ({ tableName, datasetId }) => ({
    tableName,
    content: datasetId,
  }));
  const tables = [...ofCsvFiles, ...[...otherChats, cache].flatMap(tablesOfCache)];
  return new Map(
    tagged.map((dataset) => {
      const own = ownTable(dataset);
      const node = findManagedDatasetNode(cache.nodes, own.content);
      const known = node && tableOfNode(node);
      const wanted = known && !isTableNameTaken(known, tables) ? known : own;
      const tableName = wanted.tableName && uniqueTableName(wanted, tables);
      tables.push({ ...wanted, tableName });
      return [dataset.datasetId, tableName];
    }),
  );
}

/** Returns the table that the dataset gets if no other dataset has the name. */
function ownTable(dataset: TaggedDataset): NamedTable {
  const { datasetId, datasetName, source, managedDataset } = dataset;
  return isLocalCsvDataset(dataset)
    ? { tableName: datasetName.toLowerCase().replace(/[^a-z0-9]+/g, "_"), content: datasetId }
    : {
        tableName: normalizeSnapshotTableName(source.outputTableName ?? ""),
        content: managedDataset?.id ?? datasetId,
      };
}

export function managedDatasetTableName(nodeId: string, spec: DagNode["spec"]): string {
  return normalizeSnapshotTableName(
    stringOrNull(spec?.outputTableName) || `node_${sanitizeIdentifierChars(nodeId)}`,
  );
}

function tableOfNode(node: DagNode): NamedTable {
  const tableName = managedDatasetTableName(String(node.nodeId), node.spec);
  return { tableName, content: contentOf(node) };
}

function tablesOfCache({ nodes, sessionTableMappings = [] }: DagCache): NamedTable[] {
  const contents = new Map(nodes.map((node) => [node.nodeId, contentOf(node)]));
  const mapped = sessionTableMappings.map(({ tableName, nodeId }) => ({
    tableName: String(tableName),
    content: contents.get(nodeId) ?? nodeId,
  }));
  return [...nodes.map(tableOfNode), ...mapped];
}

/** In the caches of earlier versions, two datasets can share a table. Then the first one owns it. */
function isTableNameTaken({ tableName, content }: NamedTable, tables: readonly NamedTable[]) {
  const name = tableName.toLowerCase();
  const owner = tables.find((table) => table.tableName.toLowerCase() === name);
  return owner !== undefined && owner.content !== content;
}

/**
 * Returns the wanted name or, if it is taken, the first free one of "orders_2", "orders_3" and so
 * on.
 */
function uniqueTableName(wanted: NamedTable, tables: readonly NamedTable[]): string {
  let { tableName } = wanted;
  for (let number = 2; isTableNameTaken({ ...wanted, tableName }, tables); number++) {
    const ending = `_${number}`;
    tableName = wanted.tableName.slice(0, MAX_IDENTIFIER_LENGTH - ending.length) + ending;
  }
  return tableName;
}

/**
 * Returns the id of the dataset that a node loads, or else the id of the node. For a local CSV
 * file, `localSourceRef` is the id of the dataset.
 */
function contentOf({ nodeId, spec }: DagNode): string {
  const ids = [spec?.managedDatasetId, recordOrEmpty(spec?.input)["localSourceRef"]];
  return ids.find(isNonEmptyString) ?? nodeId;
}
