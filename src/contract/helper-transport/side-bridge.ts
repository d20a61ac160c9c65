/**
 * Lets a helper process send requests to the main process, over a message port that carries nothing
 * else. The code that creates a bridge must itself listen for the port and for the replies. This
 * file sends the requests, and keeps them until their replies arrive.
 */
import type { Port, Stop } from "../../platform/desktop.ts";

export interface BridgeClientState {
  /** Absent until the main process has sent the port, and after the bridge has closed. */
  port: Port | undefined;
  sequence: number;
  /** Resolves with the port, or rejects with the reason why the bridge was closed. */
  ready: PromiseWithResolvers<Port>;
  readonly pending: Map<string, { resolve(result: unknown): void; reject(error: Error): void }>;
}

export function createBridgeClientState(): BridgeClientState {
  const ready = Promise.withResolvers<Port>();
  // Avoids an unhandled rejection if nobody waits when the bridge closes.
  ready.promise.catch(() => {});
  return { port: undefined, sequence: 0, ready, pending: new Map() };
}

/** Sends a request and waits for the reply, without a time limit: a sign-in may take minutes. */
export async function sendBridgeRequest(
  state: BridgeClientState,
  idPrefix: string,
  buildRequest: (id: string) => unknown,
): Promise<unknown> {
  await state.ready.promise;
  // Rejects if the bridge was closed meanwhile.
  const port = state.port ?? (await state.ready.promise);
  const id = `${idPrefix}-${++state.sequence}`;
  try {
    return await new Promise((resolve, reject) => {
      state.pending.set(id, { resolve, reject });
      port.postMessage(buildRequest(id));
    });
  } finally {
    state.pending.delete(id);
  }
}

/** Closes the bridge. All waiting and all later requests reject with `error`. */
export function closeBridgeClient(options: {
  readonly state: BridgeClientState;
  /** Functions that remove the bridge's own listeners, for its port and for the replies. */
  readonly stops: readonly Stop[];
  readonly error: Error;
}): void {
  const { state, stops, error } = options;
  stops.forEach((stop) => stop());
  state.port?.close();
  state.port = undefined;
  state.ready.reject(error); // for requests that wait for the port
  state.ready = createBridgeClientState().ready;
  state.ready.reject(error);
  for (const request of state.pending.values()) request.reject(error);
  state.pending.clear();
}
