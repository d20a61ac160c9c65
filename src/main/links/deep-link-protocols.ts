/**
 * Decodes links of the application's own URL scheme. Each host of the scheme has its own handler.
 */

/** The query parameters of a link. If a parameter is repeated, its last value counts. */
export type FlattenedQuery = Readonly<Record<string, string>>;

export interface DeepLinkProtocol<Payload> {
  readonly host: string;
  /** Throws if the parameters are invalid. */
  readonly decode: (query: FlattenedQuery) => Payload;
  readonly handler: (payload: Payload, context: DeepLinkContext) => void;
}
export interface DeepLinkContext {
  /** The link without secrets, as JSON for logs. */
  readonly deepLinkSummary: string;
  readonly url: URL;
}

export type DeepLinkDispatchResult =
  | {
      readonly kind: "silent-drop";
      readonly reason: "url-parse-failure" | "wrong-scheme" | "unknown-host";
    }
  | {
      readonly kind: "validation-failed" | "handler-error";
      readonly host: string;
      readonly error: unknown;
    }
  | { readonly kind: "dispatched"; readonly host: string };

export class DuplicateDeepLinkProtocolError extends Error {
  readonly host: string;
  constructor(host: string) {
    super(`Links to "${host}" have a protocol already`);
    this.host = host;
  }
}

export class DeepLinkProtocolRegistry {
  readonly #protocols = new Map<string, DeepLinkProtocol<unknown>>();

  register<Payload>(protocol: DeepLinkProtocol<Payload>): void {
    const { host } = protocol;
    if (this.#protocols.has(host)) throw new DuplicateDeepLinkProtocolError(host);
    this.#protocols.set(host, protocol as DeepLinkProtocol<unknown>);
  }

  lookup(host: string): DeepLinkProtocol<unknown> | undefined {
    return this.#protocols.get(host);
  }

  registeredHosts(): readonly string[] {
    return [...this.#protocols.keys()];
  }
}

export function dispatchDeepLink(
  link: string,
  scheme: string,
  registry: DeepLinkProtocolRegistry,
  summarize: (link: string) => unknown,
): DeepLinkDispatchResult {
  const url = URL.parse(link);
  if (url === null) return { kind: "silent-drop", reason: "url-parse-failure" };
  if (url.protocol !== `${scheme}:`) return { kind: "silent-drop", reason: "wrong-scheme" };
  const { host } = url;
  const protocol = registry.lookup(host);
  if (protocol === undefined) return { kind: "silent-drop", reason: "unknown-host" };
  let payload: unknown;
  try {
    payload = protocol.decode(Object.fromEntries(url.searchParams));
  } catch (error) {
    return { kind: "validation-failed", host, error };
  }
  try {
    protocol.handler(payload, { deepLinkSummary: JSON.stringify(summarize(link)), url });
  } catch (error) {
    return { kind: "handler-error", host, error };
  }
  return { kind: "dispatched", host };
}
