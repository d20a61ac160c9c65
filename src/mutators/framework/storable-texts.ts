import { isObjectRecord } from "../../base/untyped-values.ts";

/**
 * Removes NUL characters and replaces unpaired surrogates in all texts. PostgreSQL refuses a write
 * that contains one, and a pasted text must not make a report impossible to save.
 */
export function withStorableTexts(value: unknown): unknown {
  if (typeof value === "string") return value.replaceAll("\0", "").toWellFormed();
  if (Array.isArray(value)) return value.map(withStorableTexts);
  if (!isObjectRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      withStorableTexts(name),
      withStorableTexts(member),
    ]),
  );
}
