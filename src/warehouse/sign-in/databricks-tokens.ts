/** Stores the user's Databricks tokens, one for each workspace, in one encrypted file. */
import { Option, Schema } from "effect";
import { errorMessageWithCause } from "../../base/error-cause.ts";
import { isPlainRecord } from "../../base/untyped-values.ts";
import { openSecretFile } from "../../platform/secret-file.ts";
import { userDataPath, warehouseApplication } from "../application.ts";
import { normalizeDatabricksHost } from "../databricks-hosts.ts";
import { DatabricksStoredToken, type DatabricksTokenView } from "../ipc-protocol.ts";

export function readDatabricksToken(host: string): DatabricksTokenView | undefined {
  const entry = tokenFile().read().get(normalizeDatabricksHost(host));
  const token = Option.getOrUndefined(Schema.decodeUnknownOption(DatabricksStoredToken)(entry));
  return token?.accessToken ? tokenViewOf(token) : undefined;
}

export function storeDatabricksToken(host: string, token: DatabricksStoredToken): void {
  const { accessToken, refreshToken, scopes, clientId, provenance } = token;
  const entry = { accessToken, refreshToken, scopes, clientId, provenance };
  write((entries) => entries.set(normalizeDatabricksHost(host), entry));
}

export function forgetDatabricksToken(host: string): void {
  const key = normalizeDatabricksHost(host);
  if (tokenFile().read().has(key)) write((entries) => entries.delete(key));
}

export function tokenViewOf(token: DatabricksStoredToken): DatabricksTokenView {
  const expirationTime = expiryOf(token.accessToken);
  return { ...token, expirationTime, hasExpired: expirationTime <= Math.floor(Date.now() / 1000) };
}

/**
 * Returns the time at which a token expires, in seconds since the epoch. If the token is no JWT,
 * returns 0, which counts as expired.
 */
function expiryOf(accessToken: string): number {
  const claims = parseRecord(Buffer.from(accessToken.split(".")[1] ?? "", "base64").toString());
  return typeof claims?.["exp"] === "number" ? claims["exp"] : 0;
}

function write(change: (entries: Map<string, unknown>) => void): void {
  try {
    tokenFile().update((entries) => {
      change(entries);
      return entries;
    });
  } catch (error) {
    console.warn("[databricks-auth] Failed to write token cache:", errorMessageWithCause(error));
  }
}

const tokenFile = () =>
  openSecretFile({
    path: userDataPath("databricks-cache", "oauth-tokens.bin"),
    secretStorage: warehouseApplication().desktop.secretStorage,
    empty: new Map<string, unknown>(),
    decode: (text) => {
      const entries = parseRecord(text);
      return entries && new Map(Object.entries(entries));
    },
    encode: (entries) => JSON.stringify(Object.fromEntries(entries)),
    warning: "[databricks-auth] Failed to read token cache:",
  });

function parseRecord(text: string): Readonly<Record<string, unknown>> | undefined {
  const parsed = Option.getOrUndefined(Schema.decodeOption(Schema.parseJson())(text));
  return isPlainRecord(parsed) ? parsed : undefined;
}
