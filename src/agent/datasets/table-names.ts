/**
 * Finds free table names, so that no dataset overwrites the table of another. DuckDB ignores letter
 * case in names, and all chats of a repository folder share one database.
 */
import { isNonEmptyString, recordOrEmpty, stringOrNull } from "../../base/untyped-values.ts";
import type { PreloadedCsvDataset } from "../records.ts";
import type { DagCache, DagNode } from "./dag-cache.ts";
import {
  MAX_IDENTIFIER_LENGTH,
  normalizeSnapshotTableName,
  sanitizeIdentifierChars,
} from "./sql-identifiers.ts";

export interface NamedTable {
  readonly tableName: string;
  /**
   * The id of the dataset in the table or, if there is none, of the node that created the table.
   */
  readonly content: string;
}

export function managedDatasetTableName(nodeId: string, spec: DagNode["spec"]): string {
  return normalizeSnapshotTableName(
    stringOrNull(spec?.outputTableName) || `node_${sanitizeIdentifierChars(nodeId)}`,
  );
}

export function tableOfNode(node: DagNode): NamedTable {
  const tableName = managedDatasetTableName(String(node.nodeId), node.spec);
  return { tableName, content: contentOf(node) };
}

export function tablesOfCache({ nodes, sessionTableMappings = [] }: DagCache): NamedTable[] {
  const contents = new Map(nodes.map((node) => [node.nodeId, contentOf(node)]));
  const mapped = sessionTableMappings.map(({ tableName, nodeId }) => ({
    tableName: String(tableName),
    content: contents.get(nodeId) ?? nodeId,
  }));
  return [...nodes.map(tableOfNode), ...mapped];
}

export function tableOfLocalCsv(dataset: Pick<PreloadedCsvDataset, "tableName" | "datasetId">) {
  return { tableName: dataset.tableName, content: dataset.datasetId };
}

export function isTableNameTaken(
  { tableName, content }: NamedTable,
  tables: readonly NamedTable[],
) {
  const name = tableName.toLowerCase();
  return tables.some(
    (other) => other.tableName.toLowerCase() === name && other.content !== content,
  );
}

/**
 * Returns the wanted name or, if it is taken, the first free one of "orders_2", "orders_3" and so
 * on.
 */
export function uniqueTableName(wanted: NamedTable, tables: readonly NamedTable[]): string {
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
