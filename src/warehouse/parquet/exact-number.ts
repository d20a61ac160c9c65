/** Keeps all digits of numbers that are too long for JavaScript. */

/** JavaScript's numbers are exact up to this many digits. */
const EXACT_DIGITS = 15;

/** Returns a number or, if JavaScript would lose digits, the text, which DuckDB reads exactly. */
export function exactNumber(text: string): number | string {
  const value = Number(text);
  if (Number.isNaN(value)) return text;
  const isLong = text.length > EXACT_DIGITS && /^\s*[-+]?[\d.]+\s*$/.test(text);
  if (!isLong) return value;
  const trimmed = text.includes(".") ? text.trim().replace(/(?<!0)0+$/, "") : text;
  return trimmed.replace(/\D/g, "").replace(/^0+/, "").length > EXACT_DIGITS ? text : value;
}

/**
 * Like `JSON.parse`, but keeps the text of a number that is too long for JavaScript.
 * `JSON.stringify` then writes it unchanged.
 */
export function parseExactJson(text: string): unknown {
  if (!/[\d.]{16}/.test(text)) return JSON.parse(text);
  return JSON.parse(text, (_key, value: unknown, { source = "" }: { source?: string } = {}) =>
    typeof value === "number" && exactNumber(source) === source ? rawJson(source) : value,
  );
}

/** Like `JSON.stringify`, but also writes bigint values. */
export function exactJsonText(value: object): string {
  try {
    return JSON.stringify(value);
  } catch {
    return JSON.stringify(value, (_key, member: unknown) =>
      typeof member === "bigint" ? rawJson(String(member)) : member,
    );
  }
}

const rawJson = (text: string) => (JSON as JSON & { rawJSON(text: string): object }).rawJSON(text);
