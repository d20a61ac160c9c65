/** The kit's own HTTP call, for connectors whose host offers none. Needs the global `fetch`. */
import { Data, Effect } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import type { DcpFetchJsonRequest } from "./host-capabilities.ts";
import { formatVendorHttpError } from "./http-error.ts";

const TIMEOUT_MS = 30_000;
/**
 * Counted in characters, and applied after the whole body has been read.
 */
const MAX_ERROR_BODY_LENGTH = 2_000;

export class DcpFetchError extends Data.TaggedError("DcpFetchError")<{
  readonly message: string;
  readonly url: string;
  readonly status?: number;
  readonly cause?: unknown;
}> {}

/** Returns the parsed body of a 2xx answer, or null if it has no body. */
export function dcpFetchJson(request: DcpFetchJsonRequest): Effect.Effect<unknown, DcpFetchError> {
  const { url } = request;
  // Wraps failures that have no HTTP status: no connection, invalid JSON or a timeout.
  const failure = (cause: unknown) =>
    new DcpFetchError({
      message: `DCP fetch failed on ${url}: ${errorMessage(cause)}`,
      url,
      cause,
    });
  return Effect.tryPromise({
    // The signal is aborted when the effect is interrupted, so a timeout also cancels the request.
    try: (signal) => send(request, signal),
    // `send` throws a `DcpFetchError` for an HTTP error. It is passed on as is, because wrapping
    // it would hide its status and message.
    catch: (cause) => (cause instanceof DcpFetchError ? cause : failure(cause)),
  }).pipe(
    Effect.timeoutFail({
      duration: TIMEOUT_MS,
      onTimeout: () => failure(`No answer within ${TIMEOUT_MS / 1_000} seconds`),
    }),
    Effect.withSpan("dcp.fetchJson"),
  );
}

async function send(request: DcpFetchJsonRequest, signal: AbortSignal): Promise<unknown> {
  const { url, method = "GET", headers = {}, body = null, formatError } = request;
  const response = await fetch(url, { method, headers, body, signal });
  // A 204 answer has no body, and `json()` would fail on it.
  if (response.ok) return response.status === 204 ? null : response.json();

  const { status, statusText } = response;
  // If the error body can't be read, it counts as empty, so that the HTTP status is still
  // reported.
  const responseBody = (await response.text().catch(() => "")).slice(0, MAX_ERROR_BODY_LENGTH);
  const info = { status, statusText, responseBody, url, method };
  throw new DcpFetchError({ message: formatVendorHttpError(info, formatError), url, status });
}
