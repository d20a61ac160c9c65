/**
 * Gives the pending agents their turn, two at a time and oldest first. An agent that has had it is on
 * cool-down until the cloud asks for another turn, so one that fails at once is not tried without end.
 * Only one that could not be claimed has not had its turn, and is tried again after a while.
 */
import { errorMessageWithCause } from "../../../base/error-cause.ts";
import type { PickUpOutcome } from "../connection/product-api.ts";
import { RetryTimer } from "../connection/retry-timer.ts";
import { type AgentRow, checkLocalExecutionEligibility } from "./eligibility.ts";

export interface DispatcherOptions {
  /** The agent's whole run. */
  readonly run: (row: AgentRow) => Promise<PickUpOutcome>;
  readonly listPending: () => readonly AgentRow[];
  readonly isAutoSyncEnabled: () => boolean;
  readonly devWorktree?: string | undefined;
  /** After this time a run's slot is free again, even if the run has not ended. */
  readonly ceilingMs?: number;
  readonly log?: Pick<Console, "info" | "warn" | "error">;
}

export interface BackgroundAgentDispatcher {
  /** Takes all pending agents. */
  readonly onRows: (rows: readonly AgentRow[]) => void;
  readonly inFlight: () => string[];
  /** Runs that have begun go on. */
  readonly dispose: () => void;
}

const SLOTS = 2;
const CEILING_MS = 6 * 3_600_000;
const TAG = "[background-agent-dispatch]";

export function createBackgroundAgentDispatcher(
  options: DispatcherOptions,
): BackgroundAgentDispatcher {
  const { run, listPending, isAutoSyncEnabled, devWorktree } = options;
  const { ceilingMs = CEILING_MS, log = console } = options;
  /** The agents that hold a slot, each with the timer of its ceiling. */
  const processing = new Map<string, NodeJS.Timeout>();
  /** The turn that each agent has had. */
  const cooldowns = new Map<string, string | null>();
  /** Those of them that could not be claimed. */
  const unclaimed = new Set<string>();
  const retries = new RetryTimer();
  /** Until the next claim of another desktop lapses: it may have crashed, and no row changes then. */
  let nextLapse: NodeJS.Timeout | undefined;
  let isDisposed = false;

  /** "dispatch", or the reason against it. */
  function decide(row: AgentRow) {
    const eligibility = checkLocalExecutionEligibility(row, devWorktree);
    if (!eligibility.eligible) return eligibility.reason;
    if (processing.has(row.id)) return "already-processing";
    if (cooldowns.get(row.id) === turnOf(row)) return "cooldown";
    if (!isAutoSyncEnabled()) return "auto-sync-off";
    return processing.size < SLOTS ? "dispatch" : "no-capacity";
  }

  function dispatch(row: AgentRow): void {
    const { id } = row;
    const startedAt = Date.now();
    let isSettled = false;
    const settle = (level: "info" | "error", outcome: string) => {
      if (isSettled) return;
      isSettled = true;
      log[level](`${TAG} Local agent ${id} ${outcome}`);
      clearTimeout(processing.get(id));
      processing.delete(id);
      if (isDisposed) return;
      // One that has left the list comes back only when the cloud hands it out again.
      if (isStillPending(row, listPending())) cooldowns.set(id, turnOf(row));
      const next = listPending().find((waiting) => decide(waiting) === "dispatch");
      if (next !== undefined) dispatch(next);
    };
    const hung = `never settled after ${ceilingMs}ms — releasing its slot. The dispatch promise is leaked; something upstream of the agent stream is hung.`;
    unclaimed.delete(id);
    processing.set(id, setTimeout(settle, ceilingMs, "error", hung));
    log.info(
      `${TAG} Dispatching local agent ${id} (slot ${processing.size}/${SLOTS}, queued ${formatQueueAge(row.createdAt)})`,
    );
    Promise.try(run, row).then(
      (outcome) => {
        settle("info", `finished after ${Date.now() - startedAt}ms`);
        if (outcome === "still-waiting") retryLater(id);
        else retries.succeeded();
      },
      (error: unknown) =>
        settle("error", `threw after ${Date.now() - startedAt}ms: ${errorMessageWithCause(error)}`),
    );
  }

  function retryLater(id: string): void {
    if (isDisposed) return;
    unclaimed.add(id);
    retries.schedule(() => {
      for (const waiting of unclaimed) cooldowns.delete(waiting);
      unclaimed.clear();
      onRows(listPending());
    });
  }

  function onRows(rows: readonly AgentRow[]): void {
    if (isDisposed) return;
    for (const [id, activeTurnId] of cooldowns) {
      if (!isStillPending({ id, activeTurnId }, rows)) cooldowns.delete(id);
    }
    const passedOver: string[] = [];
    for (const row of rows) {
      const decision = decide(row);
      if (decision === "dispatch") dispatch(row);
      else passedOver.push(decision);
    }
    if (passedOver.length > 0) logPassedOver(passedOver, rows.length);
    lookAgainAfterClaims(rows);
  }

  function lookAgainAfterClaims(rows: readonly AgentRow[]): void {
    clearTimeout(nextLapse);
    const claims = rows.flatMap((row) => {
      const eligibility = checkLocalExecutionEligibility(row, devWorktree);
      return "forMs" in eligibility ? [eligibility.forMs] : [];
    });
    if (claims.length > 0) {
      nextLapse = setTimeout(() => onRows(listPending()), Math.min(...claims));
    }
  }

  function logPassedOver(reasons: readonly string[], total: number): void {
    const counts = Map.groupBy(reasons, (reason) => reason);
    const listed = Array.from(counts, ([reason, { length }]) => `${reason}=${length}`).join(", ");
    log[counts.has("no-capacity") ? "warn" : "info"](
      `${TAG} Passed over ${reasons.length} of ${total} pending row(s): ${listed} (${processing.size}/${SLOTS} slots in use)`,
    );
  }

  return {
    onRows,
    inFlight: () => [...processing.keys()],
    dispose() {
      isDisposed = true;
      for (const ceiling of processing.values()) clearTimeout(ceiling);
      processing.clear();
      cooldowns.clear();
      retries.reset();
      clearTimeout(nextLapse);
    },
  };
}

const turnOf = (row: AgentRow) => row.activeTurnId ?? null;

const isStillPending = (agent: AgentRow, rows: readonly AgentRow[]) =>
  rows.some((row) => row.id === agent.id && turnOf(row) === turnOf(agent));

function formatQueueAge(createdAt: AgentRow["createdAt"]): string {
  const ageMs = Date.now() - (createdAt ?? NaN);
  if (!Number.isFinite(ageMs)) return "age unknown";
  if (ageMs < 60_000) return `${Math.round(ageMs / 1_000)}s`;
  if (ageMs < 3_600_000) return `${Math.round(ageMs / 60_000)}m`;
  return `${Math.round(ageMs / 3_600_000)}h`;
}
