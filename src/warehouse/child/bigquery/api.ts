/** BigQuery's REST calls. The driver never signs in: each call is given its access. */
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

/** The access of one piece of work. */
export interface GoogleAccess {
  token: string;
  /** Gives another token than the one that was refused. */
  readonly renew?: (refused: string) => Promise<string>;
}

export interface BigQueryRequest {
  readonly method?: "GET" | "POST";
  readonly body?: unknown;
}

/** For the beginning of an answer. A large page takes its time. */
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
    // It expires during a long job, and all the more while the computer sleeps.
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

/** Whether the same question can get its answer a little later: a connection broke, or the service was away. */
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
  // By the first of these texts the failure is later known as one of the sign-in.
  const opening = status === 401 ? "bigquery api 401" : `BigQuery API error (${status})`;
  throw new BigQueryApiRequestError({ message: `${opening}: ${await response.text()}`, status });
}

/** A path in which each value is encoded, so that none can add a segment or a parameter. */
export const apiPath = (
  texts: TemplateStringsArray,
  ...values: readonly (string | number)[]
): string => String.raw({ raw: texts }, ...values.map((value) => encodeURIComponent(value)));
