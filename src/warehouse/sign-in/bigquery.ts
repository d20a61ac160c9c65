/** Keeps the user's BigQuery token in an encrypted file, and renews it. */
import { rmSync } from "node:fs";
import { Option, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { openSecretFile } from "../../platform/secret-file.ts";
import { userDataPath, warehouseApplication } from "../application.ts";
import type { GoogleTokenRequest, SignInPurpose } from "../ipc-protocol.ts";
import {
  BigQueryTokenSet,
  refreshBigQueryToken,
  requireGoogleClient,
  runBigQueryOAuthFlow,
} from "./bigquery-oauth.ts";
import { reopenSignInPage } from "./browser-callback.ts";
import { createTokenSupply } from "./token-supply.ts";

/**
 * A stored token must be valid for at least this long, so that it does not expire during the work.
 * Otherwise it is renewed first.
 */
const REUSE_MARGIN_MS = 1_800_000;

/**
 * The access token that BigQuery refused last. It counts as expired, whatever its expiry date says,
 * because this computer's clock can be wrong.
 */
let refusedToken: string | undefined;

export async function ensureBigQueryAccessToken({
  refused,
  ...purpose
}: GoogleTokenRequest = {}): Promise<string> {
  requireGoogleClient();
  refusedToken = refused ?? refusedToken;
  return (await supply.ensure(purpose)).access_token;
}

export function signOutBigQuery(): void {
  try {
    rmSync(tokenPath(), { force: true });
  } catch (error) {
    console.warn("[bigquery-auth] Failed to clear token cache:", errorMessageWithCause(error));
  }
}

const supply = createTokenSupply<BigQueryTokenSet, SignInPurpose>({
  stored: () => tokenFile().read() ?? undefined,
  ageOf({ access_token, expiry_date }) {
    const leftMs = access_token === refusedToken ? 0 : expiry_date - Date.now();
    if (leftMs > REUSE_MARGIN_MS) return "fresh";
    return leftMs > 0 ? "ageing" : "expired";
  },
  renew: ({ refresh_token }) =>
    refresh_token ? refreshCachedBigQueryToken(refresh_token) : undefined,
  async signIn(purpose) {
    console.info("[bigquery-auth] Starting OAuth flow");
    return store(await runBigQueryOAuthFlow(purpose));
  },
  onJoin({ requestId }) {
    console.info("[bigquery-auth] Waiting for in-flight OAuth flow to complete");
    if (requestId === undefined) reopenSignInPage("bigquery"); // the user tries again in the window
  },
  refusedLine: "[bigquery-auth] Token refresh failed, will re-authenticate:",
});

async function refreshCachedBigQueryToken(refreshToken: string): Promise<BigQueryTokenSet> {
  console.info("[bigquery-auth] Refreshing expired access token...");
  const tokens = await refreshBigQueryToken(refreshToken);
  // Do not store the new token if the user has signed out meanwhile.
  return tokenFile().read()?.refresh_token === refreshToken ? store(tokens) : tokens;
}

/** Stores and returns a token. Without a keyring, only callers that are waiting now get it. */
function store(tokens: BigQueryTokenSet): BigQueryTokenSet {
  try {
    tokenFile().update(() => tokens);
  } catch (error) {
    console.warn("[bigquery-auth] Failed to save token cache:", errorMessageWithCause(error));
  }
  return tokens;
}

const tokenPath = () => userDataPath("bigquery-cache", "token.json");

const tokenFile = () =>
  openSecretFile<BigQueryTokenSet | null>({
    path: tokenPath(),
    secretStorage: warehouseApplication().desktop.secretStorage,
    empty: null,
    decode: (text) =>
      Option.getOrUndefined(Schema.decodeOption(Schema.parseJson(BigQueryTokenSet))(text)),
    encode: JSON.stringify,
    warning: "[bigquery-auth] Failed to load token cache:",
  });
