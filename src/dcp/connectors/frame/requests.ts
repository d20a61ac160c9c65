/** Sends requests to a vendor: builds the URL, chooses the fetch, and decodes the answer. */
import { Effect, Schema } from "effect";
import { errorMessage } from "../../../base/error-cause.ts";
import { isObjectRecord } from "../../../base/untyped-values.ts";
import { DcpFetchError, dcpFetchJson } from "../../kit/fetch-json.ts";
import type { DcpHttpErrorFormatter } from "../../kit/http-error.ts";
import type {
  ConnectorErrorClass,
  ConnectorFailure,
  FirstPartyContext,
  Step,
} from "./connector.ts";
import { holdsSecret, withSecretSpan, withoutSecrets, withoutValues } from "./secrecy.ts";

const MAX_CAUSE_DEPTH = 8;

export type Query = Readonly<
  Record<string, string | number | boolean | readonly string[] | null | undefined>
>;

/** Sends a GET request, or a POST request if there is a body. Returns the parsed JSON. */
export type VendorFetch = (url: string, body?: object) => Step<unknown>;

export function vendorFetch(
  context: FirstPartyContext,
  vendor: {
    readonly headers: Readonly<Record<string, string>>;
    /** The secrets in the headers, which are redacted in errors. */
    readonly secrets: readonly string[];
    /** Runs before each request. */
    readonly pace?: Effect.Effect<void>;
    readonly formatError?: DcpHttpErrorFormatter;
  },
): VendorFetch {
  const { headers, secrets, pace = Effect.void, formatError } = vendor;
  const hostFetch = context.capabilities?.fetchJson;
  return Effect.fnUntraced(function* (url, body) {
    const request = {
      url,
      headers,
      ...(body ? { method: "POST", body: JSON.stringify(body) } : { method: "GET" }),
      ...(formatError && { formatError }),
    };
    const hideSecrets = Effect.mapError((failure: unknown) =>
      failureWithoutSecrets(failure, url, secrets),
    );
    yield* pace;
    if (hostFetch) return yield* hideSecrets(hostFetch(request));
    // The kit's span would record the unredacted error, so a span of the same name replaces it.
    return yield* dcpFetchJson(request).pipe(
      Effect.withTracerEnabled(false),
      hideSecrets,
      withSecretSpan("dcp.fetchJson"),
    );
  });
}

/** Leaves out missing and empty values. Repeats the parameter for each item of a list. */
export function withQuery(address: string, query: Query): string {
  const parameters = new URLSearchParams();
  for (const [name, given] of Object.entries(query)) {
    for (const value of [given ?? ""].flat()) {
      if (value !== "") parameters.append(name, String(value));
    }
  }
  return parameters.size === 0 ? address : `${address}?${parameters.toString()}`;
}

/** Encodes an identifier as a single path segment, so that it cannot change the rest of a path. */
export function pathSegment(
  text: string,
  ConnectorError: ConnectorErrorClass,
): Effect.Effect<string, ConnectorFailure> {
  // `encodeURIComponent` does not encode dots, and throws for an unpaired surrogate.
  return /^\.{0,2}$/.test(text) || !text.isWellFormed()
    ? Effect.fail(new ConnectorError({ message: `"${text}" is not a valid identifier.` }))
    : Effect.succeed(encodeURIComponent(text));
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/(?<!\/)\/+$/, "");
}

/** Returns a function that decodes an answer, or fails with `message` if its form is unexpected. */
export function decodeAnswer<Value, Encoded>(
  shape: Schema.Schema<Value, Encoded>,
  ConnectorError: ConnectorErrorClass,
  message: string,
): (answer: unknown) => Effect.Effect<Value, ConnectorFailure> {
  return (answer) =>
    Effect.mapError(
      Schema.decodeUnknown(shape)(answer),
      (error) => new ConnectorError({ message, cause: withoutValues(error) }),
    );
}

/** A property that can be missing in an answer. */
export function optionalMember<Value, Encoded>(type: Schema.Schema<Value, Encoded>) {
  return Schema.optionalWith(type, { exact: true });
}

/** Finds the HTTP status of a failed request, even if the host has wrapped the error in others. */
export function httpStatusOf(failure: unknown): number | undefined {
  let link = failure;
  for (let depth = 0; depth < MAX_CAUSE_DEPTH && isObjectRecord(link); depth++) {
    if (typeof link.status === "number") return link.status;
    link = link.cause;
  }
  return undefined;
}

/** Redacts secrets in an error: `fetch` quotes invalid headers, and vendors quote wrong keys. */
function failureWithoutSecrets(failure: unknown, url: string, secrets: readonly string[]): unknown {
  const message = withoutSecrets(errorMessage(failure), secrets);
  if (message === errorMessage(failure) && !holdsSecret(failure, secrets)) return failure;
  const status = httpStatusOf(failure);
  return new DcpFetchError({ message, url, ...(status !== undefined && { status }) });
}
