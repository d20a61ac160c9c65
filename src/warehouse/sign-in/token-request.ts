/** Requests a token from an OAuth service. Errors never quote the secrets in the request. */
import { Option, Schema } from "effect";

const TokenAnswer = Schema.Struct({
  access_token: Schema.NonEmptyString,
  refresh_token: Schema.optionalWith(Schema.String, { nullable: true }),
  /** How long the access token is valid, in seconds. */
  expires_in: Schema.optionalWith(Schema.Union(Schema.Number, Schema.NumberFromString), {
    nullable: true,
  }),
  scope: Schema.optionalWith(Schema.String, { nullable: true }),
});

/** Time limit for each request to a sign-in service, so that callers do not wait for ever. */
export const SIGN_IN_REQUEST_MS = 30_000;
const SECRET_FIELDS = ["refresh_token", "client_secret", "code", "code_verifier"];

export async function requestToken(
  endpoint: string,
  form: Readonly<Record<string, string>>,
  refusal: (status: number, text: string) => Error,
): Promise<typeof TokenAnswer.Type> {
  const response = await fetch(endpoint, {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(form).toString(),
    redirect: "manual", // a redirect would take the secrets to an unchecked host
    signal: AbortSignal.timeout(SIGN_IN_REQUEST_MS),
  });
  const text = await response.text();
  if (!response.ok) {
    const secrets = SECRET_FIELDS.flatMap((field) => form[field] || []);
    const shown = secrets.reduce((rest, secret) => rest.replaceAll(secret, "[REDACTED]"), text);
    throw refusal(response.status, shown);
  }
  return Option.getOrThrowWith(Schema.decodeOption(Schema.parseJson(TokenAnswer))(text), () =>
    refusal(response.status, "the answer holds no access token"),
  );
}
