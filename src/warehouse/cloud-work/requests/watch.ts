/**
 * Decides which of the announced requests this desktop takes. Looks at skipped requests again when
 * the user's settings change, and after a claim that did not reach the cloud.
 */
import { Either } from "effect";
import { recordOrEmpty } from "../../../base/untyped-values.ts";
import { isAutoSyncEnabled, onAutoSyncEnabledChange } from "../../preferences/auto-sync.ts";
import {
  isLocalDesktopSourceEnabled,
  onLocalDesktopSourceStateChange,
} from "../../preferences/local-sources.ts";
import { RetryTimer } from "../connection/retry-timer.ts";
import { currentSession } from "../connection/session.ts";
import { handleDesktopQueryCancel } from "./cancel.ts";
import { decodeRequest, type DesktopQueryRequest } from "./records.ts";
import { createRequestsInProgress } from "./requests-in-progress.ts";
import { runDesktopQueryRequest } from "./run.ts";

export interface RequestWatcher {
  /** Must be called with all rows of the query whenever they change. */
  readonly onRows: (kind: "pending" | "canceled", rows: readonly unknown[]) => void;
  /** Takes no more requests. Running work goes on. */
  readonly dispose: () => void;
}

/** Creates the watcher for one run of the listener. */
export function createRequestWatcher(): RequestWatcher {
  const requests = createRequestsInProgress();
  const retries = new RetryTimer();
  let deliveries = 0;
  let pending: readonly DesktopQueryRequest[] = [];

  const take = (rows: readonly DesktopQueryRequest[]) => {
    for (const row of rows) {
      if (row.status === "canceled") void handleDesktopQueryCancel(requests, row.id);
      else if (!shouldSkipPendingRequest(row) && !requests.inProgress.has(row.id)) void run(row);
    }
  };
  const run = async (row: DesktopQueryRequest) => {
    if ((await runDesktopQueryRequest(requests, row)) === "over") return retries.succeeded();
    if (pending.length === 0) return;
    retries.schedule(() => replayPendingDesktopQueryRequests("A claim has failed"));
  };
  const replayPendingDesktopQueryRequests = (reason: string) => {
    if (pending.length === 0) return;
    console.info(`[desktop-zero] ${reason} - replaying ${pending.length} pending request(s)`);
    take(pending);
  };
  const stops = [
    onAutoSyncEnabledChange((enabled) => {
      if (enabled) replayPendingDesktopQueryRequests("Auto-sync resumed");
    }),
    onLocalDesktopSourceStateChange(() => {
      replayPendingDesktopQueryRequests("Local desktop source state changed");
    }),
  ];

  return {
    onRows(kind, rows) {
      const valid = rows.flatMap(validRequest);
      logDelivery(`#${++deliveries}, ${kind}`, rows.length, valid);
      if (kind === "pending") pending = valid;
      take(valid);
    },
    dispose() {
      pending = [];
      retries.reset();
      for (const stop of stops) stop();
    },
  };
}

function shouldSkipPendingRequest(row: DesktopQueryRequest): boolean {
  const { id: requestId, databaseConfigId, requestType, status } = row;
  const session = currentSession();
  if (session === undefined || status !== "pending") return false;
  const skip = (reason: string) => {
    const request = { requestId, databaseConfigId, requestType };
    console.info(`[desktop-zero] Skipping pending request: ${reason}`, request);
    return true;
  };
  if (!isAutoSyncEnabled()) return skip("auto-sync disabled");
  if (databaseConfigId && !isLocalDesktopSourceEnabled(session.identity.orgId, databaseConfigId)) {
    return skip("local source disabled");
  }
  return false;
}

function validRequest(row: unknown): DesktopQueryRequest[] {
  const decoded = decodeRequest(row);
  if (Either.isRight(decoded)) return [decoded.right];
  const { id, requestType } = recordOrEmpty(row);
  console.error(`[desktop-zero] Invalid row of the sync query: ${decoded.left}`, {
    id,
    requestType,
  });
  return [];
}

function logDelivery(which: string, count: number, valid: readonly DesktopQueryRequest[]): void {
  const fired = `[desktop-zero] Listener fired (${which}): ${count} row(s)`;
  if (valid.length === 0) return console.info(count === 0 ? fired : `${fired}, 0 valid`);
  console.info(`${fired}, ${valid.length} valid`, {
    ids: valid.map((row) => row.id),
    databaseConfigIds: valid.map((row) => row.databaseConfigId),
    requestTypes: valid.map((row) => row.requestType),
    statuses: valid.map((row) => row.status),
  });
}
