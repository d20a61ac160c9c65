/**
 * The data snapshot of a report version: it records which run each node's data came from. It is
 * stored in the version's lockfile, next to fields that belong to other code.
 */
import { sha256Hex } from "../../base/hashing.ts";
import { isNonEmptyString, isPlainRecord } from "../../base/untyped-values.ts";

const SOURCE_TYPES = [
  "current_latest",
  "agent_tool_output",
  "report_write_cutoff",
  "artifact_tool_output",
  "artifact_write_cutoff",
] as const;
const NODE_RUN_SOURCES = [
  "agent_tool_output",
  "latest_successful_before_report_write",
  "latest_successful_before_artifact_write",
  "mixed",
] as const;

/** How the runs of a snapshot were chosen. */
export interface DataSnapshotSource {
  readonly type: (typeof SOURCE_TYPES)[number];
  readonly agentId?: string;
  readonly messageId?: string;
  readonly nodeRunSource?: (typeof NODE_RUN_SOURCES)[number];
}

export interface DataSnapshot {
  readonly capturedAt: string;
  /** Maps node ids to node run ids. */
  readonly nodeRuns: Readonly<Record<string, string>>;
  /** Maps visualization ids to visualization version ids. */
  readonly visualizationVersions: Readonly<Record<string, string>>;
  readonly source?: DataSnapshotSource;
}

/** A JSON record. All fields except `dataSnapshot` belong to other code and are kept. */
export type Lockfile = Readonly<Record<string, unknown>>;

export const EMPTY_LOCKFILE: Lockfile = {};
/** The hash of an empty record, which is stored for a snapshot without parameter values. */
export const EMPTY_LOCKFILE_FINGERPRINT = `pv1:sha256:${sha256Hex("{}")}`;

/** Returns null if there is nothing to record. */
export function buildDataSnapshot(input: {
  readonly capturedAt: string;
  readonly nodeRuns: readonly { readonly nodeId: unknown; readonly nodeRunId: unknown }[];
  readonly visualizationVersions: readonly {
    readonly visualizationId: unknown;
    readonly visualizationVersionId: unknown;
  }[];
  readonly source?: DataSnapshotSource | undefined;
}): DataSnapshot | null {
  const { capturedAt, source } = input;
  const nodeRuns = recordOfTexts(input.nodeRuns.map((run) => [run.nodeId, run.nodeRunId]));
  const visualizationVersions = recordOfTexts(
    input.visualizationVersions.map((shown) => [
      shown.visualizationId,
      shown.visualizationVersionId,
    ]),
  );
  return Object.keys(nodeRuns).length + Object.keys(visualizationVersions).length === 0
    ? null
    : { capturedAt, nodeRuns, visualizationVersions, ...(source && { source }) };
}

function recordOfTexts(pairs: readonly (readonly [unknown, unknown])[]) {
  return Object.fromEntries(
    pairs.filter((pair): pair is readonly [string, string] => pair.every(isNonEmptyString)),
  );
}

/** Returns null if the lockfile has no valid snapshot. An invalid `source` is only left out. */
export function readLockfileDataSnapshot(lockfile: unknown): DataSnapshot | null {
  const stored = isPlainRecord(lockfile) ? lockfile.dataSnapshot : undefined;
  if (!isPlainRecord(stored)) {
    return null;
  }
  const { capturedAt, nodeRuns, visualizationVersions } = stored;
  if (
    typeof capturedAt !== "string" ||
    !isRecordOfTexts(nodeRuns) ||
    !isRecordOfTexts(visualizationVersions)
  ) {
    return null;
  }
  const source = normalizeDataSnapshotSource(stored.source);
  return { capturedAt, nodeRuns, visualizationVersions, ...(source && { source }) };
}

/** Returns undefined if the type is unknown. Other fields are left out if they are invalid. */
export function normalizeDataSnapshotSource(value: unknown): DataSnapshotSource | undefined {
  if (!isPlainRecord(value)) {
    return undefined;
  }
  const { agentId, messageId } = value;
  const type = SOURCE_TYPES.find((known) => known === value.type);
  const nodeRunSource = NODE_RUN_SOURCES.find((known) => known === value.nodeRunSource);
  return (
    type && {
      type,
      ...(typeof agentId === "string" && { agentId }),
      ...(typeof messageId === "string" && { messageId }),
      ...(nodeRunSource && { nodeRunSource }),
    }
  );
}

/**
 * Returns a copy of the lockfile with this snapshot, or without any. Returns null for an empty
 * copy.
 */
export function withLockfileDataSnapshot(
  lockfile: unknown,
  snapshot: DataSnapshot | null,
): Lockfile | null {
  const { dataSnapshot: _, ...others } = isPlainRecord(lockfile) ? lockfile : EMPTY_LOCKFILE;
  const copy = snapshot === null ? others : { ...others, dataSnapshot: snapshot };
  return Object.keys(copy).length === 0 ? null : copy;
}

/**
 * Returns the target's lockfile with the source's snapshot, or undefined if the source has none.
 */
export function copyLockfileDataSnapshot(input: {
  readonly sourceLockfile: unknown;
  readonly targetLockfile: unknown;
}): Lockfile | null | undefined {
  const snapshot = readLockfileDataSnapshot(input.sourceLockfile);
  return snapshot === null ? undefined : withLockfileDataSnapshot(input.targetLockfile, snapshot);
}

/** A node whose data a snapshot captures. */
export interface CaptureEdge {
  readonly nodeId: string;
  readonly pinnedVersionId: string;
  /** A visualization draws the data of a visible target. Dependencies only help to compute it. */
  readonly role: "visible_target" | "dependency";
  /** The successful stored run of the pinned version, if there is one. */
  readonly run?:
    | { readonly nodeRunId: string; readonly cacheKey: string | null }
    | null
    | undefined;
}

export function targetReadiness(
  edges: readonly Pick<CaptureEdge, "role" | "run">[],
): "missing" | "ready" | "partial" {
  const targets = edges.filter(({ role }) => role === "visible_target");
  const withRun = targets.filter(({ run }) => run);
  if (withRun.length === 0) {
    return "missing";
  }
  return withRun.length === targets.length ? "ready" : "partial";
}

export class DataSnapshotInsertError extends Error {
  override readonly name = "DataSnapshotInsertError";
  constructor() {
    super("Failed to create data snapshot");
  }
}

export class DataSnapshotBindingInsertError extends Error {
  override readonly name = "DataSnapshotBindingInsertError";
  constructor() {
    super("Failed to create default data snapshot binding");
  }
}

function isRecordOfTexts(value: unknown): value is Readonly<Record<string, string>> {
  return isPlainRecord(value) && Object.values(value).every(isNonEmptyString);
}
