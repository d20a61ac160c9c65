/**
 * Values as they are sent between the page and the main process: a JSON text, which also lists the
 * values that JSON cannot express, and the bytes beside it.
 */
export interface PackedValues {
  readonly text: string;
  readonly bytes: readonly Uint8Array<ArrayBuffer>[];
}

/**
 * Also sent to the page as source text, so it may use only its arguments and the browser's globals.
 */
export function makeValuePacker() {
  /**
   * A value that JSON cannot express: its place, its type, and its text or the index of its bytes.
   */
  type Special = readonly [path: readonly (string | number)[], kind: string, content?: unknown];

  const pack = (values: readonly unknown[]): PackedValues => {
    const specials: Special[] = [];
    const bytes: Uint8Array<ArrayBuffer>[] = [];
    const plain = (value: unknown, path: readonly (string | number)[]): unknown => {
      const special = (kind: string, content?: string | number) => {
        specials.push([path, kind, content]);
        return null;
      };
      switch (typeof value) {
        case "string":
        case "boolean":
          return value;
        case "undefined":
          return special("undefined");
        case "number":
          return Number.isFinite(value) ? value : special("number", String(value));
        case "bigint":
          return special("bigint", String(value));
        case "object":
          break;
        default:
          throw new TypeError(`A ${typeof value} cannot be sent`);
      }
      if (value === null) return null;
      if (Array.isArray(value)) return value.map((item, index) => plain(item, [...path, index]));
      if (value instanceof Date) return special("date", value.getTime());
      if (value instanceof ArrayBuffer) {
        return special("buffer", bytes.push(new Uint8Array(value)) - 1);
      }
      if (ArrayBuffer.isView(value)) {
        const view = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
        return special("bytes", bytes.push(view as Uint8Array<ArrayBuffer>) - 1);
      }
      if (value instanceof Map || value instanceof Set || value instanceof Promise) {
        throw new TypeError(`A ${value.constructor.name} cannot be sent`);
      }
      return Object.fromEntries(
        Object.entries(value).map(([key, member]) => [key, plain(member, [...path, key])]),
      );
    };
    const list = plain(values, []);
    return { text: JSON.stringify(specials.length ? [list, specials] : [list]), bytes };
  };

  const unpack = ({ text, bytes }: PackedValues): unknown[] => {
    const [list, specials = []] = JSON.parse(text) as [unknown[], Special[]?];
    for (const [path, kind, content] of specials) {
      let holder: unknown = list;
      for (const key of path.slice(0, -1)) holder = ownMember(holder, key);
      const last = path.at(-1) ?? "";
      ownMember(holder, last);
      (holder as Record<string | number, unknown>)[last] = revive(kind, content, bytes);
    }
    return list;
  };
  /** Throws for a place outside the message, such as a forged `__proto__`. */
  const ownMember = (holder: unknown, key: string | number): unknown => {
    if (typeof holder !== "object" || holder === null || !Object.hasOwn(holder, key)) {
      throw new TypeError("A message names a place that it does not have");
    }
    return (holder as Record<string | number, unknown>)[key];
  };
  const revive = (kind: string, content: unknown, bytes: PackedValues["bytes"]): unknown => {
    switch (kind) {
      case "number":
        return Number(content);
      case "bigint":
        return BigInt(String(content));
      case "date":
        return new Date(Number(content));
      case "bytes":
        return bytes[Number(content)];
      case "buffer":
        return bytes[Number(content)]?.buffer;
      default:
        return undefined;
    }
  };
  return { pack, unpack };
}
