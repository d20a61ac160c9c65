/** Downloads a file from a URL that the cloud has sent. */
import http, {
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
} from "node:http";
import https from "node:https";
import { pipeline } from "node:stream";
import { createGunzip } from "node:zlib";
import { errorMessage } from "../../base/error-cause.ts";
import { isTransientStatus, retry } from "../../base/retry.ts";
import { writeStreamToFile } from "../../base/write-stream-to-file.ts";

const SILENCE_LIMIT_MS = 60_000;
/** How long a broken download tries to get a new connection. */
const RESUME_LIMIT_MS = 60_000;
/** How many connections in a row may break before they bring data. */
const MAX_VAIN_CONNECTIONS = 3;
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 20;
/** Firewalls refuse a request without a user agent. */
const HEADERS = { "accept-encoding": "identity", connection: "close", "user-agent": "node" };

interface Download {
  readonly headers: IncomingHttpHeaders;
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
  try {
    if (!URL.canParse(url)) throw new Error("its address is no URL");
    const download = await begin(new URL(url), stopped);
    const body = resumed(new URL(url), download, stopped);
    await writeStreamToFile(decoded(download, body), path, stopped);
  } catch (error) {
    throw new Error(`${what} download failed: ${errorMessage(error)}`, { cause: error });
  }
}

/** File stores can send a file compressed, whatever encoding the request asks for. */
const decoded = ({ headers }: Download, body: AsyncIterable<Uint8Array>) =>
  headers["content-encoding"] === "gzip"
    ? pipeline(body, createGunzip(), () => {}) // errors are ignored here: the reader gets them
    : body;

/**
 * Yields the whole file. When the connection breaks, a new one goes on at the same byte. The ETag
 * makes sure that it is still the same file.
 */
async function* resumed(url: URL, download: Download, stopped: AbortSignal) {
  const { etag } = download.headers;
  let received = 0;
  let vainConnections = 0;
  for (let { body } = download; ;) {
    const receivedBefore = received;
    try {
      for await (const bytes of body) {
        received += bytes.length;
        yield bytes;
      }
      return;
    } catch (error) {
      vainConnections = received > receivedBefore ? 0 : vainConnections + 1;
      const isVain = vainConnections === MAX_VAIN_CONNECTIONS;
      if (stopped.aborted || etag === undefined || isVain) throw error;
      const rest = { range: `bytes=${received}-`, "if-range": etag };
      const next = await retry(() => begin(url, stopped, rest), {
        isTransient: (reason) =>
          !(reason instanceof RefusedDownloadError) || isTransientStatus(reason.status),
        attemptLimitMs: SILENCE_LIMIT_MS,
        limitMs: RESUME_LIMIT_MS,
        signal: stopped,
      }).catch(() => undefined);
      if (next === undefined) throw error; // the reason of the break says more
      ({ body } = next);
    }
  }
}

/** Sends one request. `rest` has the headers that ask for the rest of a file. */
async function begin(
  url: URL,
  stopped: AbortSignal,
  rest?: OutgoingHttpHeaders,
): Promise<Download> {
  const silence = new AbortController();
  const timer = setTimeout(() => {
    silence.abort(new Error(`no data for ${SILENCE_LIMIT_MS / 1000} seconds`));
  }, SILENCE_LIMIT_MS);
  const signal = AbortSignal.any([stopped, silence.signal]);
  const end = () => {
    clearTimeout(timer);
    silence.abort(); // closes the connection if the response was not read
  };
  async function* watched(body: AsyncIterable<Uint8Array>) {
    try {
      for await (const bytes of body) {
        timer.refresh();
        yield bytes;
      }
    } catch (error) {
      throw signal.aborted ? signal.reason : error; // this reason says more than "aborted"
    } finally {
      end();
    }
  }
  try {
    const answer = await get(url, { signal, headers: { ...HEADERS, ...rest } });
    const { statusCode = 0 } = answer;
    // A server that has another file by now, or cannot send a part, sends all with the status 200.
    if (rest ? statusCode !== 206 : statusCode >= 300) throw new RefusedDownloadError(answer);
    return { headers: answer.headers, body: watched(answer) };
  } catch (error) {
    end();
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
