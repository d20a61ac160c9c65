/**
 * Reads and writes an agent's DAG cache: the file that lists the nodes of its data flow, such as
 * loaded datasets. The `kelto` tool writes this file too, so fields that are unknown here are kept.
 */
import { errorMessage, hasErrorCode } from "../../base/error-cause.ts";
import { readFolderLinkFree, readLinkFree, writeLinkFree } from "../../base/link-free-files.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { dagCachePath, type WorkDirContext } from "../work-dir/work-dir-context.ts";

/** The fields of the cache that the loader of managed datasets uses. */
export interface DagCache {
  readonly nodes: DagNode[];
  lastUpdated: string;
  sessionTableMappings?: { tableName: string; nodeId: string; createdAt: string }[] | undefined;
}

export interface DagNode {
  readonly nodeId: string;
  readonly nodeVersionId?: string;
  readonly type: string;
  readonly name?: string;
  readonly description?: string;
  readonly spec?: {
    readonly managedDatasetId?: string;
    readonly outputTableName?: string;
    readonly input?: unknown;
  };
  lastSuccessfulRunId?: string;
  readonly createdAt?: string;
}

/** Returns an empty cache if the file is missing or damaged. */
export function readAgentDagCache(workDir: WorkDirContext, agentId: string): DagCache {
  const empty = { version: "1.0", agentId, nodes: [], visualizations: [], lastUpdated: now() };
  return readDagCache(dagCachePath(workDir, agentId)) ?? empty;
}

/** Returns the caches of the other chats that have worked in this folder. */
export function readOtherDagCaches(workDir: WorkDirContext, agentId: string): DagCache[] {
  const own = dagCachePath(workDir, agentId);
  const paths = readFolderLinkFree(workDir.absoluteDir)
    .filter(({ name }) => /^dag-.*\.json$/.test(name))
    .map(({ name }) => workDir.resolve(name));
  return paths.flatMap((path) => (path === own ? [] : (readDagCache(path) ?? [])));
}

function readDagCache(path: string): DagCache | undefined {
  try {
    const stored: unknown = JSON.parse(readLinkFree(path));
    if (isDagCache(stored)) return stored;
    throw new Error("It has another form");
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT")) {
      console.warn("[ManagedDatasetLoader] Ignoring unreadable DAG cache:", errorMessage(error));
    }
    return undefined;
  }
}

export function writeAgentDagCache(workDir: WorkDirContext, agentId: string, cache: DagCache) {
  return writeLinkFree(dagCachePath(workDir, agentId), JSON.stringify(cache, null, 2));
}

export function findManagedDatasetNode(
  nodes: readonly DagNode[],
  managedDatasetId: string | undefined,
) {
  return nodes.find(
    (node): node is DagNode & { readonly nodeVersionId: string } =>
      Boolean(node.nodeVersionId) &&
      ["managed_dataset_source", "external_source"].includes(node.type) &&
      node.spec?.managedDatasetId === managedDatasetId,
  );
}

/** Adds the node. It replaces an earlier node of the same dataset. */
export function recordManagedDatasetNode(cache: DagCache, node: DagNode): void {
  const { nodes, sessionTableMappings } = cache;
  const known = findManagedDatasetNode(nodes, node.spec?.managedDatasetId);
  if (known === node) return;
  nodes[known ? nodes.indexOf(known) : nodes.length] = node;
  cache.sessionTableMappings = sessionTableMappings?.filter(
    ({ nodeId }) => nodeId !== known?.nodeId,
  );
}

export function recordSessionTableMapping(
  cache: DagCache,
  tableName: string,
  nodeId: string,
): void {
  const mappings = (cache.sessionTableMappings ??= []);
  const at = mappings.findIndex((old) => old.tableName === tableName || old.nodeId === nodeId);
  mappings[at < 0 ? mappings.length : at] = { tableName, nodeId, createdAt: now() };
}

const now = () => new Date().toISOString();

function isDagCache(value: unknown): value is DagCache {
  const isRecordList = (list: unknown) => Array.isArray(list) && list.every(isPlainRecord);
  return (
    isPlainRecord(value) &&
    isRecordList(value["nodes"]) &&
    isRecordList(value["sessionTableMappings"] ?? [])
  );
}
