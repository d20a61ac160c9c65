/**
 * The token store of Snowflake's SDK, which keeps the tokens in the main process. The SDK's keys
 * contain the user's name, which is unknown at the first sign-in, so it then stores tokens without
 * a key. We capture these, and store them once Snowflake has told us the name.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import {
  snowflakeCredRead,
  snowflakeCredRemove,
  snowflakeCredWrite,
} from "../auth-bridge-client.ts";

/** The kinds of tokens, in the order in which the SDK stores them. */
const TOKEN_KINDS = [
  "OAUTH_AUTHORIZATION_CODE_ACCESS_TOKEN",
  "OAUTH_AUTHORIZATION_CODE_REFRESH_TOKEN",
];

const captureList = new AsyncLocalStorage<string[]>();

export const credentialManager = {
  read: async (key: string | null) => (key ? await snowflakeCredRead(key) : null),
  write: async (key: string | null, value: string) => {
    if (key) await snowflakeCredWrite(key, value);
    else captureList.getStore()?.push(value);
  },
  remove: async (key: string | null) => {
    // Keep refresh tokens: the SDK removes one after any failure, even a temporary one. A new
    // sign-in replaces it.
    if (key && !key.includes("REFRESH_TOKEN")) await snowflakeCredRemove(key);
  },
};

/**
 * Returns the result of `signIn`, and the tokens that the SDK stored without a key. There are no
 * tokens if the SDK has joined this sign-in to another one to the same account.
 */
export async function captureTokens<A>(signIn: () => Promise<A>): Promise<[A, readonly string[]]> {
  const captured: string[] = [];
  return [await captureList.run(captured, signIn), captured];
}

/** Stores captured tokens under the SDK's own keys, which are different from version 3.2 on. */
export async function replayTokens(
  host: string,
  username: string,
  captured: readonly string[],
): Promise<void> {
  if (captured.length === 0) return;
  for (const [at, value] of captured.slice(0, TOKEN_KINDS.length).entries()) {
    await snowflakeCredWrite(
      `{${host.toUpperCase()}}:{${username.toUpperCase()}}:{${TOKEN_KINDS[at]}}`,
      value,
    );
  }
  console.log(
    "[snowflake-oauth] Replayed captured OAuth tokens under known username — next restart should hit the cache",
    {
      count: captured.length,
    },
  );
}
