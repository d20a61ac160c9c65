/** Stores the user name for each Snowflake account. The SDK needs it to find the stored tokens. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Data } from "effect";
import { replaceFileSync } from "../../../base/replace-file.ts";
import { isPlainRecord } from "../../../base/untyped-values.ts";

export class UserDataPathUnsetError extends Data.TaggedError("UserDataPathUnsetError")<{
  readonly message: string;
}> {}

export function credentialCacheFolder(): string {
  const userData = process.env["USER_DATA_PATH"];
  if (userData) return join(userData, "snowflake-cache");
  throw new UserDataPathUnsetError({
    message:
      "USER_DATA_PATH is not set. Main must pass it in the helper process's environment so that the credential cache directory can be found.",
  });
}

export function knownUsername(account: string): string | undefined {
  const identity = readIdentities().get(account);
  const username = isPlainRecord(identity) ? identity["username"] : undefined;
  return typeof username === "string" && username !== "" ? username : undefined;
}

export function rememberUsername(account: string, username: string): void {
  if (knownUsername(account) === username) return;
  writeIdentities(readIdentities().set(account, { username, updatedAt: new Date().toISOString() }));
}

export function forgetUsername(account: string): void {
  const identities = readIdentities();
  if (identities.delete(account)) writeIdentities(identities);
}

const identityFile = () => join(credentialCacheFolder(), "identity.json");

function readIdentities(): Map<string, unknown> {
  try {
    const stored: unknown = JSON.parse(readFileSync(identityFile(), "utf8"));
    return new Map(isPlainRecord(stored) ? Object.entries(stored) : []);
  } catch {
    return new Map();
  }
}

function writeIdentities(identities: ReadonlyMap<string, unknown>): void {
  replaceFileSync(identityFile(), JSON.stringify(Object.fromEntries(identities), null, 2));
}
