/**
 * Builds the new version that a node gets when it is run with other SQL. The specs here order their
 * fields differently from those of new nodes. Both orders must stay, because stored content hashes
 * depend on them.
 */
import { isPlainRecord, stringOrNull } from "../../base/untyped-values.ts";
import type { NodeSpec } from "../../shared/nodes/node-spec.ts";
import {
  inputsRetainedAfterSqlEdit,
  outputTableNameReferences,
} from "../../shared/nodes/sql-edits.ts";
import { normalizeWarehouseQueryDependencies } from "../../shared/nodes/warehouse-dependencies.ts";

export interface NodeSqlEdit {
  readonly versionId: string;
  readonly sql?: string | undefined;
  readonly newVersionId?: string | undefined;
  readonly currentSpec?: unknown;
  readonly versionOrdinal?: number | undefined;
  readonly analyticalDatabaseConfigId?: string | undefined;
}

const SQL_BEARING_KINDS = ["warehouse_query", "local_query", "transform"];

/**
 * Returns the version and the spec to run. `newSpec` is set only if that version is not stored yet.
 */
export function applyNodeSqlEdit(edit: NodeSqlEdit): {
  readonly targetVersionId: string;
  readonly targetSpec: NodeSpec | undefined;
  readonly newSpec?: NodeSpec;
} {
  const { sql, newVersionId, versionOrdinal } = edit;
  const spec = isPlainRecord(edit.currentSpec) ? (edit.currentSpec as NodeSpec) : undefined;
  const isEdit = sql !== undefined && newVersionId !== undefined && versionOrdinal !== undefined;
  if (!isEdit || !spec || !SQL_BEARING_KINDS.includes(spec.kind) || sql === spec.code) {
    return { targetVersionId: edit.versionId, targetSpec: spec };
  }
  const newSpec = normalizeWarehouseQueryDependencies(
    buildNodeSpecForSql(spec, sql, edit.analyticalDatabaseConfigId),
  );
  return { targetVersionId: newVersionId, targetSpec: newSpec, newSpec };
}

export function buildNodeSpecForSql(
  current: NodeSpec,
  sql: string,
  connectionId: string | undefined,
): NodeSpec {
  const body = redetectSqlInputs(current, sql);
  if (current.engine === "duckdb") {
    return { kind: "local_query", engine: "duckdb", ...body };
  }
  if (current.kind === "transform") {
    return {
      kind: "transform",
      engine: current.engine === "external" ? "external" : "python",
      ...body,
    };
  }
  const analyticalDatabaseConfigId =
    connectionId ?? stringOrNull(current["analyticalDatabaseConfigId"]);
  return {
    kind: "warehouse_query",
    engine: current.engine ?? "warehouse",
    ...body,
    ...(Array.isArray(current.dependsOn) && { dependsOn: current.dependsOn }),
    ...(analyticalDatabaseConfigId && { analyticalDatabaseConfigId }),
  };
}

/**
 * Returns the fields of the new spec that depend on the SQL. The inputs are first the tables that
 * the new SQL names, then the old inputs that it still uses.
 */
export function redetectSqlInputs(current: NodeSpec, sql: string) {
  const { outputTableName, options } = current;
  const autoDetectedNodeIds = outputTableNameReferences(sql);
  const retained = inputsRetainedAfterSqlEdit({
    sql,
    currentSql: stringOrNull(current.code),
    currentInputs: current.inputs,
    autoDetectedNodeIds,
  });
  return {
    code: sql,
    inputs: [...autoDetectedNodeIds.map(publishedDataInput), ...retained],
    ...(typeof outputTableName === "string" && { outputTableName }),
    ...(options !== undefined && { options }),
  };
}

export function publishedDataInput(nodeId: string) {
  return { role: "data", nodeId, selector: { type: "latest_published" } };
}
