/** The few types that the analysis tells apart, and how it reads the warehouses' type names. */

/** The checks report nothing about an expression whose type is "unknown". */
export type SqlValueType =
  | "unknown"
  | "string"
  | "number"
  | "boolean"
  | "date"
  | "timestamp"
  | "datetime"
  | "time"
  | "interval"
  | "array"
  | "json";

export const isDateComparable = (type: SqlValueType) =>
  type === "date" || type === "timestamp" || type === "datetime";

export const isDateLike = (type: SqlValueType) => isDateComparable(type) || type === "time";

/** The first pattern that matches decides, so INTERVAL and `ARRAY<INT64>` count as numbers. */
const TYPE_NAMES: readonly (readonly [RegExp, SqlValueType])[] = [
  [/json|variant|super/i, "json"],
  [/timestamp/i, "timestamp"],
  [/datetime/i, "datetime"],
  [/date/i, "date"],
  [/time/i, "time"],
  [/int|numeric|number|float|double|decimal/i, "number"],
  [/bool/i, "boolean"],
  [/array<|^array$|^array\(|\[\]$/i, "array"],
  [/char|string|text/i, "string"],
];

export function normalizeSqlTypeName(declared: string | undefined): SqlValueType {
  return TYPE_NAMES.find(([pattern]) => pattern.test(declared ?? ""))?.[1] ?? "unknown";
}

export function typeFromColumnName(name: string): SqlValueType {
  if (/_(at|timestamp|ts)$/i.test(name)) return "timestamp";
  return /_date$|^date_/i.test(name) ? "date" : "unknown";
}

/** Whether the query can read a field of a column of this type, as in `column.field`. */
export function mayHaveFields(declared: string | undefined): boolean {
  const type = normalizeSqlTypeName(declared);
  return (
    type === "json" || type === "unknown" || /\b(struct|record|row|map|union)\b/i.test(declared!)
  );
}

/** Returns `T` for `ARRAY<T>`, `ARRAY(T)` and `T[]`. */
export function arrayElementType(declared: string): string | undefined {
  const [, enclosed, leading] = /^(?:array\s*[<(](.*)[>)]|(.*)\[\])$/is.exec(declared.trim()) ?? [];
  return (enclosed ?? leading)?.trim();
}

/** The fields of `STRUCT<…>` or `ARRAY<STRUCT<…>>`, with their types as declared. */
export function parseStructFields(declared: string): { name: string; type: string }[] {
  const list = /^struct\s*<(.*)>/is.exec(arrayElementType(declared) ?? declared.trim())?.[1] ?? "";
  const pieces = [""];
  let depth = 0;
  for (const character of list) {
    if ("<([".includes(character)) depth += 1;
    if (">)]".includes(character)) depth = Math.max(depth - 1, 0);
    if (character === "," && depth === 0) pieces.push("");
    else pieces[pieces.length - 1] += character;
  }
  return pieces.flatMap((piece) => {
    // Databricks writes a colon between name and type.
    const [, written = "", type] = /^([^\s:]+)[\s:]+(.+)$/s.exec(piece.trim()) ?? [];
    const name = written.replace(/`|^"|"$/g, "");
    return name && type ? [{ name, type }] : [];
  });
}
