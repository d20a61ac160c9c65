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

/** The ETag makes sure that the rest belongs to the same file. */
function resumed(url: URL, { headers, body }: Download, stopped: AbortSignal) {
  const { etag } = headers;
  if (etag === undefined) return body;
  return resumedDownload(body, {
    request: async (received) => {
      const rest = { range: `bytes=${received}-`, "if-range": etag };
      return (await begin(url, stopped, rest)).body;
    },
    isTransient: (error) =>
      !(error instanceof RefusedDownloadError) || isTransientStatus(error.status),
    limitMs: RESUME_LIMIT_MS,
    signal: stopped,
  });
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
