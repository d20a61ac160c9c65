/**
 * Stores the tokens of Snowflake's SDK in an encrypted file, for the warehouse process. Keys are
 * stored as hashes, because they contain the names of the account and the user. Errors are only
 * logged: without the file, the user just has to sign in again.
 */
import { join } from "node:path";
import { Option, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { sha256Hex } from "../../base/hashing.ts";
import type { SecretStorage } from "../../platform/desktop.ts";
import { openSecretFile } from "../../platform/secret-file.ts";

const SnowflakeCredentialCache = Schema.Struct({
  tokens: Schema.optional(
    Schema.Record({ key: Schema.String, value: Schema.NullOr(Schema.String) }),
  ),
});
type SnowflakeCredentialCache = typeof SnowflakeCredentialCache.Type;
const decodeCache = Schema.decodeOption(Schema.parseJson(SnowflakeCredentialCache));

export function openSnowflakeCredentials(userDataFolder: string, secretStorage: SecretStorage) {
  const file = openSecretFile<SnowflakeCredentialCache>({
    path: join(userDataFolder, "snowflake-cache", "credentials.bin"),
    secretStorage,
    empty: {},
    decode: (text) => Option.getOrUndefined(decodeCache(text)),
    encode: (cache) => JSON.stringify(cache),
    warning: "[snowflake-auth] Failed to read credential cache:",
  });
  const update: typeof file.update = (change) => {
    try {
      file.update(change);
    } catch (error) {
      console.warn(
        "[snowflake-auth] Failed to write credential cache:",
        errorMessageWithCause(error),
      );
    }
  };
  const find = (key: string) => file.read().tokens?.[sha256Hex(key)];
  const write = (key: string, value: string | null) =>
    update(({ tokens }) => ({ tokens: { ...tokens, [sha256Hex(key)]: value } }));

  return {
    read: (key: string) => find(key) ?? null,
    write,
    remove: (key: string) => {
      if (find(key) !== undefined) write(key, null);
    },
    clear: () => update(() => ({})),
  };
}
