/** Calls BigQuery's REST API. The caller provides the access token for every call. */
import { Data } from "effect";
import { isTransientStatus } from "../../../base/retry.ts";
import { googleServices } from "../../google-services.ts";

export class BigQuerySilenceError extends Data.TaggedError("BigQuerySilenceError")<{
  readonly message: string;
}> {}

export class BigQueryApiRequestError extends Data.TaggedError("BigQueryApiRequestError")<{
  readonly message: string;
  readonly status: number;
}> {}

/** The access token for one task, such as a query. */
export interface GoogleAccess {
  token: string;
  /** Returns a new token in place of the one that BigQuery refused. */
  readonly renew?: (refused: string) => Promise<string>;
}

export interface BigQueryRequest {
  readonly method?: "GET" | "POST";
  readonly body?: unknown;
}

/** Time limit for a response to begin. A large page may take longer to arrive completely. */
export const ANSWER_LIMIT_MS = 30_000;

export async function bigQueryApiFetch(
  access: GoogleAccess,
  path: string,
  request: BigQueryRequest = {},
): Promise<Response> {
  const { token, renew } = access;
  try {
    return await send(token, path, request);
  } catch (error) {
    // The token can expire during a long job or while the computer sleeps.
    if (!(error instanceof BigQueryApiRequestError) || error.status !== 401 || !renew) throw error;
    access.token = await renew(token);
    return await send(access.token, path, request);
  }
}

export async function bigQueryJson<Answer>(
  access: GoogleAccess,
  path: string,
  request?: BigQueryRequest,
): Promise<Answer> {
  return (await (await bigQueryApiFetch(access, path, request)).json()) as Answer;
}

/** Whether a retry can succeed: the connection broke, or BigQuery was busy or unavailable. */
export const isTransientFailure = (error: unknown): boolean =>
  error instanceof BigQueryApiRequestError
    ? isTransientStatus(error.status)
    : error instanceof TypeError || error instanceof BigQuerySilenceError;

async function send(
  token: string,
  path: string,
  { method = "GET", body }: BigQueryRequest,
): Promise<Response> {
  const silence = new AbortController();
  const timer = setTimeout(() => {
    silence.abort(new BigQuerySilenceError({ message: "BigQuery did not answer in 30 seconds" }));
  }, ANSWER_LIMIT_MS);
  const response = await fetch(googleServices().bigQuery + path, {
    method,
    headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
    signal: silence.signal,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  }).finally(() => clearTimeout(timer));
  if (response.ok) return response;
  const { status } = response;
  // `classifyBigQueryError` recognises a refused sign-in by the text "bigquery api 401".
  const opening = status === 401 ? "bigquery api 401" : `BigQuery API error (${status})`;
  throw new BigQueryApiRequestError({ message: `${opening}: ${await response.text()}`, status });
}

/** Builds an API path. Encodes each value, so that none can add a path segment or a parameter. */
export const apiPath = (
  texts: TemplateStringsArray,
  ...values: readonly (string | number)[]
): string => String.raw({ raw: texts }, ...values.map((value) => encodeURIComponent(value)));
