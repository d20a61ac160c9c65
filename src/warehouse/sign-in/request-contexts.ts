/** The cloud's requests that are being worked on, so that a sign-in can be traced to the one that needs it. */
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

/** Oldest first. */
const registered = new Set<AuthRequestContext>();

/** Gives the function that removes exactly this registration. */
export function registerAuthRequestContext(context: AuthRequestContext): () => void {
  const entry = { ...context };
  registered.add(entry);
  return () => void registered.delete(entry);
}

/** By request where one is named, else by host, else the provider's newest. */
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
