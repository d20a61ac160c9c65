/** Reads and writes the JSON text that crosses the border of an isolate. */
import { isObjectRecord } from "../../base/untyped-values.ts";

/** Copying much deeper values would overflow the stack, here or in the main process. */
const MAX_DEPTH = 200;
/** Roughly how much memory a list or an object needs in addition to its text. */
const BYTES_PER_OBJECT = 50;

/** Parses what plugin code wrote, and estimates how much memory it takes to keep. */
export function readPluginJson(text: string): { readonly value: unknown; readonly bytes: number } {
  const value: unknown = JSON.parse(text);
  return { value, bytes: text.length + BYTES_PER_OBJECT * countObjects(value, 0) };
}

/** Turns an error into JSON. Includes only those of its properties that are strings. */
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
