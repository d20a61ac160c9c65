/** How a failure is told inside the message of another. */

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** For `Effect.mapError`: the new error keeps the cause and tells it after `text`. */
export function becauseOf<E>(
  ErrorClass: new (fields: { readonly message: string; readonly cause: unknown }) => E,
  text: string,
): (cause: unknown) => E {
  return (cause) => new ErrorClass({ message: `${text}: ${errorText(cause)}`, cause });
}
