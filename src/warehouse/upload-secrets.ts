/** The query of a presigned address is a credential, and storage quotes it when it refuses an upload. */

/** Shorter values of a query, such as its lifetime, are no secrets, and could be any word of a text. */
const SHORTEST_SECRET = 16;

/** The storage's answer without the values of the address's query, be they as sent or decoded. */
export function withoutUploadSecrets(answer: string, address: string): string {
  const { search, searchParams } = new URL(address);
  const asSent = search.split("&").map((pair) => pair.slice(pair.indexOf("=") + 1));
  const decoded = [...searchParams.values()];
  return [...asSent, ...decoded, ...decoded.map(encodeURIComponent)]
    .filter((value) => value.length >= SHORTEST_SECRET)
    .reduce((rest, secret) => rest.replaceAll(secret, "[REDACTED]"), answer);
}
