/**
 * Records which run each node of a report version shows now: in the version's lockfile, and in the
 * snapshot tables. Also works outside a mutator: the caller only passes a function that runs SQL.
 */
import { isObjectRecord } from "../../base/untyped-values.ts";
import {
  type CaptureEdge,
  DataSnapshotBindingInsertError,
  DataSnapshotInsertError,
  EMPTY_LOCKFILE_FINGERPRINT,
  buildDataSnapshot,
  targetReadiness,
  withLockfileDataSnapshot,
} from "../../shared/reports/data-snapshot.ts";
import { collectBindingNodeIdSet } from "../../shared/reports/report-references.ts";

export type SqlExecutor = <Row>(text: string, params: readonly unknown[]) => Promise<Row[]>;

interface Capture {
  readonly organizationId: string | null;
  readonly createdBy: string | null;
  readonly capturedAt: string;
}

const SOURCE = { type: "current_latest" } as const;

export async function captureReportVersionDataSnapshot(
  execute: SqlExecutor,
  {
    reportVersionId,
    capturedAt,
  }: { readonly reportVersionId: string; readonly capturedAt: string },
): Promise<void> {
  const { version, visualizationVersions, edges } = await loadReportVersionSnapshotInputs(
    execute,
    reportVersionId,
  );
  const nodeRuns = edges.map(({ nodeId, run }) => ({ nodeId, nodeRunId: run?.nodeRunId }));
  const snapshot = buildDataSnapshot({
    capturedAt,
    nodeRuns,
    visualizationVersions,
    source: SOURCE,
  });
  const lockfile = withLockfileDataSnapshot(version.lockfile, snapshot);
  const stored =
    edges.length === 0
      ? undefined
      : await createDataSnapshot(execute, { ...version, capturedAt }, edges);
  await execute(
    "update report_versions set lockfile = $2::text::jsonb, data_snapshot_id = $3 where id = $1",
    [reportVersionId, lockfile && JSON.stringify(lockfile), stored?.snapshotId ?? null],
  );
}

export async function loadReportVersionSnapshotInputs(
  execute: SqlExecutor,
  reportVersionId: string,
) {
  const [version = { organizationId: null, createdBy: null, lockfile: null }] = await execute<
    Omit<Capture, "capturedAt"> & { lockfile: unknown }
  >(
    `select organization_id as "organizationId", created_by as "createdBy", lockfile
     from report_versions where id = $1`,
    [reportVersionId],
  );
  const visualizationVersions = await execute<{
    visualizationId: string;
    visualizationVersionId: string;
    dataBindings: unknown;
  }>(
    `select item.visualization_id as "visualizationId", item.viz_version_id as "visualizationVersionId",
       v.data_bindings as "dataBindings"
     from report_items item left join dag_visualization_versions v on v.id = item.viz_version_id
     where item.report_version_id = $1 and item.viz_version_id is not null`,
    [reportVersionId],
  );
  const pinnedNodes = await execute<Omit<CaptureEdge, "role">>(
    `select item.node_id as "nodeId", item.node_version_id as "pinnedVersionId", (
       select jsonb_build_object('nodeRunId', r.id, 'cacheKey', r.cache_key) from node_runs r
       where r.version_id = item.node_version_id and r.status = 'succeeded'
         and r.storage_uri is not null and r.deleted_at is null
       order by r.created_at desc, r.id desc limit 1
     ) as run
     from report_node_items item
     where item.report_version_id = $1 and item.node_version_id is not null`,
    [reportVersionId],
  );
  const visibleTargets = collectBindingNodeIdSet(visualizationVersions);
  const edges = pinnedNodes.map((node): CaptureEdge => ({
    ...node,
    role: visibleTargets.has(node.nodeId) ? "visible_target" : "dependency",
  }));
  return { version, visualizationVersions, edges };
}

/** Inserts a snapshot with a single binding, which has no parameter values. */
export async function createDataSnapshot(
  execute: SqlExecutor,
  capture: Capture,
  edges: readonly CaptureEdge[],
) {
  const { createdBy, capturedAt } = capture;
  const [snapshot] = await insert(
    execute,
    capture,
    "data_snapshots",
    { captured_at: capturedAt, created_by: createdBy, source_type: "refresh", source_json: SOURCE },
    "returning id",
  );
  if (typeof snapshot?.id !== "string") {
    throw new DataSnapshotInsertError();
  }
  const [binding] = await insert(
    execute,
    capture,
    "data_snapshot_bindings",
    {
      data_snapshot_id: snapshot.id,
      parameter_values_hash: EMPTY_LOCKFILE_FINGERPRINT,
      parameter_values_json: {},
      is_default: true,
      status: targetReadiness(edges),
      created_by: createdBy,
      last_used_at: capturedAt,
    },
    "returning id",
  );
  if (typeof binding?.id !== "string") {
    throw new DataSnapshotBindingInsertError();
  }
  for (const edge of edges) {
    await insertSnapshotBindingNodeRun(execute, capture, binding.id, edge);
  }
  return { snapshotId: snapshot.id, bindingId: binding.id };
}

export async function insertSnapshotBindingNodeRun(
  execute: SqlExecutor,
  capture: Capture,
  bindingId: string,
  { nodeId, pinnedVersionId, role, run }: CaptureEdge,
): Promise<void> {
  await insert(execute, capture, "data_snapshot_binding_node_runs", {
    data_snapshot_binding_id: bindingId,
    node_id: nodeId,
    pinned_version_id: pinnedVersionId,
    role,
    requested_by: capture.createdBy,
    requested_at: capture.capturedAt,
    status: run ? "ready" : "missing",
    node_run_id: run?.nodeRunId ?? null,
    expected_cache_key: run?.cacheKey ?? null,
    attached_by: run ? capture.createdBy : null,
    attached_at: run ? capture.capturedAt : null,
  });
}

/** Without an organisation, the `organization_id` column gets the database's default. */
function insert(
  execute: SqlExecutor,
  { organizationId }: Capture,
  table: string,
  columns: Readonly<Record<string, unknown>>,
  returning = "",
) {
  const row = { ...columns, ...(organizationId !== null && { organization_id: organizationId }) };
  const values: unknown[] = Object.values(row);
  const places = values.map(
    (value, index) => `$${index + 1}${isObjectRecord(value) ? "::text::jsonb" : ""}`,
  );
  return execute<{ id?: unknown }>(
    `insert into ${table} (${Object.keys(row).join()}) values (${places.join()}) ${returning}`,
    values.map((value) => (isObjectRecord(value) ? JSON.stringify(value) : value)),
  );
}
