/** Gives a new report version its data snapshot: that of the version before it, or a new one. */
import type { ServerTx } from "../../shared/mutator-environment.ts";
import { copyLockfileDataSnapshot } from "../../shared/reports/data-snapshot.ts";
import { query } from "../framework/statements.ts";
import { captureReportVersionDataSnapshot } from "./snapshot-capture.ts";

/**
 * Tries the source version first and captures from rows if that gives nothing and the caller asked
 * for it. Otherwise the version is left without a snapshot, and no error is raised.
 */
export async function attachVersionDataSnapshot(
  tx: ServerTx,
  request: {
    readonly reportVersionId: string;
    readonly timestamp: number;
    readonly sourceReportVersionId: string | null;
    readonly refreshFromRowsWhenNoSnapshot: boolean;
  },
): Promise<void> {
  const { reportVersionId, sourceReportVersionId: sourceId } = request;
  const isCarried =
    sourceId !== null && (await carryReportVersionSnapshot(tx, reportVersionId, sourceId));
  if (!isCarried && request.refreshFromRowsWhenNoSnapshot) {
    await captureSnapshotFromVersionRows(tx, reportVersionId, request.timestamp);
  }
}

/**
 * Copies the snapshot of one report version to another. Returns false if the source version has
 * none, neither in its lockfile nor in the snapshot tables.
 */
export async function carryReportVersionSnapshot(
  tx: ServerTx,
  targetId: string,
  sourceId: string,
): Promise<boolean> {
  // The join gives one row if both versions exist and none otherwise. In the latter case
  // `versions` is undefined and the result is false, as for a source without a snapshot.
  const [versions] = await query<{
    sourceLockfile: unknown;
    targetLockfile: unknown;
    snapshotId: string | null;
  }>(
    tx,
    `select source.lockfile as "sourceLockfile", source.data_snapshot_id as "snapshotId",
       target.lockfile as "targetLockfile"
     from report_versions source, report_versions target where source.id = $1 and target.id = $2`,
    [sourceId, targetId],
  );
  const lockfile = versions && copyLockfileDataSnapshot(versions);
  const snapshotId = versions?.snapshotId ?? null;
  if (!lockfile && snapshotId === null) {
    return false;
  }
  // A part that the source lacks is passed as null, and `coalesce` then keeps the target's own
  // value. With a snapshot id but no lockfile data, just `data_snapshot_id` changes.
  await query(
    tx,
    `update report_versions
     set lockfile = coalesce($2::text::jsonb, lockfile),
       data_snapshot_id = coalesce($3::uuid, data_snapshot_id)
     where id = $1`,
    [targetId, lockfile ? JSON.stringify(lockfile) : null, snapshotId],
  );
  return true;
}

/**
 * The capture receives a query function bound to `tx`, so its statements belong to the same
 * transaction as the new version. `timestamp` is in milliseconds since the epoch.
 */
export function captureSnapshotFromVersionRows(
  tx: ServerTx,
  reportVersionId: string,
  timestamp: number,
): Promise<void> {
  return captureReportVersionDataSnapshot((text, params) => query(tx, text, params), {
    reportVersionId,
    capturedAt: new Date(timestamp).toISOString(),
  });
}
