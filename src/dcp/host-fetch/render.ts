/**
 * Turns a plugin's request into the one that is sent: checks its destination, and inserts the
 * values of its secrets.
 */
import { Buffer } from "node:buffer";
import {
  type DcpHostFetchBody,
  DcpHostFetchRejectedError,
  type DcpHostFetchRejectionReason,
  type DcpHostFetchRequest,
  type DcpSecretReference,
  type DcpSecretTemplate,
} from "./requests.ts";

/**
 * Headers are a list of pairs, not a map, so order and repeated names survive. After rendering,
 * the values can contain secrets in plain text.
 */
export interface RenderedHostFetchRequest {
  readonly url: URL;
  readonly headers: ReadonlyArray<readonly [name: string, value: string]>;
  readonly body?: string;
  readonly contentType?: string;
}

/** The values of secrets, keyed by the secret's name. */
export type SecretValues = ReadonlyMap<string, string>;

/**
 * Entries must be in lower case, because the name of a header is lowercased before the lookup.
 */
const HOST_CONTROLLED_HEADERS = new Set([
  "connection",
  "content-length",
  "host",
  "proxy-authorization",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
]);

export function createHostFetchRejection(
  reason: DcpHostFetchRejectionReason,
  message: string,
  about: { readonly host?: string; readonly secretName?: string } = {},
): DcpHostFetchRejectedError {
  return new DcpHostFetchRejectedError({ reason, message, ...about });
}

export function parseHostFetchUrl(text: string): URL {
  const url = URL.parse(text);
  if (url) return url;
  throw createHostFetchRejection("InvalidRequest", "The host fetch URL is invalid.");
}

export function assertEgressUrlAllowed(url: URL): void {
  const about = url.hostname ? { host: url.hostname } : {};
  if (url.protocol !== "https:" && url.protocol !== "http:") {
    throw createHostFetchRejection(
      "UnsupportedProtocol",
      `Only HTTP and HTTPS egress is supported for ${url.hostname || "the requested destination"}.`,
      about,
    );
  }
  if (url.username || url.password) {
    throw createHostFetchRejection(
      "InvalidRequest",
      "Credentials in request URLs are not allowed.",
      about,
    );
  }
}

/**
 * Only template headers need the check: a `BasicAuthorization` header has no name of its own and
 * is rendered as `authorization`, which is not in the set.
 */
export function rejectHostControlledHeaders(request: DcpHostFetchRequest): void {
  for (const header of request.headers ?? []) {
    if (
      header._tag === "TemplateHeader" &&
      HOST_CONTROLLED_HEADERS.has(header.name.toLowerCase())
    ) {
      throw createHostFetchRejection(
        "InvalidRequest",
        `The ${header.name} header is controlled by the host egress proxy.`,
      );
    }
  }
}

/** `url` is used instead of the request's own URL, since it changes with each redirect. */
export function renderHostFetchRequest(
  request: DcpHostFetchRequest,
  url: URL,
  values: SecretValues,
): RenderedHostFetchRequest {
  // Runs first, so that a forbidden header is reported before a secret is looked up.
  rejectHostControlledHeaders(request);
  // `append` changes the URL in place. The copy keeps the caller's `url` free of query values,
  // which may contain secrets.
  const target = new URL(url);
  // Existing parameters stay: `?a=1` with a field `a` of value `2` becomes `?a=1&a=2`.
  for (const { name, value } of request.query ?? []) {
    target.searchParams.append(name, renderTemplate(value, values));
  }

  const body = renderHostFetchBody(request.body, values);
  const headers = (request.headers ?? []).map((header) =>
    header._tag === "TemplateHeader"
      ? ([header.name, renderTemplate(header.value, values)] as const)
      : (["authorization", basicAuthorization(header, values)] as const),
  );
  // A content type among the request's own headers wins over the body's, whatever its case.
  // Without this check the header would be sent twice.
  const hasContentType = headers.some(([name]) => name.toLowerCase() === "content-type");
  if (body.contentType !== undefined && !hasContentType) {
    headers.push(["content-type", body.contentType]);
  }
  return { url: target, headers, ...body };
}

export function renderHostFetchBody(
  body: DcpHostFetchBody | undefined,
  values: SecretValues,
): Pick<RenderedHostFetchRequest, "body" | "contentType"> {
  switch (body?._tag) {
    // A missing body has no tag, so it ends up here and adds neither a body nor a content type.
    case undefined:
      return {};
    case "TextBody":
      return {
        body: renderTemplate(body.value, values),
        ...(body.contentType !== undefined && { contentType: body.contentType }),
      };
    case "FormBody": {
      // Pairs keep their order and repeated names. `URLSearchParams` does the escaping, so a value
      // `a b` is sent as `a+b`.
      const fields = body.fields.map(({ name, value }) => [name, renderTemplate(value, values)]);
      return {
        body: new URLSearchParams(fields).toString(),
        contentType: "application/x-www-form-urlencoded;charset=UTF-8",
      };
    }
    case "JsonObjectBody": {
      // Plain values keep their JSON type, while a template always becomes a string: the number 5
      // stays `5`, but a template that renders to 5 becomes `"5"`.
      const fields = body.fields.map(({ name, value }) => [
        name,
        isTemplate(value) ? renderTemplate(value, values) : value,
      ]);
      // If a name occurs twice, `Object.fromEntries` keeps the last value.
      return { body: JSON.stringify(Object.fromEntries(fields)), contentType: "application/json" };
    }
  }
}

/** Returns every secret that the request uses, once, in the order of first use. */
export function collectSecretReferences(request: DcpHostFetchRequest): DcpSecretReference[] {
  const { headers = [], query = [], body } = request;
  return mergeSecretReferences(
    headers.flatMap((header) =>
      header._tag === "TemplateHeader"
        ? referencesIn(header.value)
        : [header.username, header.password],
    ),
    query.flatMap(({ value }) => referencesIn(value)),
    body === undefined
      ? []
      : body._tag === "TextBody"
        ? referencesIn(body.value)
        : body.fields.flatMap(({ value }) => (isTemplate(value) ? referencesIn(value) : [])),
  );
}

/**
 * Two references are the same if their names are equal. The first one is kept, and the map's
 * insertion order gives the order of the result.
 */
export function mergeSecretReferences(
  ...lists: ReadonlyArray<readonly DcpSecretReference[]>
): DcpSecretReference[] {
  const byName = new Map<string, DcpSecretReference>();
  for (const reference of lists.flat()) {
    if (!byName.has(reference.name)) byName.set(reference.name, reference);
  }
  return [...byName.values()];
}

/**
 * Renders each chunk and joins them without a separator: the literal `Bearer ` and a raw secret
 * `abc` give `Bearer abc`. The encoding applies to the secret alone, not to the literals around
 * it.
 */
function renderTemplate({ chunks }: DcpSecretTemplate, values: SecretValues): string {
  return chunks
    .map((chunk) => {
      if (chunk._tag === "Literal") return chunk.value;
      const value = secretValue(chunk.reference, values);
      switch (chunk.encoding) {
        case "raw":
          return value;
        case "uri_component":
          // `encodeURIComponent` throws on a lone surrogate, so `toWellFormed` first replaces it
          // with U+FFFD.
          return encodeURIComponent(value.toWellFormed());
        case "base64":
          return Buffer.from(value).toString("base64");
      }
    })
    .join("");
}

function basicAuthorization(
  header: { readonly username: DcpSecretReference; readonly password: DcpSecretReference },
  values: SecretValues,
): string {
  // Joined with a colon and then encoded as a whole: `u` and `p` give `u:p`, sent as `Basic dTpw`.
  const credentials = `${secretValue(header.username, values)}:${secretValue(header.password, values)}`;
  return `Basic ${Buffer.from(credentials).toString("base64")}`;
}

/**
 * Only a name that is absent from the map fails; an empty value counts as configured. The error
 * carries the secret's name, never a value.
 */
function secretValue({ name }: DcpSecretReference, values: SecretValues): string {
  const value = values.get(name);
  if (value !== undefined) return value;
  throw createHostFetchRejection("SecretUnavailable", `Secret ${name} is not configured.`, {
    secretName: name,
  });
}

function referencesIn({ chunks }: DcpSecretTemplate): DcpSecretReference[] {
  return chunks.flatMap((chunk) => (chunk._tag === "Secret" ? [chunk.reference] : []));
}

/**
 * Enough to tell a template from the other values that a JSON field may have: string, number,
 * boolean and null. Null needs its own test, because its `typeof` is also `object`.
 */
function isTemplate(value: unknown): value is DcpSecretTemplate {
  return typeof value === "object" && value !== null;
}
