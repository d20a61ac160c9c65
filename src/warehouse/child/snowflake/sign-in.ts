/** One attempt to connect to Snowflake. The SDK runs the OAuth flow, and main opens the browser for it. */
import { Data } from "effect";
import type { Connection, ConnectionOptions } from "snowflake-sdk";
import { errorMessage } from "../../../base/error-cause.ts";
import { ExternalAuthBrowserSuppressedError } from "../../ipc-protocol.ts";
import { openAuthBrowser } from "../auth-bridge-client.ts";
import { loadSnowflakeSdk } from "./sdk.ts";

const GIVE_UP_MS = 2_000;
/** So long a person may take. The SDK's own limit is two minutes. */
const SIGN_IN_MS = 300_000;
/** A page that is closed by mistake can be had again, but not by every click of an impatient person. */
const REOPEN_AFTER_MS = 20_000;

export class SnowflakeOAuthConnectionError extends Data.TaggedError(
  "SnowflakeOAuthConnectionError",
)<{ readonly message: string }> {}

interface Attempt {
  readonly account: string;
  /** The page that waits for the person. */
  page?: { readonly url: string; openedAt: number };
  /** Why no browser opened. */
  refusal?: unknown;
}

/** The SDK joins the simultaneous sign-ins of an account into one flow, so a refusal concerns them all. */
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
      // A reconnect may use the stored tokens, and no more.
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
    // It cannot be destroyed before it is up, and it may still come up.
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

/** For a person who tries again in the window: the page may have been closed. */
export function reopenSnowflakeSignIn(account: string): void {
  for (const { account: waiting, page } of attempts) {
    if (waiting !== account || !page || Date.now() - page.openedAt < REOPEN_AFTER_MS) continue;
    page.openedAt = Date.now();
    openBrowser(page.url).catch(() => {}); // logged, and the page that is open already may still be used
  }
}

/** The SDK tells most failures to the callback, and rejects with the rest. */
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
 * Answers in place of the browser that never opened. Otherwise the SDK would wait two minutes for it, and
 * so would every sign-in to that account which begins in this time.
 */
async function endFlow(authorizationUrl: string): Promise<void> {
  const callback = new URL(authorizationUrl).searchParams.get("redirect_uri");
  const answer = "error=access_denied&error_description=No+browser+was+opened";
  await fetch(`${callback}/?${answer}`, { signal: AbortSignal.timeout(GIVE_UP_MS) }).catch(
    () => {},
  );
}
