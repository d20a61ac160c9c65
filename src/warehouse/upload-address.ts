/**
 * The presigned addresses to which results go. The cloud names them, so they must not become its way into the
 * local network. Their query is a credential, and storage quotes it when it refuses an upload.
 */
import { buildSettings } from "../contract/build-settings.ts";

/** Shorter values of a query, such as its lifetime, are no secrets, and could be any word of a text. */
const SHORTEST_SECRET = 16;
/** Enough for the storage's reason. */
const LONGEST_ANSWER = 500;

/** In a release only HTTPS counts, which no router or printer answers with a certificate that holds. */
export function isUploadAddress(address: string): boolean {
  const url = URL.parse(address);
  if (url === null || url.username || url.password) return false;
  return url.protocol === "https:" || (url.protocol === "http:" && !buildSettings.isPackaged);
}

/** What a failure may quote of the storage's answer. */
export function shownAnswer(answer: string, address: string): string {
  return withoutUploadSecrets(answer, address).slice(0, LONGEST_ANSWER);
}

/** The storage's answer without the values of the address's query, be they as sent or decoded. */
export function withoutUploadSecrets(answer: string, address: string): string {
  const { search, searchParams } = new URL(address);
  const asSent = search.split("&").map((pair) => pair.slice(pair.indexOf("=") + 1));
  const decoded = [...searchParams.values()];
  return [...asSent, ...decoded, ...decoded.map(encodeURIComponent)]
    .filter((value) => value.length >= SHORTEST_SECRET)
    .reduce((rest, secret) => rest.replaceAll(secret, "[REDACTED]"), answer);
}
