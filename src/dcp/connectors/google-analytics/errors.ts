/** The errors of both Google Analytics sources. */
import { Data, ParseResult } from "effect";
import type { DcpHttpErrorFormatter } from "../../kit/http-error.ts";
import { httpStatusOf } from "../frame/requests.ts";
import { withoutValues } from "../frame/secrecy.ts";

export class GoogleAnalyticsError extends Data.TaggedError("GoogleAnalyticsError")<{
  readonly message: string;
  readonly issuePaths?: readonly string[];
}> {}

class GoogleAnalyticsAuthenticationRequiredError extends Data.TaggedError(
  "GoogleAnalyticsAuthenticationRequiredError",
)<{ readonly status: 401 }> {
  override readonly message =
    "Google Analytics authentication failed. Reconnect Google Analytics in Settings → Connections.";
}

class GoogleAnalyticsPropertyAccessDeniedError extends Data.TaggedError(
  "GoogleAnalyticsPropertyAccessDeniedError",
)<{ readonly propertyId: string; readonly status: number }> {
  override readonly message = `Google Analytics permission denied for property ${this.propertyId}. Add the Kelto service account as a Viewer and refresh again.`;
}

export const formatHttpError: DcpHttpErrorFormatter = ({ status }) => {
  if (status === 401)
    return "Google Analytics authentication failed. Reconnect Google Analytics in Settings > Connections.";
  return status === 403 || status === 404
    ? "Google Analytics could not access this property. Enable the Google Analytics Data API and add the Kelto service account as a Viewer on the GA4 property, then refresh again."
    : undefined;
};

/** Replaces an HTTP error that the user can fix with an error that says how. */
export function explainRefusal(failure: unknown): unknown {
  const status = httpStatusOf(failure);
  if (status === 401) return new GoogleAnalyticsAuthenticationRequiredError({ status });
  if (status !== 403 && status !== 404) return failure;
  return new GoogleAnalyticsPropertyAccessDeniedError({
    propertyId: "configured GA4 property",
    status,
  });
}

/** Returns the paths at which decoding failed, without the invalid values. */
export function issuePathsOf(error: ParseResult.ParseError): string[] {
  const issues = ParseResult.ArrayFormatter.formatErrorSync(withoutValues(error));
  return [...new Set(issues.map(({ _tag, path }) => `${_tag}@${path.join(".") || "<root>"}`))];
}
