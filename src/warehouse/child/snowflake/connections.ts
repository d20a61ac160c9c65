/** Keeps signed-in connections to Snowflake, one for each account, warehouse, database and role. */
import { mkdirSync } from "node:fs";
import type { Connection } from "snowflake-sdk";
import { errorMessage } from "../../../base/error-cause.ts";
import { withTimeLimit } from "../../../base/time-limit.ts";
import { snowflakeCredClear } from "../auth-bridge-client.ts";
import { ConnectionCache } from "../connection-cache.ts";
import { captureTokens, replayTokens } from "./credentials.ts";
import {
  credentialCacheFolder,
  forgetUsername,
  knownUsername,
  rememberUsername,
} from "./identity-cache.ts";
import { execute } from "./sdk.ts";
import { connect, connectToSnowflake, destroyConnection } from "./sign-in.ts";

const ACCOUNT_DOMAIN = ".snowflakecomputing.com";
const OTHER_USER_ERROR = "differs from the user tied to the access token";
/**
 * After a longer idle time, a connection is tested before it is used again. The SDK notices a lost
 * connection only when a request fails, and sends none while the computer sleeps.
 */
const MAX_UNTESTED_IDLE_MS = 60_000;
const ANSWER_LIMIT_MS = 10_000;
/** A faster sign-in must have used stored tokens, because no user is that quick. */
const CACHED_SIGN_IN_MS = 2_000;

export interface SnowflakeConnectionParams {
  readonly account: string;
  readonly warehouse?: string | undefined;
  readonly database?: string | undefined;
  readonly role?: string | undefined;
}

const connections = new ConnectionCache<Connection>({
  logTag: "[snowflake-oauth]",
  close: (connection) => destroyConnection(connection, "unused"),
  isUsable,
});

export function snowflakeConnectionKey({
  account,
  warehouse = "",
  database = "",
  role = "",
}: SnowflakeConnectionParams): string {
  return [normalizeAccount(account), warehouse, database, role].join("|");
}

/** Returns a connection, which the caller must release. */
export async function getSnowflakeConnection(
  params: SnowflakeConnectionParams,
): Promise<Connection> {
  const key = snowflakeConnectionKey(params);
  if (connections.isOpening(key))
    console.log("[snowflake-oauth] Waiting for in-flight connection to complete");
  return await connections.acquire(key, async () => {
    const connection = await signIn(params);
    console.log("[snowflake-oauth] Connection cached for future reuse");
    return connection;
  });
}

export const releaseSnowflakeConnection = (connection: Connection): void =>
  connections.release(connection);

/** The next statement gets a new connection. Statements that run on the old one go on. */
export const dropSnowflakeConnection = (key: string): void => connections.drop(key);

export async function createSnowflakeConnection(
  params: SnowflakeConnectionParams,
  username?: string,
): Promise<Connection> {
  const account = normalizeAccount(params.account);
  if (username !== undefined) return await openConnection(params, username);
  const [connection, captured] = await captureTokens(() => openConnection(params));
  await learnUsername(connection, account);
  const learned = knownUsername(account);
  if (learned !== undefined) await replayTokens(account + ACCOUNT_DOMAIN, learned, captured);
  return connection;
}

export function normalizeAccount(account: string): string {
  const name = account.toLowerCase();
  return name.endsWith(ACCOUNT_DOMAIN) ? name.slice(0, -ACCOUNT_DOMAIN.length) : name;
}

async function isUsable(connection: Connection, idleMs: number): Promise<boolean> {
  if (connection.isUp() && (idleMs < MAX_UNTESTED_IDLE_MS || (await isResponding(connection)))) {
    console.log("[snowflake-oauth] Reusing cached connection");
    return true;
  }
  console.log(
    "[snowflake-oauth] Cached connection is down, attempting to reconnect with cached credentials",
  );
  try {
    await connect(connection);
    console.log("[snowflake-oauth] Successfully reconnected using cached credentials");
    return true;
  } catch (error) {
    console.log(
      `[snowflake-oauth] Reconnection failed, will create new connection: ${errorMessage(error)}`,
    );
    return false;
  }
}

/** Whether the connection still works. The test also renews an expired session. */
const isResponding = (connection: Connection) =>
  withTimeLimit(ANSWER_LIMIT_MS, connection.isValidAsync()).catch(() => false);

async function signIn(params: SnowflakeConnectionParams): Promise<Connection> {
  const account = normalizeAccount(params.account);
  const username = knownUsername(account);
  try {
    return await createSnowflakeConnection(params, username);
  } catch (error) {
    if (username === undefined || !errorMessage(error).includes(OTHER_USER_ERROR)) throw error;
  }
  console.warn(
    "[snowflake-oauth] Cached username no longer matches access token user — clearing identity + token cache and retrying with fresh PKCE",
  );
  forgetUsername(account);
  await snowflakeCredClear().catch((error: unknown) => {
    console.warn("[snowflake-oauth] Bridge snowflakeCredClear failed:", errorMessage(error));
  });
  return await createSnowflakeConnection(params);
}

async function openConnection(
  params: SnowflakeConnectionParams,
  username?: string,
): Promise<Connection> {
  const { warehouse, database, role } = params;
  const account = normalizeAccount(params.account);
  const credentialCacheDir = credentialCacheFolder();
  mkdirSync(credentialCacheDir, { recursive: true });
  console.log("[snowflake-oauth] OAuth cache configuration", {
    credentialCacheDir,
    account,
    username,
  });
  console.log("[snowflake-oauth] Creating new connection", {
    account,
    warehouse,
    database: database || "default",
    role: role || "default",
  });
  const startedAt = Date.now();
  const connection = await connectToSnowflake({
    account,
    authenticator: "OAUTH_AUTHORIZATION_CODE",
    application: "Kelto",
    clientStoreTemporaryCredential: true,
    credentialCacheDir,
    clientSessionKeepAlive: true,
    ...(username && { username }),
    ...(warehouse && { warehouse }),
    ...(database && { database }),
    ...(role && { role }),
  });
  const durationMs = Date.now() - startedAt;
  console.log("[snowflake-oauth] Connection established successfully", {
    durationMs,
    likelyCachedTokens: durationMs < CACHED_SIGN_IN_MS,
  });
  return connection;
}

/**
 * Asks Snowflake for the user's name, and stores it. If that fails, the user only has to sign in
 * again after the next start.
 */
async function learnUsername(connection: Connection, account: string): Promise<void> {
  try {
    const { rows } = await execute(connection, { sqlText: "SELECT CURRENT_USER() AS USERNAME" });
    const username = rows[0]?.["USERNAME"] ?? rows[0]?.["username"];
    if (typeof username !== "string") return;
    rememberUsername(account, username);
    console.log("[snowflake-oauth] Captured Snowflake username for cache");
  } catch (error) {
    console.warn(
      "[snowflake-oauth] Failed to capture CURRENT_USER() for identity cache:",
      errorMessage(error),
    );
  }
}
