/**
 * Listens for work from the cloud while somebody is signed in. Starts, recoveries and stops run one after
 * the other, in the order in which they were asked for. This module loads with the shell, so all that is
 * heavy loads in the first start.
 */
import { warehouseApplication } from "../../application.ts";
import { RetryTimer } from "../connection/retry-timer.ts";
import {
  type CloudIdentity,
  currentSession,
  enterSession,
  leaveSession,
  sameDesktopZeroIdentity,
} from "../connection/session.ts";
import type { SyncConnection } from "../connection/sync-connection.ts";

let steps = Promise.resolve();
let sync: SyncConnection | undefined;
let subscriptions: DisposableStack | undefined;
const recovery = new RetryTimer();

/** For the identity that is listening already, only the token changes. */
export function initDesktopZero(identity: CloudIdentity): void {
  runDesktopZeroLifecycleStep("init", async () => {
    if (sync === undefined || !sameDesktopZeroIdentity(identity, currentSession()?.identity)) {
      return createDesktopZeroSession(identity);
    }
    console.info(
      `[desktop-zero] Init skipped (unchanged identity for org ${identity.orgId}); applying fresh token in place`,
    );
    updateDesktopZeroClerkToken(identity.clerkToken);
  });
}

export function updateDesktopZeroClerkToken(clerkToken: string): void {
  const session = currentSession();
  if (session === undefined) return;
  // The product API's client holds no token: it asks for one at each request.
  session.identity = { ...session.identity, clerkToken };
  sync?.connectWith(clerkToken);
  console.info("[desktop-zero] Clerk token updated", { syncRefreshed: sync !== undefined });
}

export function stopDesktopZero(): void {
  runDesktopZeroLifecycleStep("stop", closeDesktopZeroSession);
}

function runDesktopZeroLifecycleStep(name: string, step: () => Promise<void>): void {
  steps = steps.then(step).catch((error: unknown) => {
    console.error(`[desktop-zero] Lifecycle operation failed: ${name}`, error);
  });
}

async function createDesktopZeroSession(identity: CloudIdentity): Promise<void> {
  await closeDesktopZeroSession();
  const { userId, orgId } = identity;
  const session = enterSession(identity);
  warehouseApplication().reportIdentity({ userId, orgId });
  warehouseApplication().logCanary("main-post-auth");

  console.info("[desktop-zero] Creating the product API client");
  const { createDesktopApiClient } = await import("../connection/api-client.ts");
  session.api ??= createDesktopApiClient(session);

  console.info("[desktop-zero] Creating the sync client");
  const [{ openSyncConnection }, { subscribeDesktopZeroQueries }] = await Promise.all([
    import("../connection/sync-connection.ts"),
    import("./subscriptions.ts"),
  ]);
  sync = openSyncConnection(session, scheduleDesktopZeroRecovery);
  subscriptions = new DisposableStack();
  subscribeDesktopZeroQueries(sync, subscriptions);
  console.info(
    `[desktop-zero] Subscribed to pending + canceled requests + background agents for org ${orgId}`,
  );
  recovery.reset();
  console.info(`[desktop-zero] Initialized for org ${orgId}`);
}

/** Work that has begun goes on, and waits with its result until the same identity is back. */
async function closeDesktopZeroSession(): Promise<void> {
  recovery.reset();
  subscriptions?.dispose();
  const closing = sync;
  sync = undefined;
  await closing?.close().catch((error: unknown) => {
    console.warn("[desktop-zero] Failed to close the sync client cleanly:", error);
  });
  leaveSession();
  warehouseApplication().reportIdentity(undefined);
  console.info("[desktop-zero] Stopped");
}

function scheduleDesktopZeroRecovery(reason: string): void {
  const troubled = currentSession();
  if (troubled === undefined) return;
  const recover = async () => {
    const session = currentSession();
    if (session === undefined) return;
    if (session === troubled) return createDesktopZeroSession(session.identity);
    console.info("[desktop-zero] Skipping scheduled recovery because auth changed");
  };
  const waitMs = recovery.schedule(() => runDesktopZeroLifecycleStep("recover", recover));
  if (waitMs === undefined) {
    console.info("[desktop-zero] Recovery already scheduled; skipping duplicate");
  } else {
    console.warn(`[desktop-zero] Scheduling recovery in ${waitMs}ms (${reason})`);
  }
}
