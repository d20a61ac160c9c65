/** Uploads the result of a scan. The address's query is a credential, so no failure repeats it. */
import { Schema } from "effect";
import { formatErrorCauseChain } from "./cause-chain.ts";

export class S3UploadError extends Schema.TaggedError<S3UploadError>()("S3UploadError", {
  message: Schema.String,
  status: Schema.optional(Schema.Number),
  cause: Schema.optional(Schema.Unknown),
}) {}

/** Shorter values of a query, such as its lifetime, are no secrets, and could be any word of a text. */
const SHORTEST_SECRET = 16;

export async function uploadJsonToPresignedUrl(address: string, label: string, json: string) {
  const failed = `S3 upload failed for ${label}`;
  const url = URL.parse(address);
  // `fetch` would refuse these too, but quote them.
  if (url === null || !/^https?:$/.test(url.protocol) || url.username || url.password) {
    throw new S3UploadError({ message: `${failed}: the upload address is not a valid URL` });
  }
  const response = await fetch(url, {
    method: "PUT",
    headers: { "Content-Type": "application/json" },
    body: json,
  }).catch((cause: unknown) => {
    const message = `${failed} to host ${url.host}: ${formatErrorCauseChain(cause)}`;
    throw new S3UploadError({ message, cause });
  });
  const body = await response.text().catch(() => "Unknown error");
  if (response.ok) return;
  const { status } = response;
  throw new S3UploadError({ message: `${failed} (${status}): ${withoutQuery(body, url)}`, status });
}

/** Storage quotes the signature that it refuses. */
function withoutQuery(text: string, { searchParams }: URL): string {
  return [...searchParams.values()]
    .filter((value) => value.length >= SHORTEST_SECRET)
    .flatMap((value) => [value, encodeURIComponent(value)])
    .reduce((rest, secret) => rest.replaceAll(secret, "[REDACTED]"), text);
}
