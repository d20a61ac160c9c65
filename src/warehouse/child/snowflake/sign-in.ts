/** Connects to Snowflake. The SDK runs the OAuth flow, and the main process opens the browser. */
import { Data } from "effect";
import type { Connection, ConnectionOptions } from "snowflake-sdk";
import { errorMessage } from "../../../base/error-cause.ts";
import { ExternalAuthBrowserSuppressedError } from "../../ipc-protocol.ts";
import { openAuthBrowser } from "../auth-bridge-client.ts";
import { loadSnowflakeSdk } from "./sdk.ts";

const GIVE_UP_MS = 2_000;
/** Time limit for the user to finish signing in. The SDK's default is two minutes. */
const SIGN_IN_MS = 300_000;
/**
 * How soon the sign-in page may be opened again. The user may have closed it by mistake, but should
 * not get a new page with every click.
 */
const REOPEN_AFTER_MS = 20_000;

export class SnowflakeOAuthConnectionError extends Data.TaggedError(
  "SnowflakeOAuthConnectionError",
)<{ readonly message: string }> {}

interface Attempt {
  readonly account: string;
  /** The sign-in page that is open in the browser. */
  page?: { readonly url: string; openedAt: number };
  /** The reason, if no browser was opened. */
  refusal?: unknown;
}

/**
 * All sign-ins that are running. The SDK combines those to the same account into one flow, so if no
 * browser opens, they all fail.
 */
const attempts = new Set<Attempt>();

export async function connectToSnowflake(
  options: ConnectionOptions & { readonly account: string },
): Promise<Connection> {
  const sdk = await loadSnowflakeSdk();
  const attempt: Attempt = { account: options.account };
  const refused = Promise.withResolvers<never>();
  const connection = sdk.createConnection({
    ...options,
    browserActionTimeout: SIGN_IN_MS,
    openExternalBrowserCallback: (url) => {
      // A reconnect may use stored tokens, but must not open the browser.
      if (!attempts.has(attempt)) throw new Error("The stored sign-in is no longer valid");
      attempt.page = { url, openedAt: Date.now() };
      openBrowser(url).catch(async (refusal: unknown) => {
        for (const other of attempts)
          if (other.account === attempt.account) other.refusal = refusal;
        await endFlow(url);
        refused.reject(refusal);
      });
    },
  });
  attempts.add(attempt);
  const connected = connect(connection);
  try {
    await Promise.race([connected, refused.promise]);
    return connection;
  } catch (error) {
    // The connection may still come up, and only then can it be destroyed.
    connected.then(
      () => destroyConnection(connection, "failed OAuth"),
      () => {},
    );
    throw (
      attempt.refusal ??
      new SnowflakeOAuthConnectionError({
        message: `Snowflake OAuth connection failed: ${errorMessage(error)}`,
      })
    );
  } finally {
    attempts.delete(attempt);
  }
}

/** Opens the sign-in page again for a user who tries again, because they may have closed it. */
export function reopenSnowflakeSignIn(account: string): void {
  for (const { account: waiting, page } of attempts) {
    if (waiting !== account || !page || Date.now() - page.openedAt < REOPEN_AFTER_MS) continue;
    page.openedAt = Date.now();
    // A failure is already logged, and the page that was opened first may still be open.
    openBrowser(page.url).catch(() => {});
  }
}

/** The SDK reports most connection errors to the callback, and rejects with the others. */
export const connect = (connection: Connection) =>
  new Promise<void>((resolve, reject) => {
    connection.connectAsync((error) => (error ? reject(error) : resolve())).catch(reject);
  });

export function destroyConnection(connection: Connection, kind: string): void {
  connection.destroy((error) => {
    if (error)
      console.warn(`[snowflake-oauth] Error destroying ${kind} connection:`, error.message);
  });
}

async function openBrowser(url: string): Promise<void> {
  const { opened } = await openAuthBrowser({
    url,
    provider: "snowflake",
    source: "snowflake-oauth",
  }).catch((error: unknown) => {
    console.warn("[snowflake-oauth] Failed to open OAuth browser:", errorMessage(error));
    throw error;
  });
  if (opened) return;
  console.warn("[snowflake-oauth] OAuth browser open suppressed by main");
  throw new ExternalAuthBrowserSuppressedError({ message: "External browser auth is suppressed." });
}

/**
 * Ends the SDK's OAuth flow with an error, in place of the browser that did not open. Otherwise the
 * SDK would wait for the browser until the time limit, and so would every new sign-in to the
 * account.
 */
async function endFlow(authorizationUrl: string): Promise<void> {
  const callback = new URL(authorizationUrl).searchParams.get("redirect_uri");
  const answer = "error=access_denied&error_description=No+browser+was+opened";
  await fetch(`${callback}/?${answer}`, { signal: AbortSignal.timeout(GIVE_UP_MS) }).catch(
    () => {},
  );
}
