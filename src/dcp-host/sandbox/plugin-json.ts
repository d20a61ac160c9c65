/** The JSON texts that cross the border of an isolate. */
import { isObjectRecord } from "../../base/untyped-values.ts";

/** Much deeper values overflow the stack of whatever copies them, in the main process too. */
const MAX_DEPTH = 200;
/** About what a list or a record costs beside its text. */
const BYTES_PER_OBJECT = 50;

/** Parses what plugin code wrote, and estimates how much memory it takes to keep. */
export function readPluginJson(text: string): { readonly value: unknown; readonly bytes: number } {
  const value: unknown = JSON.parse(text);
  return { value, bytes: text.length + BYTES_PER_OBJECT * countObjects(value, 0) };
}

/** Of a failure, only its texts go in. */
export function failureText(error: unknown): string {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  const texts = Object.entries(Object(error)).filter(([, value]) => typeof value === "string");
  return JSON.stringify({ error: { ...Object.fromEntries(texts), name, message } });
}

function countObjects(value: unknown, depth: number): number {
  if (!isObjectRecord(value)) return 0;
  if (depth > MAX_DEPTH) throw new Error("A value of the plugin is nested too deeply");
  let count = 1;
  for (const member of Array.isArray(value) ? value : Object.values(value)) {
    count += countObjects(member, depth + 1);
  }
  return count;
}
