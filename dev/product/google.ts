/** Google's stand-in under the product's own address, where a person's browser can open it. */
import type { Route } from "./route.ts";

/** Loads at its first call, since BigQuery's part brings a database. */
export function googleRoute(): Route {
  let loading: Promise<Route> | undefined;
  return async (request, response) => {
    if (!request.url?.startsWith("/google/")) return false;
    loading ??= loadRoute();
    return (await loading)(request, response);
  };
}

/** With this environment a development build of the desktop comes here for BigQuery. */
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
