/**
 * The canonical JSON text of a value and the digest behind every content hash. Stored hashes
 * depend on each character that is written here.
 */
import { hash } from "node:crypto";

/**
 * Standard JSON without white space, the members of every object in ascending order of their keys'
 * UTF-16 code units. Gives nothing for a value that JSON leaves out, such as `undefined`.
 */
export function stableJsonStringify(value: unknown): string | undefined {
  return canonicalText(value, "");
}

/** The SHA-256 digest of bytes or of a text's UTF-8 bytes, as 64 lower-case hexadecimal digits. */
export function sha256Hex(data: string | Uint8Array): string {
  return hash("sha256", data, "hex");
}

// The text is put together by hand: an object rebuilt with sorted keys would still list whole
// numbers first and lose a key `__proto__`.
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
