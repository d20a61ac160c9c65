/**
 * Reads the fields of context items. These are not validated, so values that cannot be shown are
 * left out.
 */
import { isPlainRecord, listOrEmpty } from "../../base/untyped-values.ts";

export type Fields = Readonly<Record<string, unknown>>;

/** The lines of a text. `joinLines` leaves out the empty ones. */
export type Lines = readonly (string | undefined | false)[];

export function joinLines(lines: Lines): string {
  return lines.filter(Boolean).join("\n");
}

export function recordOf(value: unknown): Fields | undefined {
  return isPlainRecord(value) ? value : undefined;
}

/** Returns a text that is not empty, or a number as text. */
export function textOf(value: unknown): string | undefined {
  if (typeof value === "number") return String(value);
  return typeof value === "string" && value !== "" ? value : undefined;
}

export function labelled(label: string, value: unknown): string | undefined {
  const text = textOf(value);
  return text && `${label}: ${text}`;
}

export function labelledList(label: string, values: unknown): string | undefined {
  return labelled(label, listOrEmpty(values).map(textOf).filter(Boolean).join(", "));
}

/** Returns undefined for a value that is not a record. An empty record is shown as `{}`. */
export function labelledJson(label: string, value: unknown): string | undefined {
  return isPlainRecord(value) ? `${label}: \`${JSON.stringify(value)}\`` : undefined;
}
