/** BigQuery's REST calls. The driver never signs in: each call is given a token. */
import { Data } from "effect";
import { googleServices } from "../../google-services.ts";

export class BigQueryApiRequestError extends Data.TaggedError("BigQueryApiRequestError")<{
  readonly message: string;
  readonly status: number;
}> {}

export interface BigQueryRequest {
  readonly method?: "GET" | "POST";
  readonly body?: unknown;
}

export async function bigQueryApiFetch(
  token: string,
  path: string,
  { method = "GET", body }: BigQueryRequest = {},
): Promise<Response> {
  const response = await fetch(googleServices().bigQuery + path, {
    method,
    headers: { Authorization: `Bearer ${token}`, "Content-Type": "application/json" },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  if (response.ok) return response;
  const { status } = response;
  // By the first of these texts the failure is later known as one of the sign-in.
  const opening = status === 401 ? "bigquery api 401" : `BigQuery API error (${status})`;
  throw new BigQueryApiRequestError({ message: `${opening}: ${await response.text()}`, status });
}

export async function bigQueryJson<Answer>(
  token: string,
  path: string,
  request?: BigQueryRequest,
): Promise<Answer> {
  return (await (await bigQueryApiFetch(token, path, request)).json()) as Answer;
}

/** A path in which each value is encoded, so that none can add a segment or a parameter. */
export const apiPath = (
  texts: TemplateStringsArray,
  ...values: readonly (string | number)[]
): string => String.raw({ raw: texts }, ...values.map((value) => encodeURIComponent(value)));
