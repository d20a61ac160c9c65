/** One refusal of the cloud stops the sync client for good. This connects it again, ever more slowly. */
import type { Zero } from "@rocicorp/zero";
import type { OutageLog } from "./outage-log.ts";
import { RetryTimer } from "./retry-timer.ts";

/** A client whose queries the cloud refuses connects first and fails a moment later: that is no success. */
const STABLE_AFTER_MS = 60_000;

/** Gives the function that ends it. */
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
    // Without a token, the window's next one connects.
    const waitMs = retries.schedule(() => void connect().catch(() => {}));
    const when = waitMs === undefined ? "soon" : `in ${waitMs}ms`;
    log.failed("Sync stopped", `${name}; connecting again ${when}`);
  });
  return () => {
    stopListening();
    retries.reset();
  };
}
