/** Which page of the product a link of the application's own scheme leads to. */
import { Schema } from "effect";
import { buildSettings } from "../contract/build-settings.ts";
import { isLoopbackUrl } from "../contract/web-origins.ts";

/** Only resolves relative addresses; no site can have this name. */
const PLACEHOLDER_ORIGIN = "https://placeholder.invalid";

const Version = Schema.String.pipe(
  Schema.filter((text) => text.trim() !== "" && Number(text) === 1, {
    message: () => "Expected version=1",
  }),
);
const OrgSlug = Schema.String.pipe(Schema.pattern(/^[a-z0-9-]+$/), Schema.maxLength(64));
const SafeRelativePath = Schema.String.pipe(
  Schema.filter(isSafeRelativePath, {
    message: () => "Expected a safe relative path starting with /",
  }),
);
const Id = Schema.NonEmptyString.pipe(Schema.maxLength(128));
const CheckoutSessionId = Schema.String.pipe(
  Schema.filter((text) => text.startsWith("cs_") && text !== "{CHECKOUT_SESSION_ID}", {
    message: () => "Expected a Stripe checkout session ID (cs_*), not the literal placeholder",
  }),
);

/** What a link brings back from a sign-in, a sign-out or a payment in the system browser. */
export const AuthCallbackPayload = Schema.Union(
  Schema.Struct({
    version: Version,
    action: Schema.Literal("sign-in"),
    ticket: Schema.NonEmptyString,
    orgSlug: Schema.optional(OrgSlug),
    postAuthPath: Schema.optional(SafeRelativePath),
    userId: Schema.optional(Id),
  }),
  Schema.Struct({
    version: Version,
    action: Schema.Literal("sign-out"),
    sourceContext: Schema.Literal("browser-billing-use-different-account", "browser-auth-sign-out"),
    returnTo: Schema.Literal("/desktop"),
  }),
  Schema.Struct({
    version: Version,
    action: Schema.Literal("billing-return"),
    mode: Schema.Literal("resume"),
    checkoutSessionId: CheckoutSessionId,
    orgId: Id,
    orgSlug: OrgSlug,
    postAuthPath: SafeRelativePath,
  }),
);

export function isSafeRelativePath(path: string): boolean {
  return (
    path.startsWith("/") &&
    !path.startsWith("//") &&
    !/[:\\]|%3a|%2f%2f/i.test(path) &&
    // oxlint-disable-next-line no-control-regex
    /^[\0-\x7f]*$/.test(path)
  );
}

/** The sign-in page of the application, on the organisation's own host if the link names one. */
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

/** Where outside services return to after they were connected. */
export function callbackDeepLinkAppUrl(
  link: string,
  scheme: string,
  appOrigin: string,
): string | undefined {
  const url = parseLink(link, scheme, ["github-callback", "notion-callback", "billing-callback"]);
  const path = url && valueOf(url, "post_auth_path");
  if (!path?.startsWith("/") || path.startsWith("//")) return undefined;
  const target = URL.parse(path, appOrigin);
  // A backslash reads as a slash, so such a path can still name another host.
  return target?.origin === new URL(appOrigin).origin ? target.href : undefined;
}

/** Of a repeated parameter the last value counts. */
const valueOf = (url: URL, name: string) => url.searchParams.getAll(name).at(-1);

function parseLink(link: string, scheme: string, hosts: readonly string[]): URL | undefined {
  const url = URL.parse(link);
  return url?.protocol === `${scheme}:` && hosts.includes(url.host) ? url : undefined;
}

/** On this computer there are no hosts of organisations. */
function atOrganisation(target: URL, slug: string | undefined): URL {
  if (!isLoopbackUrl(target.href) && isValidOrgSlug(slug)) {
    target.hostname = `${slug}.${buildSettings.productDomain}`;
  }
  return target;
}

/** May the name be that of an organisation's host? */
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
