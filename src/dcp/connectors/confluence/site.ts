/** Finds the API of a Confluence site, and checks which links may get its credentials. */
import { Data, Effect, Encoding } from "effect";
import type { FirstPartyContext, Step } from "../frame/connector.ts";
import { type Settings, resolveConnection } from "../frame/credentials.ts";
import { pathSegment } from "../frame/requests.ts";

/**
 * Turns an organization's stored settings into a base URL with an Authorization header, and keeps
 * later requests beneath that URL. The connection is built once per step from either of two sets
 * of settings. Its `apiBaseUrl` then comes back as an argument when a pagination link is resolved,
 * and serves there as both the base and the boundary. Problems with a site URL or a link are
 * reported as this tagged error.
 */
export class ConfluenceError extends Data.TaggedError("ConfluenceError")<{
  readonly message: string;
  readonly cause?: unknown;
}> {}

/** Atlassian's gateway to the APIs of all sites. Requests with an access token go there. */
const GATEWAY = "https://api.atlassian.com";
/**
 * Every `apiBaseUrl` built here must end with this path, because the link resolver cuts it off by
 * its length to find the gateway prefix.
 */
const API_PATH = "/wiki/api/v2";

export interface ConfluenceConnection {
  readonly apiBaseUrl: string;
  readonly authorization: string;
  readonly secrets: readonly string[];
  /** Tells sites apart in fingerprints. */
  readonly identity: string;
}

/**
 * Yields undefined if neither set of settings is complete. Callers have to handle that case
 * themselves.
 */
export function resolveConfluenceConnection(
  context: FirstPartyContext,
): Step<ConfluenceConnection | undefined> {
  const secretKeys = {
    accessToken: "confluenceAccessToken",
    cloudId: "confluenceCloudId",
    email: "confluenceEmail",
    apiToken: "confluenceApiToken",
    siteUrl: "confluenceSiteUrl",
  };
  return resolveConnection(context, "confluence", secretKeys, buildConfluenceConnection);
}

/**
 * Compares the parsed URL, not the text, so parent steps such as `..` are already resolved. The
 * slash added to both paths makes the comparison stop at whole segments: `/wiki/api/v2-admin` does
 * not pass as `/wiki/api/v2`.
 */
export function resolveConfluenceNextUrl(
  link: string,
  apiBaseUrl: string,
): Effect.Effect<string, ConfluenceError> {
  const { origin, pathname } = new URL(apiBaseUrl);
  // Links start with the API's path on the site itself. On the gateway, that path has a prefix,
  // which is added here.
  const reference = link.startsWith(API_PATH) ? pathname.slice(0, -API_PATH.length) + link : link;
  return Effect.try({
    // The slash at the end of the base keeps `v2` in place: `labels?cursor=1` becomes
    // `/wiki/api/v2/labels?cursor=1`. Without it, `labels` would replace `v2`.
    try: () => new URL(reference, `${apiBaseUrl}/`),
    catch: (cause) =>
      new ConfluenceError({ message: "Confluence returned an invalid pagination URL.", cause }),
  }).pipe(
    Effect.filterOrFail(
      (next) => next.origin === origin && `${next.pathname}/`.startsWith(`${pathname}/`),
      () =>
        new ConfluenceError({
          message: "Confluence pagination returned a URL outside the selected API resource.",
        }),
    ),
    Effect.map((next) => next.href),
  );
}

function buildConfluenceConnection(settings: Settings): Step<ConfluenceConnection | undefined> {
  const { accessToken, cloudId, email, apiToken, siteUrl } = settings;
  // If both sets of settings are complete, the access token wins.
  if (accessToken && cloudId) {
    return Effect.map(pathSegment(cloudId, ConfluenceError), (cloud) => ({
      apiBaseUrl: `${GATEWAY}/ex/confluence/${cloud}${API_PATH}`,
      authorization: `Bearer ${accessToken}`,
      secrets: [accessToken],
      identity: `cloud:${cloudId}`,
    }));
  }
  if (!email || !apiToken || !siteUrl) return Effect.succeed(undefined);
  // `URL.parse` gives null for unreadable text instead of throwing. The protocol is then undefined
  // and fails the check below like a wrong scheme does.
  const site = URL.parse(siteUrl);
  if (site?.protocol !== "https:" && site?.protocol !== "http:") {
    return new ConfluenceError({
      message: "The Confluence site URL must be an http or https address.",
    });
  }
  const credentials = Encoding.encodeBase64(`${email}:${apiToken}`);
  // Only the origin is kept, so a site URL entered with a path such as `/wiki/home` still leads to
  // `/wiki/api/v2`. The header holds the token in encoded form, hence both forms are listed as
  // secrets.
  return Effect.succeed({
    apiBaseUrl: site.origin + API_PATH,
    authorization: `Basic ${credentials}`,
    secrets: [credentials, apiToken],
    identity: `site:${site.origin}`,
  });
}
