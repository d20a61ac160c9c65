/** Turns a vendor's HTTP errors into messages that tell the user what to do, such as reconnect. */

export interface DcpHttpErrorInfo {
  readonly status: number;
  readonly statusText: string;
  readonly responseBody: string;
  readonly url: string;
  readonly method: string;
}

/** A connector's own message for an HTTP error. Undefined means the default message. */
export type DcpHttpErrorFormatter = (info: DcpHttpErrorInfo) => string | undefined;

export function formatVendorHttpError(
  info: DcpHttpErrorInfo,
  override?: DcpHttpErrorFormatter,
): string {
  const body = info.responseBody.trim();
  return (override?.(info) || describeStatus(info)) + (body && ` Vendor response: ${body}`);
}

function describeStatus({ status, statusText }: DcpHttpErrorInfo): string {
  switch (status) {
    case 401:
      return "Authentication failed. Reconnect the connector or update its credentials.";
    case 403:
      return "The connector does not have permission to access this resource. Check its scopes and resource sharing.";
    case 404:
      return "The requested resource was not found, or the connector cannot access it.";
    case 429:
      return "The vendor rate limit was reached. Try the refresh again later.";
    default:
      return `The vendor returned HTTP ${`${status} ${statusText.trim()}`.trimEnd()}.`;
  }
}
