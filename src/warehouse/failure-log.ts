/** How the main process logs that work on a warehouse has failed. */
import { Predicate } from "effect";
import { logPrivateFailure } from "../base/log-private-failure.ts";

/** The records that hold what a warehouse says of a failure. It quotes the value that it could not convert. */
const WAREHOUSE_WORDS = ["QueryFailed", "QueryAuthError", "QueryCancelled"];

/** Any other failure, such as a refused upload or a process that has died, is what crash reports are for. */
export function logWarehouseFailure(
  level: "warn" | "error",
  line: string,
  error: unknown,
  details?: Readonly<Record<string, unknown>>,
): void {
  if (WAREHOUSE_WORDS.some((tag) => Predicate.isTagged(error, tag))) {
    logPrivateFailure(level, line, error, details);
  } else {
    console[level](line, error, ...(details ? [details] : []));
  }
}
