/** The words in which one failure is told inside the message of another. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
