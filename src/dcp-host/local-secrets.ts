/**
 * Stores the credentials of plugins in one file, encrypted with the system's keyring. Each
 * operation is synchronous and reads the file again. Only `resolveDcpLocalSecretValue` returns a
 * secret's value.
 */
import { unlinkSync } from "node:fs";
import { join } from "node:path";
import { Data, Option, Schema } from "effect";
import {
  DcpLocalSecretSummarySchema,
  type DcpLocalSecretUpsertInputSchema,
  type DcpSecretHostApprovalSetInputSchema,
} from "../contract/desktop-contract/plugin-secrets.ts";
import { openSecretFile } from "../platform/secret-file.ts";
import { dcpHostApplication } from "./application.ts";
import { recordDcpAuditEvent } from "./audit/audit-log.ts";

type Message = { readonly message: string };
export class InvalidDcpLocalSecretInputError extends Data.TaggedError(
  "InvalidDcpLocalSecretInputError",
)<Message> {}
export class DcpSecretHostApprovalForbiddenError extends Data.TaggedError(
  "DcpSecretHostApprovalForbiddenError",
)<Message> {}
export class DcpLocalSecretNotFoundError extends Data.TaggedError(
  "DcpLocalSecretNotFoundError",
)<Message> {}

const DcpLocalSecretRecord = Schema.Struct({
  ...DcpLocalSecretSummarySchema.fields,
  value: Schema.NonEmptyString,
});
type Secret = typeof DcpLocalSecretRecord.Type;
type Summary = typeof DcpLocalSecretSummarySchema.Type;
type UpsertInput = typeof DcpLocalSecretUpsertInputSchema.Type;

export function listDcpLocalSecrets(): Summary[] {
  const summaries = secretFile().read().map(summaryOf);
  return summaries.sort((a, b) => b.updatedAt - a.updatedAt || a.label.localeCompare(b.label));
}

/** Creates a secret if the input has no handle. An update keeps the owner and approved hosts. */
export function upsertDcpLocalSecret(input: UpsertInput): Summary {
  const label = input.label.trim();
  const value = input.value.trim();
  if (label === "") throw invalid("[dcp-local-secrets] Secret label is required.");
  if (value === "") throw invalid("[dcp-local-secrets] Secret value is required.");

  let saved!: Secret;
  secretFile().update((secrets) => {
    const { handle, now } = input.handle
      ? { handle: input.handle, now: Date.now() }
      : freeHandle(input, secrets);
    const existing = secrets.find((secret) => secret.handle === handle);
    const pluginId = existing?.pluginId ?? input.pluginId;
    const secretKey = existing?.secretKey ?? input.secretKey;
    const connectionKind = existing?.connectionKind ?? input.connectionKind;
    saved = {
      handle,
      label,
      value,
      scopes: input.scopes ?? existing?.scopes ?? [],
      hostApprovals: existing?.hostApprovals ?? [],
      createdAt: existing?.createdAt ?? now,
      updatedAt: now,
      ...(pluginId && { pluginId }),
      ...(secretKey && { secretKey }),
      ...(connectionKind && { connectionKind }),
    };
    return [...secrets.filter((secret) => secret !== existing), saved];
  });
  return summaryOf(saved);
}

export function removeDcpLocalSecret(handle: string): void {
  const file = secretFile();
  const secrets = file.read();
  const remaining = secrets.filter((secret) => secret.handle !== handle);
  if (remaining.length === secrets.length) return;
  if (remaining.length === 0) {
    try {
      return unlinkSync(secretsPath());
    } catch {
      // If the file cannot be deleted, an empty store is written below.
    }
  }
  file.update(() => remaining);
}

/** Also makes this secret the newest for its key. Only the newest secret of a key is used. */
export function setDcpSecretHostApproval(
  input: typeof DcpSecretHostApprovalSetInputSchema.Type & {
    readonly actorId: string;
    readonly authorization: string;
  },
): Summary {
  const { handle, approved, actorId, authorization } = input;
  if (authorization !== "server_verified_admin") {
    throw new DcpSecretHostApprovalForbiddenError({
      message:
        "Only a server-verified organization administrator can change secret host approvals.",
    });
  }
  const host = normalizeDcpSecretHost(input.host);
  if (host === undefined)
    throw invalid("Enter a hostname without a scheme, port, path, or wildcard.");

  let saved!: Secret;
  secretFile().update((secrets) => {
    const existing = secrets.find((secret) => secret.handle === handle);
    if (!existing)
      throw new DcpLocalSecretNotFoundError({ message: "The local secret no longer exists." });
    if (approved && !(existing.pluginId && existing.secretKey)) {
      throw invalid("Secret host approvals require a secret owned by one DCP plugin.");
    }
    const now = Date.now();
    const hostApprovals = existing.hostApprovals.filter((approval) => approval.host !== host);
    if (approved) hostApprovals.push({ host, approvedAt: now, approvedBy: actorId });
    saved = { ...existing, hostApprovals, updatedAt: now };
    return secrets.map((secret) => (secret === existing ? saved : secret));
  });
  recordDcpAuditEvent({
    eventType: approved ? "secret_host_approved" : "secret_host_revoked",
    pluginId: saved.pluginId ?? "global",
    secretName: saved.secretKey,
    host,
    actorType: "user",
    actorId,
    actorRole: authorization,
  });
  return summaryOf(saved);
}

/** Returns the keys of the plugin's stored secrets. If `keys` is given, all others are left out. */
export function getDcpLocalSecretNamesForPlugin(
  pluginId: string,
  keys?: readonly string[],
): string[] {
  const stored = secretsOf(pluginId).flatMap((secret) => secret.secretKey ?? []);
  return [...new Set(stored)].filter((key) => keys?.includes(key) ?? true).sort();
}

export function resolveDcpLocalSecretValue(
  pluginId: string,
  secretKey: string,
): string | undefined {
  return currentSecret(pluginId, secretKey)?.value;
}

export function hasDcpLocalSecret(pluginId: string, secretKey: string): boolean {
  return currentSecret(pluginId, secretKey) !== undefined;
}

export function isDcpSecretHostApproved(
  pluginId: string,
  secretKey: string,
  host: string,
): boolean {
  const wanted = normalizeDcpSecretHost(host);
  const approvals = currentSecret(pluginId, secretKey)?.hostApprovals ?? [];
  return approvals.some((approval) => approval.host === wanted);
}

const invalid = (message: string) => new InvalidDcpLocalSecretInputError({ message });

const summaryOf = ({ value: _value, ...summary }: Secret): Summary => summary;

function secretsOf(pluginId: string): Secret[] {
  const secrets = secretFile().read();
  return secrets.filter((secret) => secret.pluginId === pluginId);
}

/** Of several secrets with the same key, only the newest and its approved hosts are used. */
function currentSecret(pluginId: string, secretKey: string): Secret | undefined {
  return secretsOf(pluginId)
    .filter((secret) => secret.secretKey === secretKey)
    .sort((a, b) => b.updatedAt - a.updatedAt)[0];
}

const MAX_SLUG_LENGTH = 96;

function freeHandle(owner: UpsertInput, secrets: readonly Secret[]) {
  for (let now = Date.now(); ; now++) {
    const handle = dcpLocalSecretHandle(owner, now);
    if (!secrets.some((secret) => secret.handle === handle)) return { handle, now };
  }
}

/** Shortens the names but never the time, which alone makes handles unique. */
function dcpLocalSecretHandle(
  { pluginId, secretKey, connectionKind }: UpsertInput,
  time: number,
): string {
  const names = [pluginId, secretKey, connectionKind]
    .filter(Boolean)
    .join(":")
    .toLowerCase()
    .replace(/[^a-z0-9:_]+/g, "-")
    .slice(0, MAX_SLUG_LENGTH - `:${time}`.length);
  return `desktop-local:${names === "" ? "" : `${names}:`}${time}`;
}

/**
 * Returns undefined unless the text is just a host name, without scheme, port, path or wildcard.
 */
function normalizeDcpSecretHost(text: string): string | undefined {
  const host = text.trim().toLowerCase();
  return !host.includes("*") && URL.parse(`https://${host}`)?.hostname === host ? host : undefined;
}

function secretsPath(): string {
  return join(
    dcpHostApplication().desktop.app.folders.userData,
    "dcp-local-secrets",
    "secrets.json",
  );
}

function secretFile() {
  return openSecretFile<readonly Secret[]>({
    path: secretsPath(),
    secretStorage: dcpHostApplication().desktop.secretStorage,
    empty: [],
    decode: decodeStore,
    encode: (secrets) => JSON.stringify({ version: 2, secrets }),
    warning: "[dcp-local-secrets] Failed to load local DCP secret metadata store",
  });
}

const StoredSecrets = Schema.parseJson(
  Schema.Struct({ version: Schema.Literal(1, 2), secrets: Schema.Array(Schema.Unknown) }),
);

function decodeStore(text: string): Secret[] | undefined {
  const store = Option.getOrUndefined(Schema.decodeOption(StoredSecrets)(text));
  return store?.secrets.flatMap((stored) => {
    // Drops the approved hosts of version 1, which the cloud had not confirmed.
    const record = store.version === 1 ? Object.assign({}, stored, { hostApprovals: [] }) : stored;
    const secret = Schema.decodeUnknownOption(DcpLocalSecretRecord)(record);
    return Option.toArray(secret).map(withNormalizedHosts);
  });
}

function withNormalizedHosts(secret: Secret): Secret {
  const hostApprovals = secret.hostApprovals.flatMap((approval) => {
    const host = normalizeDcpSecretHost(approval.host);
    return host === undefined ? [] : [{ ...approval, host }];
  });
  return { ...secret, hostApprovals };
}
