/** Requests to the update server. Every address must be encrypted, also those of redirects. */

/** Its message is shown to the user. Its cause is only logged. */
export class UpdateError extends Error {}

export class UnreachableServerError extends UpdateError {}

const MAX_REDIRECTS = 5;

/**
 * Returns the file without its first `skipped` bytes. Fails when nothing has arrived for five
 * minutes, which is the limit of `fetch` in Node.js.
 */
export async function getEncrypted(
  address: string,
  { signal = null, skipped = 0 }: { signal?: AbortSignal | null; skipped?: number } = {},
  redirectsLeft = MAX_REDIRECTS,
): Promise<ReadableStream<Uint8Array>> {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") {
    throw new UpdateError(
      "The update server names an address that does not begin with https, so nothing was downloaded.",
    );
  }
  const headers = skipped > 0 ? { range: `bytes=${skipped}-` } : undefined;
  const request = { redirect: "manual", signal, ...(headers && { headers }) } as const;
  const response = await fetch(url, request).catch((error: Error) => {
    const cause = error.cause ?? error; // the error itself says only that `fetch` failed
    throw new UnreachableServerError("The update server cannot be reached. Please retry.", {
      cause,
    });
  });
  const isWanted = skipped > 0 ? response.status === 206 : response.ok;
  if (isWanted && response.body !== null) return response.body;
  await response.body?.cancel();
  const next = response.headers.get("location");
  if (next === null || redirectsLeft === 0) {
    throw new UpdateError(`${response.status} "method: GET url: ${url.origin}${url.pathname}"`);
  }
  return getEncrypted(URL.parse(next, url)?.href ?? "", { signal, skipped }, redirectsLeft - 1);
}
