/**
 * Starts the pending background agents, two at a time and oldest first. After its run, an agent is
 * on cooldown until the cloud asks for another turn, so one that fails at once is not restarted for
 * ever. Only an agent that could not be claimed is tried again after a while.
 */
import { errorMessageWithCause } from "../../../base/error-cause.ts";
import type { PickUpOutcome } from "../connection/product-api.ts";
import { RetryTimer } from "../connection/retry-timer.ts";
import { type AgentRow, checkLocalExecutionEligibility } from "./eligibility.ts";

export interface DispatcherOptions {
  /** Runs one agent to its end. */
  readonly run: (row: AgentRow) => Promise<PickUpOutcome>;
  readonly listPending: () => readonly AgentRow[];
  readonly isAutoSyncEnabled: () => boolean;
  readonly devWorktree?: string | undefined;
  /** How long a run may hold its slot. After that another agent may start in its place. */
  readonly ceilingMs?: number;
  readonly log?: Pick<Console, "info" | "warn" | "error">;
}

export interface BackgroundAgentDispatcher {
  /** Must be called with all pending agents whenever they change. */
  readonly onRows: (rows: readonly AgentRow[]) => void;
  readonly inFlight: () => string[];
  /** Starts no more agents. Running agents go on. */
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
  /** The running agents, each with the timer that frees its slot after `ceilingMs`. */
  const processing = new Map<string, NodeJS.Timeout>();
  /** The agents on cooldown, each with the turn that it has run. */
  const cooldowns = new Map<string, string | null>();
  /** The agents on cooldown that could not be claimed. They are tried again. */
  const unclaimed = new Set<string>();
  const retries = new RetryTimer();
  /**
   * Fires when the next claim of another desktop expires. That desktop may have crashed. Then no
   * row changes, and nothing else would make us look again.
   */
  let nextExpiry: NodeJS.Timeout | undefined;
  let isDisposed = false;

  /** Returns "dispatch", or the reason why the agent must not start now. */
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
      // An agent that is no longer pending needs no cooldown. It returns only if the cloud hands it
      // out again.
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
    lookAgainWhenClaimsExpire(rows);
  }

  function lookAgainWhenClaimsExpire(rows: readonly AgentRow[]): void {
    clearTimeout(nextExpiry);
    const claims = rows.flatMap((row) => {
      const eligibility = checkLocalExecutionEligibility(row, devWorktree);
      return "expiresInMs" in eligibility ? [eligibility.expiresInMs] : [];
    });
    if (claims.length > 0) {
      nextExpiry = setTimeout(() => onRows(listPending()), Math.min(...claims));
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
      clearTimeout(nextExpiry);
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
