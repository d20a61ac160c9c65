/** How a failure is told inside the message of another. */
import { errorMessageWithCause } from "../../base/error-cause.ts";

/** For `Effect.mapError`: the new error keeps the cause and tells it after `text`. */
export function withCause<E>(
  ErrorClass: new (fields: { readonly message: string; readonly cause: unknown }) => E,
  text: string,
): (cause: unknown) => E {
  return (cause) => new ErrorClass({ message: `${text}: ${errorMessageWithCause(cause)}`, cause });
}
