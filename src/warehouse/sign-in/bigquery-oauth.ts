/** Signs the user in to BigQuery on Google's page in the browser, and requests tokens. */
import { Schema } from "effect";
import { buildSettings } from "../../contract/build-settings.ts";
import { googleServices } from "../google-services.ts";
import type { SignInPurpose } from "../ipc-protocol.ts";
import {
  type Callback,
  type CallbackRequest,
  isFromService,
  signInThroughBrowser,
} from "./browser-callback.ts";
import { createPkce } from "./pkce.ts";
import { requestToken } from "./token-request.ts";

/**
 * `bigquery.ts` also decodes its stored file with this schema, so a new required field would make
 * files stored earlier fail to decode.
 */
export const BigQueryTokenSet = Schema.Struct({
  access_token: Schema.String,
  refresh_token: Schema.optional(Schema.String),
  /** When the access token expires, in milliseconds since the epoch. */
  expiry_date: Schema.Number,
});
export type BigQueryTokenSet = typeof BigQueryTokenSet.Type;

export class BigQueryOAuthNotConfiguredError extends Schema.TaggedError<BigQueryOAuthNotConfiguredError>()(
  "BigQueryOAuthNotConfiguredError",
  { message: Schema.String },
) {}
export class BigQueryOAuthCallbackError extends Schema.TaggedError<BigQueryOAuthCallbackError>()(
  "BigQueryOAuthCallbackError",
  { message: Schema.String },
) {}
export class BigQueryTokenRequestError extends Schema.TaggedError<BigQueryTokenRequestError>()(
  "BigQueryTokenRequestError",
  { message: Schema.String, status: Schema.Number },
) {}
export class BigQueryOAuthTimeoutError extends Schema.TaggedError<BigQueryOAuthTimeoutError>()(
  "BigQueryOAuthTimeoutError",
  { message: Schema.String },
) {}

const SCOPE = "https://www.googleapis.com/auth/bigquery";
const PORT = 39271;
const CALLBACK_PATH = "/oauth2callback";
/**
 * Sent with both the authorization request and the code exchange. OAuth requires the two values to
 * be identical.
 */
const REDIRECT_URI = `http://127.0.0.1:${PORT}${CALLBACK_PATH}`;

/** Returns this application's OAuth client at Google. Throws if the build has none. */
export function requireGoogleClient(): { client_id: string; client_secret: string } {
  // A bundled value wins. A packaged build uses nothing else, even if the value is empty.
  // Otherwise the `BUNDLED_` variable comes before the plain one.
  const setting = (bundled: string, variable: string) =>
    bundled || buildSettings.isPackaged
      ? bundled
      : process.env[`BUNDLED_${variable}`] || process.env[variable];
  const id = setting(buildSettings.bigQueryOAuthClientId, "BIGQUERY_OAUTH_CLIENT_ID");
  const secret = setting(buildSettings.bigQueryOAuthClientSecret, "BIGQUERY_OAUTH_CLIENT_SECRET");
  // An empty string counts as missing, and one half of the pair is not enough.
  if (id && secret) return { client_id: id, client_secret: secret };
  throw new BigQueryOAuthNotConfiguredError({
    message:
      "BigQuery OAuth is not configured for this build. Set BUNDLED_BIGQUERY_OAUTH_CLIENT_ID and BUNDLED_BIGQUERY_OAUTH_CLIENT_SECRET at build time, or BIGQUERY_OAUTH_CLIENT_ID / BIGQUERY_OAUTH_CLIENT_SECRET in your local .env to run the dev flow.",
  });
}

/**
 * Not async, so a missing OAuth client throws here directly, before a server or page is opened,
 * instead of rejecting the promise.
 */
export function runBigQueryOAuthFlow(purpose: SignInPurpose): Promise<BigQueryTokenSet> {
  // The three values belong to one sign-in. The challenge and state go into the page's address,
  // while the verifier stays in this process until the code is exchanged.
  const { verifier, challenge, state } = createPkce();
  return signInThroughBrowser({
    port: PORT,
    page: {
      url: buildBigQueryAuthUrl(state, challenge),
      provider: "bigquery",
      source: "bigquery-auth",
      ...purpose,
    },
    openingLine: "[bigquery-auth] Opening browser for authentication...",
    readCallback: (request) => parseBigQueryCallback(request, state),
    exchange: (code) => exchangeBigQueryCode(code, verifier),
    exchangeFailedText: "Token exchange error. You can close this tab.",
    timeoutError: (limit) =>
      new BigQueryOAuthTimeoutError({ message: `OAuth flow timed out after ${limit}` }),
  });
}

/** Returns a new access token. The refresh token stays the same. */
export async function refreshBigQueryToken(refreshToken: string): Promise<BigQueryTokenSet> {
  // Uses the same client as the sign-in, because a refresh token is bound to the client that it
  // was issued to.
  const tokens = await askGoogle("Token refresh", {
    refresh_token: refreshToken,
    ...requireGoogleClient(),
    grant_type: "refresh_token",
  });
  // Put last, so that it replaces whatever the answer holds, often nothing. Without it, the stored
  // token could not be renewed a second time.
  return { ...tokens, refresh_token: refreshToken };
}

function buildBigQueryAuthUrl(state: string, challenge: string): string {
  // `offline` asks for a refresh token, and `consent` makes Google issue one again for a user who
  // has already agreed. Without them, a sign-in could bring an access token that cannot be
  // renewed.
  const query = new URLSearchParams({
    client_id: requireGoogleClient().client_id,
    redirect_uri: REDIRECT_URI,
    response_type: "code",
    scope: SCOPE,
    access_type: "offline",
    prompt: "select_account consent",
    state,
    code_challenge: challenge,
    code_challenge_method: "S256",
  });
  return `${googleServices().authorize}?${query.toString()}`;
}

function parseBigQueryCallback({ target, isPage }: CallbackRequest, state: string): Callback {
  // The target includes the query, so only its start is compared. A request for `/favicon.ico`
  // ends here.
  if (!target.startsWith(CALLBACK_PATH)) return { kind: "stray", body: "Not found" };
  const text = "You can close this tab.";
  const refused = (message: string): Callback => ({
    kind: "refused",
    error: new BigQueryOAuthCallbackError({ message }),
    text,
  });
  // The target is only a path and query, so it needs a base to be parsed.
  const query = new URL(target, REDIRECT_URI).searchParams;
  // Must come before the error and code are read, or any web page could end the sign-in with a
  // made-up callback.
  if (!isFromService(query, state, isPage)) return { kind: "foreign", text };
  const [error, code] = [query.get("error"), query.get("code")];
  // An error wins over a code if the callback has both.
  if (error) return refused(`OAuth error: ${error}`);
  return code ? { kind: "code", code } : refused("No authorization code received");
}

async function exchangeBigQueryCode(code: string, verifier: string): Promise<BigQueryTokenSet> {
  // The verifier proves that this process began the sign-in, as Google compares it with the
  // challenge sent earlier.
  return askGoogle("Token exchange", {
    code,
    ...requireGoogleClient(),
    redirect_uri: REDIRECT_URI,
    grant_type: "authorization_code",
    code_verifier: verifier,
  });
}

async function askGoogle(step: string, form: Record<string, string>): Promise<BigQueryTokenSet> {
  // `step` tells the two uses apart, as in "Token refresh failed (400): Bad request".
  const refusal = (status: number, text: string) =>
    new BigQueryTokenRequestError({ message: `${step} failed (${status}): ${text}`, status });
  const answer = await requestToken(googleServices().token, form, refusal);
  const { access_token, refresh_token, expires_in = 0 } = answer;
  // Turns a lifetime in seconds into a point in time: 3600 gives now plus 3,600,000 ms. If the
  // lifetime is missing, it counts as 0, so the token is already expired when it is next looked
  // at.
  return { access_token, refresh_token, expiry_date: Date.now() + expires_in * 1000 };
}
