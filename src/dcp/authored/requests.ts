/**
 * Builds the requests of an authored source from its JSON specification, and sends them with the
 * host's `httpFetch`.
 */
import type { JsonObject } from "./json-object.ts";
import { type PageState, pagingParameters } from "./paging.ts";
import { DcpAuthoredRuntimeError } from "./runtime-errors.ts";
import type { DcpAuthoredSourceSpec } from "./source-spec.ts";
import {
  fixedTextOf,
  renderAuthoredBody,
  renderAuthoredTemplate,
  type TemplateScopes,
} from "./templates.ts";

/** What an authored source needs from its host. */
export interface AuthoredSourceContext {
  readonly now: Date;
  /** Called for each secret before each request, so that no values are kept. */
  readonly getSecret?: (name: string) => Promise<string | undefined>;
  readonly httpFetch?: AuthoredHttpFetch;
  /** An `httpFetch` in here is used instead of the context's own. */
  readonly capabilities?: { readonly httpFetch?: AuthoredHttpFetch };
}

export type AuthoredHttpFetch = (
  url: string,
  init: Pick<AuthoredRequest, "method" | "headers" | "body">,
) => Promise<{
  readonly status: number;
  readonly ok: boolean;
  /** The URL that answered, or an empty string. */
  readonly url: string;
  readonly headers: { readonly entries: () => Iterable<readonly [name: string, value: string]> };
  readonly json: () => Promise<unknown>;
}>;

export interface AuthoredRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string;
}

/** What a request is built from, in addition to the source's specification. */
export interface AuthoredRequestPart {
  readonly input: JsonObject;
  readonly page: PageState;
  readonly nextUrl?: string | undefined;
  /** Replaces the declared method. The request then has no body. */
  readonly method?: "HEAD";
}

export interface AuthoredAnswer {
  readonly body: unknown;
  /** Keyed by the header's name in lower case. */
  readonly headers: ReadonlyMap<string, string>;
  readonly url: string;
}

export async function sendAuthoredRequest(
  spec: DcpAuthoredSourceSpec,
  context: AuthoredSourceContext,
  part: AuthoredRequestPart,
): Promise<AuthoredAnswer> {
  const secrets = await resolveSecrets(spec.auth.secretKeys, context);
  const { url, ...init } = buildAuthoredRequest(spec, part, secrets);
  const httpFetch = context.capabilities?.httpFetch ?? context.httpFetch;
  if (!httpFetch) {
    throw new DcpAuthoredRuntimeError({ message: "DCP runtime did not provide brokered HTTP" });
  }

  const response = await httpFetch(url, init);
  const hasBody = init.method !== "HEAD" && response.status !== 204;
  const body = hasBody ? await response.json() : null;
  if (!response.ok) {
    const shownUrl = withoutSecrets(url, Object.values(secrets));
    throw new DcpAuthoredRuntimeError({
      message: `${init.method} ${shownUrl} failed with HTTP ${response.status}`,
    });
  }
  const headers = Array.from(response.headers.entries(), ([name, value]) => {
    return [name.toLowerCase(), value] as const;
  });
  return { body, headers: new Map(headers), url: response.url || url };
}

export function buildAuthoredRequest(
  { request, pagination }: DcpAuthoredSourceSpec,
  part: AuthoredRequestPart,
  secrets: Readonly<Record<string, string>>,
): AuthoredRequest {
  const scopes: TemplateScopes = { input: part.input, secret: secrets, page: { ...part.page } };
  const renderAll = (templates: Readonly<Record<string, string>>) =>
    Object.entries(templates).map(
      ([name, template]) => [name, renderAuthoredTemplate(template, scopes)] as const,
    );

  const body = part.method ? undefined : renderAuthoredBody(request.body, scopes);
  return {
    url:
      part.nextUrl ??
      mergeQueryParameters(renderUrl(request.url, scopes), [
        ...renderAll(request.query),
        ...pagingParameters(pagination, part.page),
      ]),
    method: part.method ?? request.method,
    headers: Object.fromEntries(renderAll(request.headers)),
    ...(body !== undefined && { body: JSON.stringify(body) }),
  };
}

/** Entries replace the URL's parameters of the same name, but not each other. */
export function mergeQueryParameters(
  url: string,
  entries: ReadonlyArray<readonly [name: string, value: string]>,
): string {
  if (entries.length === 0) return url;
  const [, path = "", query = "", fragment = ""] = /^([^?#]*)(?:\?([^#]*))?(#[^]*)?$/.exec(url)!;
  const encoded = entries.map((entry) => entry.map(encodeURIComponent) as [string, string]);
  const replaced = new Set(encoded.map(([name]) => name));
  const kept = query.split("&").filter((piece) => piece && !replaced.has(piece.split("=", 1)[0]!));
  return `${path}?${[...kept, ...encoded.map((entry) => entry.join("="))].join("&")}${fragment}`;
}

async function resolveSecrets(
  keys: readonly string[],
  context: AuthoredSourceContext,
): Promise<Readonly<Record<string, string>>> {
  return Object.fromEntries(
    await Promise.all(
      keys.map(async (key) => {
        const value = await context.getSecret?.(key);
        if (value) return [key, value] as const;
        throw new DcpAuthoredRuntimeError({ message: `Missing DCP secret: ${key}` });
      }),
    ),
  );
}

/** Inputs can contain several path segments, but must not lead out of the template's fixed path. */
function renderUrl(template: string, scopes: TemplateScopes): string {
  const url = renderAuthoredTemplate(template, scopes);
  if (new URL(url).pathname.startsWith(new URL(fixedTextOf(template)).pathname)) return url;
  throw new DcpAuthoredRuntimeError({ message: "Authored source request.url left its fixed path" });
}

function withoutSecrets(url: string, secrets: readonly string[]): string {
  return secrets
    .flatMap((secret) => [secret, encodeURIComponent(secret)])
    .toSorted((a, b) => b.length - a.length)
    .reduce((text, secret) => text.replaceAll(secret, "<redacted>"), url);
}
