/**
 * Reads the outcome of one call from the agent RPC's reply, which is a list of response records.
 * All clients without the RPC framework use this, so that they report the same reason for a
 * failure. Each client adds its own text to the reason.
 */
import { isPlainRecord } from "../base/untyped-values.ts";

export type RpcReplyOutcome =
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly reason: string };

export function readRpcReply(reply: unknown, requestId: string): RpcReplyOutcome {
  if (!Array.isArray(reply)) {
    return { ok: false, reason: "unrecognized response envelope" };
  }
  const response = reply.find((part) => isPlainRecord(part) && part["requestId"] === requestId);
  if (response === undefined) {
    return { ok: false, reason: `missing response for ${requestId}` };
  }
  const { _tag, exit } = response;
  return _tag === "Exit" && isPlainRecord(exit) && exit["_tag"] === "Success"
    ? { ok: true, value: exit["value"] }
    : { ok: false, reason: rpcExitFailureText(response) };
}

/**
 * Returns why a call failed, for a response record that reports no success. Several errors at once
 * count as a defect.
 */
export function rpcExitFailureText(response: unknown): string {
  if (!isPlainRecord(response)) return "unknown failure";
  if (response["_tag"] === "Defect") return "unexpected server defect";

  const exit = response["exit"];
  if (!isPlainRecord(exit) || exit["_tag"] !== "Failure") return "unknown failure";

  const cause = exit["cause"];
  if (!isPlainRecord(cause)) return "unknown failure";
  if (cause["_tag"] === "Fail") {
    const error = cause["error"];
    return isPlainRecord(error) && typeof error["message"] === "string"
      ? error["message"]
      : "unknown failure";
  }
  return isInterruptOnlyCause(cause) ? "Request cancelled" : "unexpected server defect";
}

export function isInterruptOnlyCause(cause: unknown): boolean {
  if (!isPlainRecord(cause)) return false;
  const { _tag, left, right } = cause;
  if (_tag === "Parallel" || _tag === "Sequential") {
    return isInterruptOnlyCause(left) && isInterruptOnlyCause(right);
  }
  return _tag === "Interrupt";
}

/** Removes the token from a text, because some servers quote the request in their errors. */
export function withoutToken(text: string, token: string): string {
  return token === "" ? text : text.replaceAll(token, "[token]");
}

/** Returns the start of a reply without the token, for an error message or a log. */
export function replyExcerpt(body: string, maxLength: number, token: string): string {
  return withoutToken(body, token).slice(0, maxLength);
}
