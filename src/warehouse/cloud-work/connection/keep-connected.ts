/** Reconnects the sync client, which never tries again by itself once the cloud has refused it. */
import type { Zero } from "@rocicorp/zero";
import type { OutageLog } from "./outage-log.ts";
import { RetryTimer } from "./retry-timer.ts";

/**
 * How long a connection must last to count as successful. If the cloud refuses the client's
 * queries, the client still connects first, and fails a moment later.
 */
const STABLE_AFTER_MS = 60_000;

/** Returns a function that stops reconnecting. */
export function keepConnected(
  connection: Zero["connection"],
  freshToken: () => Promise<string>,
  log: OutageLog,
): () => void {
  const retries = new RetryTimer();
  let connectedAt: number | undefined;
  const connect = async () => connection.connect({ auth: await freshToken() });

  const stopListening = connection.state.subscribe(({ name }) => {
    if (name === "connected") {
      connectedAt ??= Date.now();
      log.recovered();
      return;
    }
    if (connectedAt !== undefined && Date.now() - connectedAt > STABLE_AFTER_MS) {
      retries.succeeded();
      log.forget();
    }
    connectedAt = undefined;
    if (name !== "error" && name !== "needs-auth") return;
    // If this fails, the next token from the window connects the client.
    const waitMs = retries.schedule(() => void connect().catch(() => {}));
    const when = waitMs === undefined ? "soon" : `in ${waitMs}ms`;
    log.failed("Sync stopped", `${name}; connecting again ${when}`);
  });
  return () => {
    stopListening();
    retries.reset();
  };
}
