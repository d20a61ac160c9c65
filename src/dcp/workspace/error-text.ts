/** Creates errors whose messages include their cause. */
import { errorMessageWithCause } from "../../base/error-cause.ts";

/** For `Effect.mapError`. The new error's message is `text`, followed by the cause's message. */
export function withCause<E>(
  ErrorClass: new (fields: { readonly message: string; readonly cause: unknown }) => E,
  text: string,
): (cause: unknown) => E {
  return (cause) => new ErrorClass({ message: `${text}: ${errorMessageWithCause(cause)}`, cause });
}
