/**
 * Serves the stand-in for Google at the product's own address, where the user's browser can open
 * it.
 */
import type { Route } from "./route.ts";

/** Loads the stand-in at the first request, because its BigQuery part includes a database. */
export function googleRoute(): Route {
  let loading: Promise<Route> | undefined;
  return async (request, response) => {
    if (!request.url?.startsWith("/google/")) return false;
    loading ??= loadRoute();
    return (await loading)(request, response);
  };
}

/**
 * Returns environment variables that make a development build of the desktop use this stand-in for
 * BigQuery.
 */
export function googleEnvironment(origin: string): Record<string, string> {
  return {
    KELTO_DEV_GOOGLE_URL: `${origin}/google`,
    BIGQUERY_OAUTH_CLIENT_ID: "stand-in-client",
    BIGQUERY_OAUTH_CLIENT_SECRET: "stand-in-client-secret",
  };
}

async function loadRoute(): Promise<Route> {
  const [{ bigQueryStandIn }, { googleSignInRoute, isGoogleToken }] = await Promise.all([
    import("../vendors/bigquery.ts"),
    import("../vendors/google-sign-in.ts"),
  ]);
  const signIn = googleSignInRoute();
  const bigQuery = bigQueryStandIn({ acceptsToken: isGoogleToken }).route;
  return async (request, response) =>
    (await signIn(request, response)) || bigQuery(request, response);
}
