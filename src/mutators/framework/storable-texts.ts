import { isObjectRecord } from "../../base/untyped-values.ts";

/**
 * PostgreSQL stores neither a NUL nor half a character, and refuses the whole write for one. What a
 * person pasted must not make a report unsaveable, so the first is dropped and the second replaced.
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
