/** The user's BigQuery token: from the encrypted file, else refreshed, else from a sign-in that all share. */
import { rmSync } from "node:fs";
import { Option, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { openSecretFile } from "../../shared/secret-file.ts";
import { application, userDataPath } from "../application.ts";
import type { SignInPurpose } from "../ipc-protocol.ts";
import {
  BigQueryTokenSet,
  refreshBigQueryToken,
  requireGoogleClient,
  runBigQueryOAuthFlow,
} from "./bigquery-oauth.ts";

/** A stored token must outlast the work that it is asked for. */
const REUSE_MARGIN_MS = 1_800_000;

let signingIn: Promise<string> | undefined;

export async function ensureBigQueryAccessToken(purpose: SignInPurpose = {}): Promise<string> {
  requireGoogleClient();
  const stored = tokenFile().read();
  if (stored !== null && stored.expiry_date > Date.now() + REUSE_MARGIN_MS) {
    console.info("[bigquery-auth] Using cached access token");
    return stored.access_token;
  }
  const refreshed =
    stored?.refresh_token && (await refreshCachedBigQueryToken(stored.refresh_token));
  if (refreshed) return refreshed;

  if (signingIn !== undefined) {
    console.info("[bigquery-auth] Waiting for in-flight OAuth flow to complete");
    return signingIn;
  }
  console.info("[bigquery-auth] Starting OAuth flow");
  signingIn = runBigQueryOAuthFlow(purpose)
    .then(keep)
    .finally(() => (signingIn = undefined));
  return signingIn;
}

export function signOutBigQuery(): void {
  try {
    rmSync(tokenPath(), { force: true });
  } catch (error) {
    console.warn("[bigquery-auth] Failed to clear token cache:", errorMessageWithCause(error));
  }
}

async function refreshCachedBigQueryToken(refreshToken: string): Promise<string | undefined> {
  console.info("[bigquery-auth] Refreshing expired access token...");
  try {
    const tokens = await refreshBigQueryToken(refreshToken);
    // Storing them would undo a sign-out that came meanwhile.
    return tokenFile().read()?.refresh_token === refreshToken ? keep(tokens) : tokens.access_token;
  } catch (error) {
    console.warn(
      "[bigquery-auth] Token refresh failed, will re-authenticate:",
      errorMessageWithCause(error),
    );
    return undefined;
  }
}

/** Without a keyring nothing is stored, and the token serves only those who wait for it now. */
function keep(tokens: BigQueryTokenSet): string {
  try {
    tokenFile().update(() => tokens);
  } catch (error) {
    console.warn("[bigquery-auth] Failed to save token cache:", errorMessageWithCause(error));
  }
  return tokens.access_token;
}

const tokenPath = () => userDataPath("bigquery-cache", "token.json");

const tokenFile = () =>
  openSecretFile<BigQueryTokenSet | null>({
    path: tokenPath(),
    secretStorage: application().desktop.secretStorage,
    empty: null,
    decode: (text) =>
      Option.getOrUndefined(Schema.decodeOption(Schema.parseJson(BigQueryTokenSet))(text)),
    encode: JSON.stringify,
    warning: "[bigquery-auth] Failed to load token cache:",
  });
