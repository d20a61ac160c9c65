/**
 * Maps errors to the few that the page may see, without file paths and texts of database drivers.
 */
import { Cause, Option, Predicate, Runtime } from "effect";
import { errorMessage } from "../../base/error-cause.ts";
import {
  DesktopFileError,
  QueryAuthError,
  QueryFailed,
} from "../../contract/desktop-contract/errors.ts";

export function mapLocalCacheReadError(error: unknown): DesktopFileError {
  const text = errorMessage(error);
  const code = Predicate.hasProperty(error, "code") ? error.code : undefined;
  switch (text) {
    case "Local cache key escapes cache root":
    case "Local cache key must be relative":
      return fileError("PathTraversal", "Cache file path is not allowed");
    case "Expected local cache URI":
    case "Invalid local cache URI":
      return fileError("UnresolvedPath", "Invalid cache file URI");
  }
  return code === "ENOENT" || code === "EISDIR"
    ? fileError("NotAFile", "Cache file not found")
    : fileError("ReadFailed", "Failed to read cache file");
}

/** Accepts the error itself, or the `FiberFailure` with which `Effect.runPromise` rejects. */
export function mapWarehouseRpcError(error: unknown): QueryAuthError | QueryFailed {
  const failure = Runtime.isFiberFailure(error)
    ? Option.getOrUndefined(Cause.failureOption(error[Runtime.FiberFailureCauseId]))
    : error;
  if (Predicate.isTagged(failure, "QueryAuthError")) {
    return new QueryAuthError({ message: "Warehouse authentication failed" });
  }
  const sdkErrorName =
    Predicate.isTagged(failure, "QueryFailed") && Predicate.hasProperty(failure, "sdkErrorName")
      ? failure.sdkErrorName
      : undefined;
  return new QueryFailed({
    message: "Warehouse request failed",
    ...(typeof sdkErrorName === "string" ? { sdkErrorName } : {}),
  });
}

const fileError = (reason: DesktopFileError["reason"], message: string) =>
  new DesktopFileError({ reason, message });
