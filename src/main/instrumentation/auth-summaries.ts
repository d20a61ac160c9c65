/**
 * Summarises addresses, cookies, requests and errors for log entries about signing in. Leaves out
 * the values of cookies and of an address's parameters, but keeps the messages of errors. These
 * functions never throw.
 */
import { createHash } from "node:crypto";
import type { Cookie, SentRequest } from "../../platform/desktop.ts";

/** The base for resolving relative addresses. No site can have this name. */
export const PLACEHOLDER_ORIGIN = "https://placeholder.invalid";

export type UrlSummary =
  | {
      readonly protocol: string;
      readonly hostname: string;
      readonly pathname: string;
      readonly searchKeys: readonly string[];
      readonly hasTicket: boolean;
      readonly hasPostAuthPath: boolean;
      readonly postAuthPathname: string | null;
      readonly postAuthSearchKeys: readonly string[];
    }
  | { readonly parseError: true };

export function summarizeUrlForLog(address: string): UrlSummary {
  const url = URL.parse(address);
  if (url === null) return { parseError: true };
  const { protocol, hostname, pathname, searchParams } = url;
  const postAuthPath = searchParams.get("postAuthPath") ?? searchParams.get("post_auth_path");
  const postAuth = postAuthPath === null ? undefined : URL.parse(postAuthPath, PLACEHOLDER_ORIGIN);
  if (postAuth === null) return { parseError: true };
  return {
    protocol,
    hostname,
    pathname: protocol === "data:" ? "" : pathname, // a `data:` path is a whole document
    searchKeys: sortedKeys(searchParams),
    hasTicket: searchParams.has("ticket"),
    hasPostAuthPath: postAuth !== undefined,
    postAuthPathname: postAuth?.pathname ?? null,
    postAuthSearchKeys: postAuth === undefined ? [] : sortedKeys(postAuth.searchParams),
  };
}

const sortedKeys = (params: URLSearchParams) => [...params.keys()].toSorted();

type AuthCookieKind =
  | "halvex-hint"
  | "halvex-org"
  | "clerk-session"
  | "clerk-client"
  | "clerk-refresh";

export function summarizeAuthCookies(cookies: readonly Cookie[], now: number) {
  const found = cookies.flatMap((cookie) => {
    const kind = classifyAuthCookie(cookie.name);
    return kind === undefined ? [] : [summarizeAuthCookie(cookie, kind, now)];
  });
  const has = (kind: AuthCookieKind) => found.some((cookie) => cookie.kind === kind);
  return {
    count: found.length,
    hasClerkSession: has("clerk-session"),
    hasClerkClient: has("clerk-client"),
    hasClerkRefresh: has("clerk-refresh"),
    hasHalvexHint: has("halvex-hint"),
    hasHalvexOrg: has("halvex-org"),
    cookies: found,
  };
}

function classifyAuthCookie(name: string): AuthCookieKind | undefined {
  if (name === "halvex_hint") return "halvex-hint";
  if (name === "halvex_org_id") return "halvex-org";
  if (name === "__session" || name.startsWith("__session_")) return "clerk-session";
  if (name === "__client" || name === "__client_uat") return "clerk-client";
  if (name.startsWith("__refresh_") || name.startsWith("__clerk_refresh")) return "clerk-refresh";
  return name.startsWith("__clerk") || name.startsWith("clerk_") ? "clerk-session" : undefined;
}

function summarizeAuthCookie(cookie: Cookie, kind: AuthCookieKind, now: number) {
  const { name, domain = null, path = null, expirationDate } = cookie;
  const expiresInSec =
    expirationDate === undefined ? null : Math.trunc(expirationDate - now / 1000);
  return {
    kind,
    name,
    domain,
    path,
    httpOnly: cookie.httpOnly === true,
    secure: cookie.secure === true,
    session: cookie.session === true,
    expiresInSec,
    expired: expiresInSec === null ? null : expiresInSec <= 0,
    ...(kind === "halvex-hint" && summarizeHint(cookie.value)),
  };
}

/**
 * The value of a `halvex-hint` cookie names user, session, organisation and shard. Hashes are
 * enough to tell them apart in the log.
 */
function summarizeHint(value: string) {
  const [user, session, organisation, shard] = value.split(":");
  if (!user || !session) return {};
  return {
    hintUserHash: shortHash(user),
    hintSessionHash: shortHash(session),
    ...(organisation && { hintOrgHash: shortHash(organisation) }),
    hintHasZeroShard: Boolean(shard),
  };
}

const shortHash = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 16);

export function summarizeAuthRequest({ url, method, resourceType, headers }: SentRequest) {
  const lowerCased = new Map(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
  );
  return {
    url: summarizeUrlForLog(url),
    method,
    resourceType,
    acceptsHtml: /text\/html/i.test(lowerCased.get("accept") ?? ""),
    secFetchDest: lowerCased.get("sec-fetch-dest") ?? null,
    secFetchMode: lowerCased.get("sec-fetch-mode") ?? null,
    secFetchSite: lowerCased.get("sec-fetch-site") ?? null,
  };
}

export function classifyNetworkError(error: unknown) {
  const errorClass = error instanceof Error ? error.name : typeof error;
  const message = messageOf(error);
  return { category: categoryOf(errorClass, message.toLowerCase()), errorClass, message };
}

function messageOf(error: unknown): string {
  const { message } = Object(error) as { message?: unknown };
  return typeof message === "string" ? message : "";
}

function categoryOf(name: string, message: string) {
  if (name === "AbortError" || message.includes("abort")) return "aborted";
  if (name === "TimeoutError" || /timeout|timed out/.test(message)) return "timeout";
  if (
    message === "failed to fetch" ||
    /networkerror|network request failed|load failed|econnreset|econnrefused/.test(message)
  ) {
    return "network";
  }
  return /unauthorized|unauthenticated|401|403/.test(message) ? "auth" : "unknown";
}

const AUTH_LINE = /^\[desktop-auth(?:-callback)?\]/;

/**
 * Returns the fields of a line that the page logs about signing in. Undefined for any other line.
 */
export function parseDesktopAuthLogLine(line: string): Record<string, unknown> | undefined {
  const prefix = AUTH_LINE.exec(line)?.[0];
  if (prefix === undefined) return undefined;
  const message = line.slice(prefix.length).trim();
  if (message.includes("[object Object]")) return { objectInterpolation: true };
  if (!message.startsWith("{")) return { message };
  try {
    return JSON.parse(message) as Record<string, unknown>;
  } catch {
    return { parseError: true, message };
  }
}
