/**
 * The stand-in's object store. It keeps each uploaded file under the name in its upload address.
 */
import { createHmac, randomBytes, randomUUID } from "node:crypto";
import { buffer } from "node:stream/consumers";
import type { Route } from "./route.ts";

const SIGNED = "signed-";
const signingKey = randomBytes(32);

/**
 * Accepts uploads under any made-up name. Uploads to an address from `issueUploadAddress` need its
 * signature and a content length, as in real storage.
 */
export function uploadsRoute(store: Map<string, Buffer>): Route {
  return async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://localhost");
    const [, name] = /^\/uploads\/([\w-]+)$/.exec(pathname) ?? [];
    if (name === undefined || request.method !== "PUT") return false;
    const isSigned = name.startsWith(SIGNED);
    if (isSigned && searchParams.get("signature") !== signatureOf(name)) {
      response.writeHead(403).end("The signature does not match.");
    } else if (isSigned && request.headers["content-length"] === undefined) {
      response.writeHead(411).end("The length of the content is required.");
    } else {
      store.set(name, await buffer(request));
      response.end();
    }
    return true;
  };
}

/**
 * Returns a signed address for one file. `uploadKey` is the name under which the store will keep
 * it.
 */
export function issueUploadAddress(origin: string): { uploadUrl: string; uploadKey: string } {
  const uploadKey = `${SIGNED}${randomUUID()}`;
  const uploadUrl = `${origin}/uploads/${uploadKey}?signature=${signatureOf(uploadKey)}`;
  return { uploadUrl, uploadKey };
}

const signatureOf = (name: string) => createHmac("sha256", signingKey).update(name).digest("hex");
