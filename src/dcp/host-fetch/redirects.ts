/** Decides which redirects the host follows for a plugin, and what the next request contains. */
import { createHostFetchRejection } from "./render.ts";
import type { DcpHostFetchRequest, DcpHostFetchResponse } from "./requests.ts";

/** How many requests the host sends for one request of a plugin, including redirects. */
export const MAX_HOPS = 20;

const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);

/**
 * Returns undefined if there is no redirect to follow. Throws if the request forbids redirects, or
 * if the location is no valid URL.
 */
export function resolveHostFetchRedirect(
  response: DcpHostFetchResponse,
  request: DcpHostFetchRequest,
): URL | undefined {
  if (!REDIRECT_STATUSES.has(response.status)) return undefined;
  const [, location] = response.headers.find(([name]) => name.toLowerCase() === "location") ?? [];
  if (!location || request.redirect === "manual") return undefined;
  if (request.redirect === "error") {
    throw createHostFetchRejection("RedirectDenied", "The request does not permit redirects.");
  }
  return new URL(location, response.url);
}

/**
 * Drops the query, since the new URL has its own. Keeps the headers, whose secrets are checked
 * again for the new host.
 */
export function rewriteRequestForRedirect(
  request: DcpHostFetchRequest,
  status: number,
): DcpHostFetchRequest {
  const { query: _, ...withoutQuery } = request;
  const method = request.method?.toUpperCase() ?? "GET";
  if (status === 303 || ((status === 301 || status === 302) && method === "POST")) {
    const { body: _, ...withoutBody } = withoutQuery;
    return { ...withoutBody, method: "GET" };
  }
  if (method !== "GET" && method !== "HEAD" && request.body !== undefined) {
    throw createHostFetchRejection(
      "RedirectDenied",
      `Cannot securely replay a ${method} request body across a redirect.`,
    );
  }
  return withoutQuery;
}
