import { describe, expect, it } from "vitest";
import {
  buildDataSnapshot,
  copyLockfileDataSnapshot,
  type DataSnapshot,
  EMPTY_LOCKFILE_FINGERPRINT,
  readLockfileDataSnapshot,
  targetReadiness,
  withLockfileDataSnapshot,
} from "./data-snapshot.ts";

const snapshot: DataSnapshot = {
  capturedAt: "2026-01-02T03:04:05Z",
  nodeRuns: { n1: "r1" },
  visualizationVersions: {},
};

it("records the last run that is given for a node, and leaves out nodes without a run", () => {
  const build = (...runs: [string, string | null][]) =>
    buildDataSnapshot({
      capturedAt: snapshot.capturedAt,
      nodeRuns: runs.map(([nodeId, nodeRunId]) => ({ nodeId, nodeRunId })),
      visualizationVersions: [],
    });
  expect(build(["n1", "r0"], ["n1", "r1"], ["n2", ""], ["n3", null])).toEqual(snapshot);
  expect(build(["n2", ""])).toBeNull();
});

describe("the snapshot in a lockfile", () => {
  it("ignores invalid fields of a snapshot's source, but refuses invalid runs and versions", () => {
    const source = { type: "agent_tool_output", agentId: "a1", messageId: 7, nodeRunSource: "x" };
    const read = (dataSnapshot: unknown) => readLockfileDataSnapshot({ dataSnapshot });
    expect(read({ ...snapshot, source })).toEqual({
      ...snapshot,
      source: { type: "agent_tool_output", agentId: "a1" },
    });
    expect(read({ ...snapshot, source: { type: "guess" } })).toEqual(snapshot);
    expect(read({ ...snapshot, nodeRuns: { n1: 1 } })).toBeNull();
    expect(read({ ...snapshot, visualizationVersions: [] })).toBeNull();
  });

  it("sets and removes a snapshot without a change to other fields of the lockfile", () => {
    const dataSnapshot = snapshot;
    expect(withLockfileDataSnapshot({ other: 1 }, snapshot)).toEqual({ other: 1, dataSnapshot });
    expect(withLockfileDataSnapshot({ other: 1, dataSnapshot }, null)).toEqual({ other: 1 });
    expect(withLockfileDataSnapshot({ dataSnapshot }, null)).toBeNull();
  });

  it("copies a snapshot only if it is valid", () => {
    const copy = (dataSnapshot: unknown) =>
      copyLockfileDataSnapshot({ sourceLockfile: { dataSnapshot }, targetLockfile: null });
    expect(copy(snapshot)).toEqual({ dataSnapshot: snapshot });
    expect(copy({ ...snapshot, nodeRuns: { n1: 1 } })).toBeUndefined();
  });
});

it("keeps the hash of empty parameter values, which stored snapshots contain", () => {
  expect(EMPTY_LOCKFILE_FINGERPRINT).toBe(
    "pv1:sha256:44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a",
  );
});

it.each([
  { visible: [], readiness: "missing" },
  { visible: [false, false], readiness: "missing" },
  { visible: [true, false], readiness: "partial" },
  { visible: [true, true], readiness: "ready" },
])(
  "if the nodes that a report shows have runs as in $visible, the snapshot is $readiness",
  ({ visible, readiness }) => {
    const run = { nodeRunId: "r", cacheKey: "k" };
    const targets = visible.map(
      (hasRun) => ({ role: "visible_target", run: hasRun ? run : null }) as const,
    );
    expect(targetReadiness([{ role: "dependency", run }, ...targets])).toBe(readiness);
  },
);
