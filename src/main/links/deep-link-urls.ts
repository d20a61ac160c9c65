/** Finds the page of the product that a link of the application's own URL scheme opens. */
import { buildSettings } from "../../contract/build-settings.ts";
import { isLoopbackUrl } from "../../contract/web-origins.ts";
import { PLACEHOLDER_ORIGIN } from "../instrumentation/auth-summaries.ts";

/** Returns the product's sign-in page, on the organisation's own host if the link names one. */
export function authCallbackAppUrl(
  link: string,
  scheme: string,
  appOrigin: string,
  callbackPath = "/desktop-auth",
): string | undefined {
  const url = parseLink(link, scheme, ["auth-callback"]);
  if (url === undefined) return undefined;
  const target = new URL(callbackPath, appOrigin);
  target.search = url.search;
  const slug = valueOf(url, "orgSlug");
  const postAuth = URL.parse(valueOf(url, "postAuthPath") ?? "", PLACEHOLDER_ORIGIN);
  const isOnSite = postAuth?.origin === PLACEHOLDER_ORIGIN;
  const postAuthSlug = isOnSite ? valueOf(postAuth, "org_slug") : undefined;
  return atOrganisation(target, isValidOrgSlug(slug) ? slug : postAuthSlug).href;
}

export function chatDeepLinkAppUrl(
  link: string,
  scheme: string,
  appOrigin: string,
): string | undefined {
  const url = parseLink(link, scheme, ["chat"]);
  const agentId = decoded(url?.pathname.replace(/^\/+/, "").split("/", 1)[0]);
  if (url === undefined || agentId === undefined || !/^a-[a-zA-Z0-9-]+$/.test(agentId)) {
    return undefined;
  }
  const target = new URL(`/chat/${encodeURIComponent(agentId)}`, appOrigin);
  return atOrganisation(target, valueOf(url, "org_slug")).href;
}

/**
 * Returns the page for a link with which GitHub, Notion or the billing site sends the user back.
 */
export function callbackDeepLinkAppUrl(
  link: string,
  scheme: string,
  appOrigin: string,
): string | undefined {
  const url = parseLink(link, scheme, ["github-callback", "notion-callback", "billing-callback"]);
  const path = url && valueOf(url, "post_auth_path");
  if (!path?.startsWith("/") || path.startsWith("//")) return undefined;
  const target = URL.parse(path, appOrigin);
  // URLs treat a backslash as a slash, so a path like `/\evil.test` names another host.
  return target?.origin === new URL(appOrigin).origin ? target.href : undefined;
}

/** Returns the last value if the parameter is repeated. */
const valueOf = (url: URL, name: string) => url.searchParams.getAll(name).at(-1);

function parseLink(link: string, scheme: string, hosts: readonly string[]): URL | undefined {
  const url = URL.parse(link);
  return url?.protocol === `${scheme}:` && hosts.includes(url.host) ? url : undefined;
}

/** Moves the address to the organisation's own host. Development servers have no such hosts. */
function atOrganisation(target: URL, slug: string | undefined): URL {
  if (!isLoopbackUrl(target.href) && isValidOrgSlug(slug)) {
    target.hostname = `${slug}.${buildSettings.productDomain}`;
  }
  return target;
}

/** Returns whether the organisation's name can be part of a host name. */
function isValidOrgSlug(slug: string | undefined): slug is string {
  return slug !== undefined && slug.length <= 50 && /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(slug);
}

function decoded(segment: string | undefined): string | undefined {
  try {
    return segment === undefined ? undefined : decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
