/** Logs failed warehouse work in the main process. */
import { Predicate } from "effect";
import { logPrivateFailure } from "../base/log-private-failure.ts";

/**
 * Errors that carry the warehouse's own message. That can quote the user's data, for example a
 * value that could not be converted, so crash reports must not get it.
 */
const ERRORS_WITH_WAREHOUSE_TEXT = ["QueryFailed", "QueryAuthError", "QueryCancelled"];

/**
 * Logs a failure. If the error quotes the warehouse, crash reports get only the kind of error. Any
 * other error, such as a refused upload, is reported completely.
 */
export function logWarehouseFailure(
  level: "warn" | "error",
  line: string,
  error: unknown,
  details?: Readonly<Record<string, unknown>>,
): void {
  if (ERRORS_WITH_WAREHOUSE_TEXT.some((tag) => Predicate.isTagged(error, tag))) {
    logPrivateFailure(level, line, error, details);
  } else {
    console[level](line, error, ...(details ? [details] : []));
  }
}
