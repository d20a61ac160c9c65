import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { PickUpOutcome } from "../connection/product-api.ts";
import { createBackgroundAgentDispatcher } from "./dispatcher.ts";
import { type AgentRow, checkLocalExecutionEligibility } from "./eligibility.ts";

const NOW = Date.UTC(2026, 0, 20);
const WEEK_MS = 604_800_000;
beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

const agent = (id: string, changes: Partial<AgentRow> = {}): AgentRow => ({
  id,
  status: "pending",
  metadata: { localExecution: {} },
  ...changes,
});
const ago = (ms: number) => new Date(NOW - ms).toISOString();
const asked = (localExecution: object | null, devWorktree?: string) => ({
  metadata: { localExecution, devWorktree },
});

describe("whether this desktop may run a background agent", () => {
  it.each([
    { row: { status: "running" }, reason: "not-pending" },
    { row: { metadata: {} }, reason: "no-local-execution-metadata" },
    { row: asked(null), reason: undefined },
    { row: { ...asked({ requestedAt: ago(WEEK_MS) }), createdAt: 0 }, reason: undefined },
    { row: asked({ requestedAt: ago(WEEK_MS + 1) }), reason: "past-pickup-window" },
    { row: { ...asked({ requestedAt: "soon" }), createdAt: 0 }, reason: "past-pickup-window" },
    { row: asked({ claimedAt: ago(89_999) }), reason: "claimed-by-another-client" },
    { row: asked({ claimedAt: ago(90_000) }), reason: undefined },
    { row: asked({}, "theirs"), reason: "worktree-mismatch" },
    { row: asked({}), worktree: "mine", reason: "worktree-mismatch" },
    { row: asked({}, "mine"), worktree: "mine", reason: undefined },
  ])("the reason not to run the agent $row here is: $reason", ({ row, worktree, reason }) => {
    expect(checkLocalExecutionEligibility(agent("a", row), worktree)).toMatchObject({
      eligible: reason === undefined,
      ...(reason && { reason }),
    });
  });
});

describe("the dispatcher of background agents", () => {
  function start(isAutoSyncEnabled = true) {
    const runs: ({ id: string } & PromiseWithResolvers<PickUpOutcome>)[] = [];
    const log = { info() {}, warn: vi.fn<Console["warn"]>(), error() {} };
    let pending: readonly AgentRow[] = [];
    const dispatcher = createBackgroundAgentDispatcher({
      run: ({ id }) =>
        runs[runs.push({ id, ...Promise.withResolvers<PickUpOutcome>() }) - 1]!.promise,
      listPending: () => pending,
      isAutoSyncEnabled: () => isAutoSyncEnabled,
      log,
    });
    const announce = (...rows: AgentRow[]) => dispatcher.onRows((pending = rows));
    const end = (at: number, outcome: PickUpOutcome = "over") => (
      runs[at]!.resolve(outcome),
      vi.advanceTimersByTimeAsync(0)
    );
    return { ...dispatcher, announce, end, log, started: () => runs.map(({ id }) => id).join("") };
  }

  it("runs two agents at a time, and each turn of an agent only once", async () => {
    const { announce, end, started, log, inFlight } = start();
    announce(agent("a"), agent("b"), agent("c"), agent("x", { status: "running" }), agent("d"));
    expect(log.warn).toHaveBeenCalledWith(
      "[background-agent-dispatch] Passed over 3 of 5 pending row(s): no-capacity=2, not-pending=1 (2/2 slots in use)",
    );
    await end(0);
    expect(inFlight()).toEqual(["b", "c"]);

    announce(agent("a"), agent("b"));
    await end(2);
    expect(started()).toBe("abc");
    announce(agent("a", { activeTurnId: "next" }), agent("b"));
    expect(started()).toBe("abca");
  });

  it("runs an agent again if the cloud has taken it back and handed it out again", async () => {
    const { announce, end, started } = start();
    announce(agent("a"));
    announce();
    await end(0);
    announce(agent("a"));
    expect(started()).toBe("aa");
  });

  it("frees the slot of a run that takes too long, and only once", async () => {
    const { announce, end, started, inFlight } = start();
    announce(agent("a"));
    await vi.advanceTimersByTimeAsync(6 * 3_600_000);
    announce(agent("a", { activeTurnId: "next" }), agent("b"), agent("c"));
    await end(0);
    expect([started(), inFlight()]).toEqual(["aab", ["a", "b"]]);
  });

  it("tries an agent again later if it could not be claimed, but not if it has run", async () => {
    const { announce, end, started } = start();
    announce(agent("a"), agent("b"));
    await end(0, "still-waiting");
    await end(1);
    expect(started()).toBe("ab");
    await vi.advanceTimersByTimeAsync(1_000);
    await end(2);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(started()).toBe("aba");
  });

  it("takes over an agent when another desktop's claim expires", async () => {
    const { announce, started } = start();
    const claimed = (id: string, ms: number) => agent(id, asked({ claimedAt: ago(ms) }));
    announce(claimed("a", 60_000), claimed("b", 0));
    await vi.advanceTimersByTimeAsync(29_999);
    expect(started()).toBe("");
    await vi.advanceTimersByTimeAsync(1);
    expect(started()).toBe("a");
    await vi.advanceTimersByTimeAsync(60_000);
    expect(started()).toBe("ab");
  });

  it("starts no agent while auto-sync is off, or after it was disposed of", async () => {
    const off = start(false);
    off.announce(agent("a"));
    expect(off.started()).toBe("");

    const { announce, end, started, dispose } = start();
    announce(agent("a"), agent("b"), agent("c", asked({ claimedAt: ago(0) })));
    dispose();
    await end(0);
    announce(agent("d"));
    expect([started(), vi.getTimerCount()]).toEqual(["ab", 0]);
  });
});
