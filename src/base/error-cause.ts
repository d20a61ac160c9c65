/** Turns any thrown value into one line of text, for logs and for messages to the cloud. */

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : plainText(error);
}

/**
 * Returns the error's message, followed by its cause in parentheses unless the message already
 * contains it. Deeper causes are left out.
 */
export function errorMessageWithCause(error: unknown): string {
  if (!(error instanceof Error)) return plainText(error);
  const cause = causeText(error.cause);
  return cause === "" || error.message.includes(cause)
    ? error.message
    : `${error.message} (${cause})`;
}

/** Returns the code that Node.js gives the errors of system calls, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  const code = typeof error === "object" && error !== null && "code" in error && error.code;
  return typeof code === "string" ? code : undefined;
}

export function hasErrorCode(error: unknown, code: string): boolean {
  return errorCode(error) === code;
}

/**
 * Like `String(value)`, but also works for the few values on which that throws, such as an object
 * without a prototype.
 */
export function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return typeof value;
  }
}

function causeText(cause: unknown): string {
  if (typeof cause === "string") return cause;
  if (!(cause instanceof Error)) return "";
  const code = "code" in cause && typeof cause.code === "string" ? `${cause.code}: ` : "";
  return `${code}${cause.message}`.trim();
}
