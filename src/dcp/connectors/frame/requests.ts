/** Requests to a vendor: their addresses, the choice of the fetch, and the decoding of answers. */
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

/** Asks with GET, or with POST when there is a body, and gives the parsed answer. */
export type VendorFetch = (url: string, body?: object) => Step<unknown>;

export function vendorFetch(
  context: FirstPartyContext,
  vendor: {
    readonly headers: Readonly<Record<string, string>>;
    /** The secrets in the headers, which no failure may quote. */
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
    // The kit's own span would record the failure as it came, so one of the same name stands in.
    return yield* dcpFetchJson(request).pipe(
      Effect.withTracerEnabled(false),
      hideSecrets,
      withSecretSpan("dcp.fetchJson"),
    );
  });
}

/** Leaves out what is absent or empty. A list repeats its name. */
export function withQuery(address: string, query: Query): string {
  const parameters = new URLSearchParams();
  for (const [name, given] of Object.entries(query)) {
    for (const value of [given ?? ""].flat()) {
      if (value !== "") parameters.append(name, String(value));
    }
  }
  return parameters.size === 0 ? address : `${address}?${parameters.toString()}`;
}

/** Makes a text from outside exactly one segment of a path, so that it cannot lead elsewhere. */
export function pathSegment(
  text: string,
  ConnectorError: ConnectorErrorClass,
): Effect.Effect<string, ConnectorFailure> {
  // Encoding leaves dots alone, and throws for half a character.
  return /^\.{0,2}$/.test(text) || !text.isWellFormed()
    ? Effect.fail(new ConnectorError({ message: `"${text}" is not a valid identifier.` }))
    : Effect.succeed(encodeURIComponent(text));
}

export function withoutTrailingSlashes(address: string): string {
  return address.replace(/(?<!\/)\/+$/, "");
}

/** Decodes an answer, and fails with `message` for one of another shape. */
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

/** A member that an answer may lack. */
export function optionalMember<Value, Encoded>(type: Schema.Schema<Value, Encoded>) {
  return Schema.optionalWith(type, { exact: true });
}

/** The status of a refused request, which a host may have wrapped in failures of its own. */
export function httpStatusOf(failure: unknown): number | undefined {
  let link = failure;
  for (let depth = 0; depth < MAX_CAUSE_DEPTH && isObjectRecord(link); depth++) {
    if (typeof link.status === "number") return link.status;
    link = link.cause;
  }
  return undefined;
}

/** `fetch` quotes a header that it refuses, and a vendor may quote a key that it does not know. */
function failureWithoutSecrets(failure: unknown, url: string, secrets: readonly string[]): unknown {
  const message = withoutSecrets(errorMessage(failure), secrets);
  if (message === errorMessage(failure) && !holdsSecret(failure, secrets)) return failure;
  const status = httpStatusOf(failure);
  return new DcpFetchError({ message, url, ...(status !== undefined && { status }) });
}
