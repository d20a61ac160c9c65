/** What a value turns out to be that was stored as JSON without a schema. */

/** Also true for a list. */
export function isObjectRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null;
}

export function isPlainRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return isObjectRecord(value) && !Array.isArray(value);
}

export function stringOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}
