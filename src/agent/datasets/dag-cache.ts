/** The nodes that an agent has made. The `kelto` tool keeps the same file, so what we do not know stays as it is. */
import { errorMessage, hasErrorCode } from "../../base/error-cause.ts";
import { readPlainFile } from "../../base/read-plain-file.ts";
import { replaceFile } from "../../base/replace-file.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { dagCachePath, type WorkDirContext } from "../work-dir/work-dir-context.ts";

/** As far as the loader of managed datasets reads or writes it. */
export interface DagCache {
  readonly nodes: DagNode[];
  lastUpdated: string;
  sessionTableMappings?: { tableName: string; nodeId: string; createdAt: string }[];
}

export interface DagNode {
  readonly nodeId: string;
  readonly nodeVersionId?: string;
  readonly type: string;
  readonly name?: string;
  readonly description?: string;
  readonly spec?: { readonly managedDatasetId?: string; readonly outputTableName?: string };
  lastSuccessfulRunId?: string;
  readonly createdAt?: string;
}

/** A file that is missing or damaged counts as an empty cache. */
export function readAgentDagCache(workDir: WorkDirContext, agentId: string): DagCache {
  const path = dagCachePath(workDir, agentId);
  try {
    const stored: unknown = JSON.parse(readPlainFile(path));
    if (isDagCache(stored)) return stored;
    throw new Error("It has another form");
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT")) {
      console.warn("[ManagedDatasetLoader] Ignoring unreadable DAG cache:", errorMessage(error));
    }
    const lastUpdated = new Date().toISOString();
    const empty = { version: "1.0", agentId, nodes: [], visualizations: [], lastUpdated };
    return empty;
  }
}

export function writeAgentDagCache(workDir: WorkDirContext, agentId: string, cache: DagCache) {
  return replaceFile(dagCachePath(workDir, agentId), JSON.stringify(cache, null, 2));
}

export function findManagedDatasetNode(nodes: readonly DagNode[], managedDatasetId: string) {
  return nodes.find(
    (node): node is DagNode & { readonly nodeVersionId: string } =>
      Boolean(node.nodeVersionId) &&
      ["managed_dataset_source", "external_source"].includes(node.type) &&
      node.spec?.managedDatasetId === managedDatasetId,
  );
}

export function recordSessionTableMapping(
  cache: DagCache,
  tableName: string,
  nodeId: string,
): void {
  const mappings = (cache.sessionTableMappings ??= []);
  const at = mappings.findIndex((old) => old.tableName === tableName || old.nodeId === nodeId);
  mappings[at < 0 ? mappings.length : at] = {
    tableName,
    nodeId,
    createdAt: new Date().toISOString(),
  };
}

function isDagCache(value: unknown): value is DagCache {
  const isRecordList = (list: unknown) => Array.isArray(list) && list.every(isPlainRecord);
  return (
    isPlainRecord(value) &&
    isRecordList(value["nodes"]) &&
    isRecordList(value["sessionTableMappings"] ?? [])
  );
}
