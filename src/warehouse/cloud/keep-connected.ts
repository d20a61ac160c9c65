/** One refusal of the cloud stops the sync client for good. This connects it again, ever more slowly. */
import type { Zero } from "@rocicorp/zero";

const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 30_000;
/** A client whose queries the cloud refuses connects first and fails a moment later: that is no success. */
const STABLE_AFTER_MS = 60_000;

/** Gives the function that ends it. */
export function keepConnected(
  connection: Zero["connection"],
  freshToken: () => Promise<string>,
): () => void {
  let waitMs = FIRST_WAIT_MS;
  let connectedAt: number | undefined;
  let timer: NodeJS.Timeout | undefined;
  const connect = async () => connection.connect({ auth: await freshToken() });

  const stopListening = connection.state.subscribe(({ name }) => {
    if (name === "connected") {
      connectedAt ??= Date.now();
      return;
    }
    if (connectedAt !== undefined && Date.now() - connectedAt > STABLE_AFTER_MS) {
      waitMs = FIRST_WAIT_MS;
    }
    connectedAt = undefined;
    if (name !== "error" && name !== "needs-auth") return;
    console.warn(`[desktop-zero] Sync stopped (${name}); connecting again in ${waitMs}ms`);
    clearTimeout(timer);
    // Without a token, the window's next one connects.
    timer = setTimeout(() => void connect().catch(() => {}), waitMs);
    waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS);
  });
  return () => {
    stopListening();
    clearTimeout(timer);
  };
}
