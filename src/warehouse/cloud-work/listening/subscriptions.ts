/** Subscribes to the work that the cloud announces, and passes it to the code that does it. */
import { warehouseApplication } from "../../application.ts";
import { isAutoSyncEnabled, onAutoSyncEnabledChange } from "../../preferences/auto-sync.ts";
import { createBackgroundAgentDispatcher } from "../background-agents/dispatcher.ts";
import type { AgentRow } from "../background-agents/eligibility.ts";
import { runPendingBackgroundAgent } from "../background-agents/pick-up.ts";
import type { SyncConnection } from "../connection/sync-connection.ts";
import { createRequestWatcher } from "../requests/watch.ts";

/** Disposing of `cleanUps` ends the subscriptions. Running work goes on. */
export function subscribeDesktopZeroQueries(sync: SyncConnection, cleanUps: DisposableStack): void {
  const requests = createRequestWatcher();
  cleanUps.defer(requests.dispose);
  cleanUps.defer(sync.watch("pendingRequests", (rows) => requests.onRows("pending", rows)));
  cleanUps.defer(sync.watch("canceledRequests", (rows) => requests.onRows("canceled", rows)));
  watchBackgroundAgents(sync, cleanUps);
}

function watchBackgroundAgents(sync: SyncConnection, cleanUps: DisposableStack): void {
  let pending: readonly AgentRow[] = [];
  const dispatcher = createBackgroundAgentDispatcher({
    run: runPendingBackgroundAgent,
    listPending: () => pending,
    isAutoSyncEnabled,
    devWorktree: warehouseApplication().devWorktree,
  });
  cleanUps.defer(dispatcher.dispose);
  cleanUps.defer(
    onAutoSyncEnabledChange((enabled) => {
      if (enabled) dispatcher.onRows(pending);
    }),
  );
  cleanUps.defer(
    sync.watch("pendingAgents", (rows) => {
      pending = rows as readonly AgentRow[];
      dispatcher.onRows(pending);
    }),
  );
}
