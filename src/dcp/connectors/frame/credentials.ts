/**
 * Gets a connector's credentials from the host: from its secrets, or else from the organisation's
 * connection. Empty values count as missing.
 */
import { Effect } from "effect";
import type { FirstPartyContext, Step } from "./connector.ts";

export type Settings = Readonly<Record<string, string | undefined>>;

export function readSecret(context: FirstPartyContext, key: string): Step<string | undefined> {
  return Effect.map(
    context.secrets?.get?.(key) ?? Effect.succeed(""),
    (value) => value || undefined,
  );
}

/** Returns an empty record if the organisation has no connection of this kind. */
export function connectionSettings(context: FirstPartyContext, kind: string): Step<Settings> {
  const stored = context.capabilities?.resolveConnectionConfig?.({ kind, orgId: context.orgId });
  return Effect.map(stored ?? Effect.succeed(null), (settings) =>
    Object.fromEntries(Object.entries(settings ?? {}).filter(([, value]) => value)),
  );
}

/**
 * Calls `connect` with the host's secrets, named like a connection's settings. If `connect` returns
 * undefined, calls it again with the settings of the organisation's connection. Secrets and
 * settings are never mixed.
 */
export const resolveConnection = Effect.fnUntraced(function* <Connection>(
  context: FirstPartyContext,
  kind: string,
  secretKeys: Readonly<Record<string, string>>,
  connect: (settings: Settings) => Step<Connection | undefined>,
) {
  const secrets: Record<string, string | undefined> = {};
  for (const [name, key] of Object.entries(secretKeys))
    secrets[name] = yield* readSecret(context, key);
  return (yield* connect(secrets)) ?? (yield* connect(yield* connectionSettings(context, kind)));
});

/** Returns the credentials of a connection that needs only one key. */
export function resolveKey(
  context: FirstPartyContext,
  kind: string,
  setting: string,
  secretKey: string,
): Step<string | undefined> {
  return resolveConnection(context, kind, { [setting]: secretKey }, (settings) =>
    Effect.succeed(settings[setting]),
  );
}

/** Returns the token of a connection whose token the host refreshes. */
export const resolveToken = Effect.fnUntraced(function* (
  context: FirstPartyContext,
  kind: string,
  secretKey: string,
) {
  const secret = yield* readSecret(context, secretKey);
  const fromConnection = context.capabilities?.resolveConnectionToken;
  if (secret || !fromConnection) return secret;
  return (yield* fromConnection({ kind, orgId: context.orgId })) || undefined;
});
