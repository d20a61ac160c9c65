/**
 * Listens for work from the cloud while a user is signed in. Starts, restarts and stops run one
 * after the other, in the order in which they were requested. This module is loaded at start-up, so
 * it imports heavy modules only at the first sign-in.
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

/** Starts to listen. Only updates the token if the user and the organisation are the same. */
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
  // The product API's client needs no update: it gets a token for each request.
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

/** Stops listening. Running work goes on. Its result waits until the same user signs in again. */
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
  const lostSession = currentSession();
  if (lostSession === undefined) return;
  const recover = async () => {
    const session = currentSession();
    if (session === undefined) return;
    if (session === lostSession) return createDesktopZeroSession(session.identity);
    console.info("[desktop-zero] Skipping scheduled recovery because auth changed");
  };
  const waitMs = recovery.schedule(() => runDesktopZeroLifecycleStep("recover", recover));
  if (waitMs === undefined) {
    console.info("[desktop-zero] Recovery already scheduled; skipping duplicate");
  } else {
    console.warn(`[desktop-zero] Scheduling recovery in ${waitMs}ms (${reason})`);
  }
}
