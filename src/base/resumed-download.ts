/** Goes on with a download whose connection has broken, instead of beginning again. */
import { retry } from "./retry.ts";

/** Time limit for the response to a request for the rest. */
const ANSWER_LIMIT_MS = 60_000;
/** How many connections in a row may break before they bring data. */
const MAX_VAIN_CONNECTIONS = 3;

export interface RestOfDownload {
  /**
   * Requests the file without its first bytes, of which there are `received`. `signal` aborts if the
   * response takes too long.
   */
  readonly request: (received: number, signal: AbortSignal) => Promise<AsyncIterable<Uint8Array>>;
  /** Returns whether a failed request can succeed a little later. */
  readonly isTransient: (error: unknown) => boolean;
  /** How long the rest is requested again and again after the connection has broken. */
  readonly limitMs: number;
  readonly signal?: AbortSignal;
}

/** Yields the whole file. If the rest cannot be had, fails with the reason of the break. */
export async function* resumedDownload(
  begun: AsyncIterable<Uint8Array>,
  { request, isTransient, limitMs, signal }: RestOfDownload,
): AsyncGenerator<Uint8Array, void> {
  let received = 0;
  let vainConnections = 0;
  for (let body = begun; ;) {
    const receivedBefore = received;
    try {
      for await (const bytes of body) {
        received += bytes.length;
        yield bytes;
      }
      return;
    } catch (error) {
      vainConnections = received > receivedBefore ? 0 : vainConnections + 1;
      if (signal?.aborted || vainConnections === MAX_VAIN_CONNECTIONS) throw error;
      const options = { isTransient, attemptLimitMs: ANSWER_LIMIT_MS, limitMs, signal };
      const rest = await retry((inTime) => request(received, inTime), options).catch(() => {});
      if (!rest) throw error;
      body = rest;
    }
  }
}
