/** Decides whether this desktop may run a pending background agent now. */
import { isPlainRecord } from "../../../base/untyped-values.ts";

/** The columns that we read from the synced table `agents`. */
export interface AgentRow {
  readonly id: string;
  readonly status?: string | null;
  readonly metadata?: unknown;
  readonly createdAt?: number | null;
  readonly activeTurnId?: string | null;
  readonly flowId?: string | null;
}

export type Eligibility =
  | { readonly eligible: true }
  | {
      readonly eligible: false;
      readonly reason:
        | "not-pending"
        | "no-local-execution-metadata"
        | "past-pickup-window"
        | "worktree-mismatch";
    }
  | {
      readonly eligible: false;
      readonly reason: "claimed-by-another-client";
      /** How long until the other desktop's claim expires, unless that desktop renews it. */
      readonly expiresInMs: number;
    };

const PICKUP_WINDOW_MS = 7 * 24 * 3_600_000;
const CLAIM_LIFETIME_MS = 90_000;

export function checkLocalExecutionEligibility(row: AgentRow, devWorktree?: string): Eligibility {
  const { status, metadata, createdAt } = row;
  if (status !== "pending") return { eligible: false, reason: "not-pending" };
  if (!isPlainRecord(metadata) || !("localExecution" in metadata)) {
    return { eligible: false, reason: "no-local-execution-metadata" };
  }
  const { localExecution, devWorktree: meantFor } = metadata;
  const { requestedAt, claimedAt } = isPlainRecord(localExecution) ? localExecution : {};
  const now = Date.now();
  if (now - (timeOf(requestedAt) ?? createdAt ?? now) > PICKUP_WINDOW_MS) {
    return { eligible: false, reason: "past-pickup-window" };
  }
  // The row does not say which desktop claimed the agent. So this desktop's own claim counts too.
  const expiresInMs = (timeOf(claimedAt) ?? -Infinity) + CLAIM_LIFETIME_MS - now;
  if (expiresInMs > 0) return { eligible: false, reason: "claimed-by-another-client", expiresInMs };
  return (typeof meantFor === "string" ? meantFor : undefined) === devWorktree
    ? { eligible: true }
    : { eligible: false, reason: "worktree-mismatch" };
}

function timeOf(text: unknown): number | undefined {
  const time = typeof text === "string" ? Date.parse(text) : NaN;
  return Number.isNaN(time) ? undefined : time;
}
