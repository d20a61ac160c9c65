/**
 * Questions of a helper to the main process, over a port of their own. Each bridge listens for its port
 * and for the replies itself and works on this state.
 */
import type { Port, Stop } from "../../platform/desktop.ts";

export interface BridgeClientState {
  /** None before the hand-over and after the end. */
  port: Port | undefined;
  sequence: number;
  /** Gives the port, or the reason why the bridge was closed. */
  ready: PromiseWithResolvers<Port>;
  readonly pending: Map<string, { resolve(result: unknown): void; reject(error: Error): void }>;
}

export function createBridgeClientState(): BridgeClientState {
  const ready = Promise.withResolvers<Port>();
  ready.promise.catch(() => {}); // nobody may be waiting when the bridge closes
  return { port: undefined, sequence: 0, ready, pending: new Map() };
}

/** Has no time limit of its own: a sign-in may take minutes. */
export async function sendBridgeRequest(
  state: BridgeClientState,
  idPrefix: string,
  buildRequest: (id: string) => unknown,
): Promise<unknown> {
  await state.ready.promise;
  const port = state.port ?? (await state.ready.promise); // closed meanwhile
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

/** Fails what is waiting now and every later request. */
export function closeBridgeClient(options: {
  readonly state: BridgeClientState;
  /** Remove the bridge's own listeners for its port and for the replies. */
  readonly stops: readonly Stop[];
  readonly error: Error;
}): void {
  const { state, stops, error } = options;
  stops.forEach((stop) => stop());
  state.port?.close();
  state.port = undefined;
  state.ready.reject(error); // those who wait for the port
  state.ready = createBridgeClientState().ready;
  state.ready.reject(error);
  for (const request of state.pending.values()) request.reject(error);
  state.pending.clear();
}
