import type { Warehouse } from "./warehouses.ts";

/**
 * What one run of the listener knows of its requests, by their ids. Work keeps the record that it began
 * with, so its late clean-up never removes a mark of the next run.
 */
export interface RequestsInProgress {
  /** Being claimed or run. */
  readonly inProgress: Set<string>;
  /** Cancelled before the warehouse was asked. */
  readonly waitingCancels: Set<string>;
  /** Exactly while the warehouse host works on them. */
  readonly queriesInFlight: Map<string, Warehouse>;
}

export function createRequestsInProgress(): RequestsInProgress {
  return { inProgress: new Set(), waitingCancels: new Set(), queriesInFlight: new Map() };
}
