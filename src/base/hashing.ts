/**
 * Creates the canonical JSON text and the digest for all content hashes. Any change to that text
 * would invalidate the hashes that are already stored.
 */
import { hash } from "node:crypto";

/**
 * Returns JSON without white space, with the keys of every object sorted by their UTF-16 code
 * units. Returns undefined for a value that JSON leaves out, such as `undefined`.
 */
export function stableJsonStringify(value: unknown): string | undefined {
  return canonicalText(value, "");
}

/**
 * Returns the SHA-256 digest of bytes, or of a text in UTF-8, as 64 lower-case hexadecimal digits.
 */
export function sha256Hex(data: string | Uint8Array): string {
  return hash("sha256", data, "hex");
}

// `JSON.stringify` would need a copy of each object with sorted keys. In such a copy, keys that are
// whole numbers would still come first, and a key `__proto__` would be lost.
function canonicalText(given: unknown, key: string): string | undefined {
  const value = hasToJson(given) ? given.toJSON(key) : given;
  if (Array.isArray(value)) {
    return `[${value.map((item, index) => canonicalText(item, String(index)) ?? "null").join(",")}]`;
  }
  if (typeof value !== "object" || value === null) {
    return JSON.stringify(value);
  }
  const members = Object.keys(value)
    .sort()
    .flatMap((name) => {
      const text = canonicalText((value as Record<string, unknown>)[name], name);
      return text === undefined ? [] : [`${JSON.stringify(name)}:${text}`];
    });
  return `{${members.join(",")}}`;
}

function hasToJson(value: unknown): value is { toJSON: (key: string) => unknown } {
  return typeof value === "object" && value !== null && "toJSON" in value
    ? typeof value.toJSON === "function"
    : false;
}
