/** Downloads a file from a URL that the cloud has sent. */
import http, { type IncomingMessage } from "node:http";
import https from "node:https";
import { pipeline } from "node:stream";
import { createGunzip } from "node:zlib";
import { errorMessage } from "../../base/error-cause.ts";
import { writeStreamToFile } from "../../base/write-stream-to-file.ts";

const SILENCE_LIMIT_MS = 60_000;
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 20;
/** Firewalls refuse a request without a user agent. */
const HEADERS = { "accept-encoding": "identity", connection: "close", "user-agent": "node" };

/**
 * The download can take any time, as long as data keeps arriving. The URL is a secret, so errors
 * contain `what` instead, a description of the file.
 */
export async function downloadFile(what: string, url: string, path: string): Promise<void> {
  const silence = new AbortController();
  const timer = setTimeout(() => {
    silence.abort(new Error(`no data for ${SILENCE_LIMIT_MS / 1000} seconds`));
  }, SILENCE_LIMIT_MS);
  async function* watched(body: AsyncIterable<Uint8Array>) {
    for await (const bytes of body) {
      timer.refresh();
      yield bytes;
    }
  }
  try {
    if (!URL.canParse(url)) throw new Error("its address is no URL");
    const answer = await get(new URL(url), silence.signal);
    const { statusCode = 0, statusMessage } = answer;
    if (statusCode >= 300) throw new Error(`${statusCode} ${statusMessage}`);
    await writeStreamToFile(watched(decoded(answer)), path, silence.signal);
  } catch (error) {
    throw new Error(`${what} download failed: ${errorMessage(error)}`, { cause: error });
  } finally {
    clearTimeout(timer);
    silence.abort(); // closes the connection if the response was not read
  }
}

/** File stores can send a file compressed, whatever encoding the request asks for. */
const decoded = (answer: IncomingMessage): AsyncIterable<Uint8Array> =>
  answer.headers["content-encoding"] === "gzip"
    ? pipeline(answer, createGunzip(), () => {}) // errors are ignored here: the reader gets them
    : answer;

/**
 * Does not use `fetch`, which copies every byte several times. For a large result, that would take
 * a third of the loading time.
 */
async function get(url: URL, signal: AbortSignal, redirects = 0): Promise<IncomingMessage> {
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    (url.protocol === "https:" ? https : http)
      .get(url, { signal, headers: HEADERS }, resolve)
      .on("error", (error) => reject(signal.aborted ? signal.reason : error))
      .on("close", () => reject(new Error("no answer")));
  });
  const next = URL.parse(answer.headers.location ?? "", url.href);
  const isRedirect = REDIRECTS.includes(answer.statusCode ?? 0) && answer.headers.location;
  if (!isRedirect || !next || redirects === MAX_REDIRECTS) return answer;
  answer.destroy();
  return get(next, signal, redirects + 1);
}
