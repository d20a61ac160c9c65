/** Keeps the cloud's requests that are in progress, to find out which of them needs a sign-in. */
import type { OpenAuthBrowserRequest } from "../ipc-protocol.ts";

export type WarehouseProvider = OpenAuthBrowserRequest["provider"];

export interface AuthRequestContext {
  readonly requestId: string;
  readonly provider: WarehouseProvider;
  readonly orgId: string;
  readonly databaseConfigId?: string | undefined;
  readonly requestType?: string | undefined;
  readonly host?: string | undefined;
}

/** The requests in progress, oldest first. */
const registered = new Set<AuthRequestContext>();

/** The sign-ins that requests have needed, until a later request succeeds with the same sign-in. */
export const neededSignIns = new Set<string>();

/** Names a sign-in. Google has one for all projects, the others one for each host. */
export const signInOf = ({ provider, host }: Pick<AuthRequestContext, "provider" | "host">) =>
  provider === "bigquery" ? provider : `${provider} ${comparable(host)}`;

/** Returns a function that removes exactly this registration. */
export function registerAuthRequestContext(context: AuthRequestContext): () => void {
  const entry = { ...context };
  registered.add(entry);
  return () => void registered.delete(entry);
}

/**
 * Finds a request by its id if that is given, else by its host if that is given. Otherwise returns
 * the provider's newest request.
 */
export function findAuthRequestContext(
  provider: WarehouseProvider,
  requestId?: string,
  host?: string,
): AuthRequestContext | undefined {
  const contexts = [...registered].filter((context) => context.provider === provider);
  const wantedId = requestId?.trim();
  if (wantedId) return contexts.find((context) => context.requestId === wantedId);
  if (comparable(host) === "") return contexts.at(-1);
  return (
    contexts.find((context) => comparable(context.host) === comparable(host)) ??
    contexts.find((context) => comparable(context.host) === "")
  );
}

const comparable = (host = "") => host.trim().toLowerCase();
