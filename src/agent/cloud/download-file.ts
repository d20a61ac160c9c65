/** Downloads a file from a URL that the cloud has sent. */
import http, { type IncomingMessage, type OutgoingHttpHeaders } from "node:http";
import https from "node:https";
import { pipeline } from "node:stream";
import { createGunzip } from "node:zlib";
import { errorMessage } from "../../base/error-cause.ts";
import { resumedDownload } from "../../base/resumed-download.ts";
import { isTransientStatus } from "../../base/retry.ts";
import { writeStreamToFile } from "../../base/write-stream-to-file.ts";

const SILENCE_LIMIT_MS = 60_000;
/** How long a broken download tries to get a new connection. */
const RESUME_LIMIT_MS = 60_000;
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 20;
/** Firewalls refuse a request without a user agent. */
const HEADERS = { "accept-encoding": "identity", connection: "close", "user-agent": "node" };

interface Download {
  readonly answer: IncomingMessage;
  readonly body: AsyncIterable<Uint8Array>;
}

class RefusedDownloadError extends Error {
  readonly status: number;
  constructor({ statusCode = 0, statusMessage }: IncomingMessage) {
    super(`${statusCode} ${statusMessage}`);
    this.status = statusCode;
  }
}

/**
 * The download can take any time, as long as data keeps arriving. The URL is a secret, so errors
 * contain `what` instead, a description of the file.
 */
export async function downloadFile(
  what: string,
  url: string,
  path: string,
  stopped = new AbortController().signal,
): Promise<void> {
  const end = new AbortController();
  const signal = AbortSignal.any([stopped, end.signal]);
  try {
    if (!URL.canParse(url)) throw new Error("its address is no URL");
    const download = await begin(new URL(url), signal);
    const body = resumed(new URL(url), download, signal);
    await writeStreamToFile(decoded(download, body), path, signal);
  } catch (error) {
    throw new Error(`${what} download failed: ${errorMessage(error)}`, { cause: error });
  } finally {
    end.abort(); // closes the connection if the response was not read
  }
}

/** File stores can send a file compressed, whatever encoding the request asks for. */
const decoded = ({ answer }: Download, body: AsyncIterable<Uint8Array>) =>
  answer.headers["content-encoding"] === "gzip"
    ? pipeline(body, createGunzip(), () => {}) // errors are ignored here: the reader gets them
    : body;

/**
 * Goes on at the same byte when the connection breaks. Does not rely on the header If-Range, which
 * some file stores ignore, but checks that the new response has the whole rest of the same file.
 */
function resumed(url: URL, { answer, body }: Download, signal: AbortSignal) {
  const { etag, "content-length": size } = answer.headers;
  // Different bytes can have the same weak ETag.
  if (etag === undefined || etag.startsWith("W/") || size === undefined) return body;
  return resumedDownload(body, {
    request: async (received) => {
      const rest = await begin(url, signal, { ...HEADERS, range: `bytes=${received}-` });
      const { headers } = rest.answer;
      const isRest = headers["content-range"] === `bytes ${received}-${Number(size) - 1}/${size}`;
      if (!isRest || headers.etag !== etag) throw new RefusedDownloadError(rest.answer);
      return rest.body;
    },
    isTransient: (error) =>
      !(error instanceof RefusedDownloadError) || isTransientStatus(error.status),
    limitMs: RESUME_LIMIT_MS,
    signal,
  });
}

/** Sends one request. Its connection is closed when `ended` aborts, or no data arrives. */
async function begin(
  url: URL,
  ended: AbortSignal,
  headers: OutgoingHttpHeaders = HEADERS,
): Promise<Download> {
  const silence = new AbortController();
  const timer = setTimeout(() => {
    silence.abort(new Error(`no data for ${SILENCE_LIMIT_MS / 1000} seconds`));
  }, SILENCE_LIMIT_MS);
  const signal = AbortSignal.any([ended, silence.signal]);
  signal.addEventListener("abort", () => clearTimeout(timer));
  async function* watched(body: AsyncIterable<Uint8Array>) {
    try {
      for await (const bytes of body) {
        timer.refresh();
        yield bytes;
      }
    } catch (error) {
      throw signal.aborted ? signal.reason : error; // this reason says more than "aborted"
    } finally {
      silence.abort();
    }
  }
  try {
    const answer = await get(url, { signal, headers });
    if ((answer.statusCode ?? 0) >= 300) throw new RefusedDownloadError(answer);
    return { answer, body: watched(answer) };
  } catch (error) {
    silence.abort();
    throw error;
  }
}

/**
 * Does not use `fetch`, which copies every byte several times. For a large result, that would take
 * a third of the loading time.
 */
async function get(
  url: URL,
  options: { readonly signal: AbortSignal; readonly headers: OutgoingHttpHeaders },
  redirects = 0,
): Promise<IncomingMessage> {
  const { signal } = options;
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    (url.protocol === "https:" ? https : http)
      .get(url, options, resolve)
      .on("error", (error) => reject(signal.aborted ? signal.reason : error))
      .on("close", () => reject(new Error("no answer")));
  });
  const next = URL.parse(answer.headers.location ?? "", url.href);
  const isRedirect = REDIRECTS.includes(answer.statusCode ?? 0) && answer.headers.location;
  if (!isRedirect || !next || redirects === MAX_REDIRECTS) return answer;
  answer.destroy();
  return get(next, options, redirects + 1);
}
