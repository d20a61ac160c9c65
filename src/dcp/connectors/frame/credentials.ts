/** Credentials from the host: its secrets first, then the organisation's connection. Empty means absent. */
import { Effect } from "effect";
import type { FirstPartyContext, Step } from "./connector.ts";

export type Settings = Readonly<Record<string, string | undefined>>;

export function readSecret(context: FirstPartyContext, key: string): Step<string | undefined> {
  return Effect.map(
    context.secrets?.get?.(key) ?? Effect.succeed(""),
    (value) => value || undefined,
  );
}

/** Empty when the organisation has no such connection, or the host keeps none. */
export function connectionSettings(context: FirstPartyContext, kind: string): Step<Settings> {
  const stored = context.capabilities?.resolveConnectionConfig?.({ kind, orgId: context.orgId });
  return Effect.map(stored ?? Effect.succeed(null), (settings) =>
    Object.fromEntries(Object.entries(settings ?? {}).filter(([, value]) => value)),
  );
}

/**
 * Offers `connect` the secrets, under the names that they have in a connection's settings, and
 * those settings only if it makes nothing of them. The two are never mixed.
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

/** For connections that consist of one key. */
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

/** For connections whose token the host keeps fresh. */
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
